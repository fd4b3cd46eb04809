import type { Input } from "electron";

const EDITING_KEYS = ["a", "c", "v", "x", "z"];
const TEXT_NAVIGATION_KEYS = [
  "arrowleft",
  "arrowright",
  "arrowup",
  "arrowdown",
  "backspace",
  "delete",
  "home",
  "end",
];

const isMac = () => process.platform === "darwin";

/** Keys that act on the window or the application, whatever the window shows. */
export function isNativeWindowShortcut(input: Input): boolean {
  const key = input.key.toLowerCase();
  if (isMac()) return input.meta && !input.alt && ["h", "m", "q"].includes(key);
  if (input.alt) return key === "f4" || key === " ";
  return input.control && !input.shift && ["q", "m"].includes(key);
}

/** While a dialog has the focus, a shortcut of the application's menu must not act on what lies beneath it. */
export function isKeyForDialog(input: Input): boolean {
  const { alt, control, meta } = input;
  const hasPrimaryModifier = isMac() ? meta : control;
  if (input.type !== "keyDown" || !(hasPrimaryModifier || alt)) return true;
  if (alt && isComposingCharacter(input)) return true;

  const key = input.key.toLowerCase();
  const editingKeys = isMac() ? EDITING_KEYS : [...EDITING_KEYS, "y"];
  if (hasPrimaryModifier && !alt && editingKeys.includes(key)) return true;
  if (isNativeWindowShortcut(input)) return true;
  return TEXT_NAVIGATION_KEYS.includes(key) && (isMac() || !alt);
}

/** Option on macOS, and AltGr on Windows, which arrives as Ctrl and Alt, give a key another character. */
function isComposingCharacter({ key, control, meta }: Input): boolean {
  return (key.length === 1 || key === "Dead") && !meta && control !== isMac();
}
