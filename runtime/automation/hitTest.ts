import { sleep } from "../../src/lang/time.shared.ts";
import type { WebContents } from "../engine/webContents.ts";
import type { Underneath } from "./desktop.shared.ts";

/** A world beside the application's own scripts. */
const WORLD = 940;
const ANSWER_WITHIN_MS = 100;

/** What a person would see of the page under the mouse. Busy pages give no answer, and keep their last cursor. */
export async function findUnderneath(
  contents: WebContents,
  x: number,
  y: number,
): Promise<Underneath | undefined> {
  if (contents.isCrashed() || contents.isLoadingMainFrame()) return undefined;
  const answer = contents.executeJavaScriptInIsolatedWorld(WORLD, [{ code: `(${READ})(${x}, ${y})` }]);
  return Promise.race([answer as Promise<Underneath>, sleep(ANSWER_WITHIN_MS).then(() => undefined)]);
}

const READ = /* js */ `(x, y) => {
  let element = document.elementFromPoint(x, y);
  while (element?.shadowRoot?.elementFromPoint(x, y)) {
    const inner = element.shadowRoot.elementFromPoint(x, y);
    if (inner === element) break;
    element = inner;
  }
  if (!element) return { cursor: "default", drags: false };

  let { cursor } = getComputedStyle(element);
  if (cursor === "auto") {
    const range = document.caretRangeFromPoint(x, y);
    const isText = range?.startContainer.nodeType === Node.TEXT_NODE && range.startContainer.parentElement === element;
    const selectable = getComputedStyle(element).userSelect !== "none";
    const writes = element.matches("textarea, input:not([type=checkbox], [type=radio], [type=button], [type=submit])");
    cursor = element.closest("a[href]") ? "pointer" : writes || (isText && selectable) ? "text" : "default";
  }
  let region = "none";
  for (let part = element; part && region === "none"; part = part.parentElement) {
    region = getComputedStyle(part).getPropertyValue("-webkit-app-region") || "none";
  }
  return region === "drag" ? { cursor: "default", drags: true } : { cursor, drags: false };
}`;
