/*
 * Parses Electron accelerator strings into a key name and a set of modifiers, then compares them
 * with each other or with a key press. Both exported functions go through the same parser, so
 * aliases and letter case resolve alike in each. No result is cached, and the platform is read on
 * each parse.
 */
import type { Input } from "electron";

interface Keys {
  readonly key: string;
  readonly modifiers: ReadonlySet<string>;
}

const MODIFIERS: Readonly<Record<string, () => string>> = {
  command: () => "meta",
  cmd: () => "meta",
  super: () => "meta",
  meta: () => "meta",
  control: () => "control",
  ctrl: () => "control",
  commandorcontrol: () => (process.platform === "darwin" ? "meta" : "control"),
  cmdorctrl: () => (process.platform === "darwin" ? "meta" : "control"),
  alt: () => "alt",
  option: () => "alt",
  altgr: () => "altgr",
  shift: () => "shift",
};

/** Accelerator key names that differ from the lower-cased `KeyboardEvent.key`. */
const KEYS: Readonly<Record<string, string>> = {
  plus: "+",
  space: " ",
  esc: "escape",
  return: "enter",
  up: "arrowup",
  down: "arrowdown",
  left: "arrowleft",
  right: "arrowright",
  numadd: "numpadadd",
  numsub: "numpadsubtract",
  num0: "numpad0",
};

function parse(accelerator: string): Keys {
  const parts = accelerator.toLowerCase().split("+");
  const key = parts.pop()!;
  // A part with no alias entry keeps its own lower-cased name.
  const modifiers = new Set(parts.map((part) => MODIFIERS[part]?.() ?? part));
  return { key: KEYS[key] ?? key, modifiers };
}

/** Returns a canonical form, so that equivalent accelerators compare equal. */
export function normalizeAccelerator(accelerator: string): string {
  const { key, modifiers } = parse(accelerator);
  // Sorting makes "Shift+Ctrl+A" and "control+shift+a" both come out as "control+shift+a".
  return [...[...modifiers].sort(), key].join("+");
}

export function matchesAccelerator(accelerator: string, input: Input): boolean {
  const { key, modifiers } = parse(accelerator);
  const pressed = (["control", "shift", "alt", "meta"] as const).filter((name) => input[name]);
  // Ignore Shift for symbols such as "+", which need it on some keyboard layouts but not on others.
  const shiftCounts = key.length > 1 || /[a-z\d ]/.test(key);
  const matters = (name: string) => name !== "shift" || shiftCounts;
  // Either the typed character or the physical key may match. Shift with the 1 key can give "!" as
  // the key, while the code "Digit1" still gives "1".
  const typed = [input.key.toLowerCase(), input.code.replace(/^(Key|Digit)/, "").toLowerCase()];
  return (
    typed.includes(key) &&
    pressed.every((name) => modifiers.has(name) || !matters(name)) &&
    [...modifiers].every((name) => !matters(name) || pressed.includes(name as never))
  );
}
