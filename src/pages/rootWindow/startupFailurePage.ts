/*
 * Builds a static failure notice with plain DOM calls and puts it in place of whatever the root
 * element holds, taking its strings directly from the English module.
 */
import { startupFailure } from "../../i18n/en/startupFailure.shared.ts";

function create<Tag extends keyof HTMLElementTagNameMap>(tag: Tag, className: string, text = "") {
  return Object.assign(document.createElement(tag), { className, textContent: text });
}

/** Uses neither React nor the translator, because either may be what failed to start. */
export function renderStartupFailure(): void {
  const reload = create("button", "button", startupFailure.reload);
  reload.dataset.variant = "primary";
  reload.addEventListener("click", () => location.reload());
  const alert = create("div", "");
  alert.role = "alert";
  alert.append(create("h1", "", startupFailure.title), create("p", "", startupFailure.detail));
  const page = create("main", "notice");
  page.append(create("div", "drag-band"), alert, reload);
  // Without a root element, the optional chaining turns this into a no-op.
  document.getElementById("root")?.replaceChildren(page);
}
