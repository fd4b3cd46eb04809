import type { Input } from "electron";
import { getShortcutKey } from "../../platform/shortcutKey.ts";

export type TabDirection = "next" | "previous";

export type ZoomChange = "in" | "out" | "reset";

export type Shortcut =
  /** Reloads the focused hosted page. */
  | { readonly action: "reload" }
  /** Like "reload", but when the root page has focus it reloads the active tab. */
  | { readonly action: "reloadShown"; readonly ignoreCache: boolean }
  | { readonly action: "cycleTabs"; readonly direction: TabDirection }
  | { readonly action: "zoom"; readonly change: ZoomChange }
  | { readonly action: "closeTab" | "newTab" }
  | { readonly action: "showTab" | "showWorkspace"; readonly number: number };

const isMac = () => process.platform === "darwin";

/** Maps a key press in any of the window's pages to a shortcut. */
export function readShortcut(input: Input): Shortcut | undefined {
  const { key, shift, control, alt, meta } = input;
  if (input.type !== "keyDown") return undefined;
  if (key === "F5" && !alt && !meta) return { action: "reloadShown", ignoreCache: control || shift };
  const direction = readTabDirection(input);
  if (direction) return { action: "cycleTabs", direction };
  if (!(isMac() ? meta : control)) return undefined;
  // On some layouts a digit key types a zoom sign. The French "-" and the Swiss "+", which needs Shift, zoom. The
  // Czech "+" does not: its key, pressed without Shift, shows the first tab.
  const typesZoomSign = !alt && (key === "-" || (shift && (key === "+" || key === "=")));
  const numbered = typesZoomSign ? undefined : readNumberShortcut(input);
  if (numbered || alt) return numbered;
  const change = readZoom(input);
  if (change) return { action: "zoom", change };
  return shift ? undefined : readLetterShortcut(input);
}

function readTabDirection({ key, code, shift, control, alt, meta }: Input): TabDirection | undefined {
  if (control && !meta && !alt) {
    if (key === "Tab") return shift ? "previous" : "next";
    if (key === "PageDown" && !shift) return "next";
    if (key === "PageUp" && !shift) return "previous";
  }
  if (!isMac() || !meta || control || alt === shift) return undefined;
  if (alt) return key === "ArrowRight" ? "next" : key === "ArrowLeft" ? "previous" : undefined;
  // Check `key` first: on Japanese keyboards, "[" is on the key whose code is "BracketRight".
  if (["]", "}"].includes(key)) return "next";
  if (["[", "{"].includes(key)) return "previous";
  return code === "BracketRight" ? "next" : code === "BracketLeft" ? "previous" : undefined;
}

/** Ignores Shift: depending on the layout, it is needed to type "+", "=" or "0". */
function readZoom({ key, code }: Input): ZoomChange | undefined {
  if (key === "+" || key === "=" || code === "NumpadAdd") return "in";
  if (key === "-") return "out";
  // With Num Lock off, Numpad0 is Insert, and Ctrl+Insert means copy.
  const isZero = key === "0" || code === "Digit0" || (code === "Numpad0" && key !== "Insert");
  return isZero ? "reset" : undefined;
}

function readLetterShortcut(input: Input): Shortcut | undefined {
  switch (getShortcutKey(input)) {
    case "r":
      return { action: "reload" };
    case "w":
      return { action: "closeTab" };
    case "t":
      return { action: "newTab" };
  }
  return undefined;
}

function readNumberShortcut({ key, code, shift, control, alt, meta }: Input): Shortcut | undefined {
  // Prefer `code`: a digit key types a symbol with Shift, and on French layouts without it.
  const number = Number(/^Digit([1-9])$/.exec(code)?.[1] ?? /^[1-9]$/.exec(key)?.[0]);
  if (!number) return undefined;
  if (!alt && !shift) return { action: "showTab", number };
  const choosesWorkspace = isMac() ? alt && !shift && !control : shift && !alt && !meta;
  return choosesWorkspace ? { action: "showWorkspace", number } : undefined;
}
