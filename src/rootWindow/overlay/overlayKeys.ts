import type { Input } from "electron";
import { getShortcutKey } from "../../platform/shortcutKey.ts";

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

/** True for window and app shortcuts (quit, minimise, hide, system menu) that must always work. */
export function isNativeWindowShortcut(input: Input): boolean {
  const key = getShortcutKey(input);
  if (isMac()) return input.meta && !input.alt && ["h", "m", "q"].includes(key);
  if (input.alt) return key === "f4" || key === " ";
  return input.control && !input.shift && ["q", "m"].includes(key);
}

/**
 * True if the key may reach an open dialog. Menu shortcuts are blocked so they cannot act on the page below.
 */
export function isKeyForDialog(input: Input): boolean {
  const { alt, control, meta } = input;
  const hasPrimaryModifier = isMac() ? meta : control;
  if (input.type !== "keyDown" || !(hasPrimaryModifier || alt)) return true;
  if (alt && isComposingCharacter(input)) return true;

  const key = getShortcutKey(input);
  const editingKeys = isMac() ? EDITING_KEYS : [...EDITING_KEYS, "y"];
  if (hasPrimaryModifier && !alt && editingKeys.includes(key)) return true;
  if (isNativeWindowShortcut(input)) return true;
  return TEXT_NAVIGATION_KEYS.includes(key) && (isMac() || !alt);
}

/**
 * True if the key types an alternate character: Option on macOS, or AltGr (reported as Ctrl+Alt) elsewhere.
 */
function isComposingCharacter({ key, control, meta }: Input): boolean {
  return (key.length === 1 || key === "Dead") && !meta && control !== isMac();
}
