import type { Page } from "../engine/pages/chromiumPage.ts";
import { pageControl, type WebContents } from "../engine/pages/webContents.ts";
import type { Desktop, MenuEntry } from "./desktop.shared.ts";

/*
 * Chromium opens the list of a <select> outside the page, where no picture shows it. The screen page shows it as
 * an open menu instead, and the choice is made in Chromium's list with the keyboard.
 */

interface Option {
  readonly label: string;
  readonly isGroup: boolean;
  readonly enabled: boolean;
  readonly checked: boolean;
}

interface DropDownList {
  /** Relative to the page, in CSS pixels. */
  readonly x: number;
  readonly y: number;
  readonly options: readonly Option[];
}

/** An isolated world, so that reading the list does not interfere with the application's scripts. */
const WORLD_ID = 941;

const KEYS = { Escape: 27, Enter: 13, Home: 36, ArrowDown: 40 };

let open: { readonly contents: WebContents; readonly menu: Desktop["openMenu"] } | undefined;

const readList = (contents: WebContents) =>
  contents.executeJavaScriptInIsolatedWorld(WORLD_ID, [{ code: READ_LIST_SCRIPT }]) as Promise<
    DropDownList | undefined
  >;

const READ_LIST_SCRIPT = /* js */ `(() => {
  let element = document.activeElement;
  while (element?.shadowRoot) element = element.shadowRoot.activeElement;
  if (!element?.matches("select:open")) return undefined;
  const { left, bottom } = element.getBoundingClientRect();
  const options = [...element.querySelectorAll("option, optgroup")].filter(({ hidden }) => !hidden).map((entry) => ({
    label: entry.label,
    isGroup: entry.matches("optgroup"),
    enabled: !entry.matches(":disabled"),
    checked: entry.selected === true,
  }));
  return { x: left, y: bottom, options };
})()`;

/** Must be called after each input that can open a list. Does not wait, because the page can be busy. */
export function noticeList(contents: WebContents | undefined): void {
  if (!contents || contents.isDestroyed() || contents.isCrashed()) return;
  readList(contents).then(
    (list) => list && show(contents, list),
    () => {},
  );
}

function show(contents: WebContents, list: DropDownList): void {
  const { x, y } = (pageControl(contents) as Page).host.getScreenBounds();
  const items = list.options.map(({ label, isGroup, enabled, checked }, index): MenuEntry => {
    const type = isGroup ? "header" : "radio";
    // In a menu, "&" marks an access key.
    return {
      path: [index],
      type,
      label: label.replaceAll("&", "&&"),
      accelerator: "",
      enabled,
      checked,
      items: [],
    };
  });
  const { zoomFactor } = contents;
  open = { contents, menu: { x: x + list.x * zoomFactor, y: y + list.y * zoomFactor, items } };
}

export const readOpenList = () => open?.menu;

/** Chooses an option, or closes the list if none is given. */
export async function closeList(option?: number): Promise<void> {
  const contents = open?.contents;
  open = undefined;
  if (!contents || contents.isDestroyed()) return;
  const { devtools } = pageControl(contents) as Page;
  const press = (key: keyof typeof KEYS) =>
    devtools.sendAndForget("Input.dispatchKeyEvent", {
      type: "rawKeyDown",
      key,
      windowsVirtualKeyCode: KEYS[key],
    });
  if (option === undefined) return press("Escape");
  // The page may have closed or changed the list since it was shown.
  const options = (await readList(contents))?.options;
  if (!options?.[option]) return;
  press("Home");
  for (const { isGroup, enabled } of options.slice(0, option)) if (!isGroup && enabled) press("ArrowDown");
  press("Enter");
}
