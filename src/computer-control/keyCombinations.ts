const HELD_MODIFIERS = ["cmd", "ctrl", "alt", "shift"];
const KEY_MODIFIERS = new Set([...HELD_MODIFIERS, "fn"]);
const DELETE_KEYS = ["delete", "backspace", "forwarddelete"];

const KEY_NAMES = new Set([
  ..."abcdefghijklmnopqrstuvwxyz0123456789=-[];'\\,/.",
  ...["return", "enter", "tab", "space", "escape", ...DELETE_KEYS],
  ...["left", "right", "down", "up", "home", "end", "pageup", "pagedown"],
  ...KEY_MODIFIERS,
  ...Array.from({ length: 12 }, (_, index) => `f${index + 1}`),
]);

const KEY_ALIASES = new Map([
  ...["command", "meta", "super", "win", "windows"].map((name) => [name, "cmd"] as const),
  ["control", "ctrl"],
  ["option", "alt"],
  ["opt", "alt"],
  ["esc", "escape"],
  ["function", "fn"],
]);

/** The keys that the helper knows by another name. */
const HELPER_KEY_NAMES = new Map([
  ["enter", "return"],
  ["backspace", "delete"],
]);

function normalizeKeyPart(part: string): string {
  const name = part.trim().toLowerCase();
  return KEY_ALIASES.get(name) ?? name;
}

const splitKeys = (text: string) => text.split("+").map(normalizeKeyPart);

/** Returns undefined if `text` names anything but modifiers. */
export function normalizeModifiers(text: string): string | undefined {
  const parts = splitKeys(text);
  return parts.every((part) => KEY_MODIFIERS.has(part)) ? parts.join("+") : undefined;
}

/** Returns undefined for an unknown key and for a blocked shortcut. */
export function normalizeSafeKeyCommand(text: string): string | undefined {
  const parts = splitKeys(text);
  const key = parts.at(-1)!;
  const modifiers = parts.slice(0, -1);
  const isKnown = KEY_NAMES.has(key) && modifiers.every((part) => KEY_MODIFIERS.has(part));
  return isKnown && !isBlockedShortcut(key, new Set(modifiers)) ? parts.join("+") : undefined;
}

/** True for shortcuts that quit an application, lock the screen or log the user out. */
function isBlockedShortcut(key: string, modifiers: ReadonlySet<string>): boolean {
  const holds = (...names: string[]) => names.every((name) => modifiers.has(name));
  const isDelete = DELETE_KEYS.includes(key);
  if (process.platform !== "darwin")
    return (key === "l" && holds("cmd")) || (isDelete && holds("ctrl", "alt"));
  return (
    (key === "q" && holds("cmd")) ||
    (key === "escape" && holds("cmd", "alt")) ||
    (isDelete && holds("cmd", "shift"))
  );
}

/** Returns the modifiers of a normalised text that the helper can hold down, in its order and once each. */
export function getHeldModifiers(text: string): string[] {
  const parts = text.split("+");
  return HELD_MODIFIERS.filter((modifier) => parts.includes(modifier));
}

/** Rewrites a normalised combination for the helper, which has no "fn" key. */
export function toKeyCombo(text: string): string {
  const key = text.split("+").findLast((part) => part !== "fn") ?? "";
  const modifiers = getHeldModifiers(text).filter((modifier) => modifier !== key);
  return [...modifiers, HELPER_KEY_NAMES.get(key) ?? key].join("+");
}
