import type { Input } from "electron";

/** Builds a key press from "Control+c" or "Control+м KeyV": modifiers and `key`, then optionally `code`. */
export function createKeyInput(keys: string): Input {
  const [, typed, code = ""] = /^(.+?)(?: (\w+))?$/.exec(keys)!;
  const held = typed!.split(/\+(?=.)/);
  const key = held.pop()!;
  const isHeld = (name: string) => held.includes(name);
  return {
    type: "keyDown",
    key,
    code,
    shift: isHeld("Shift"),
    control: isHeld("Control"),
    alt: isHeld("Alt"),
    meta: isHeld("Meta"),
  } as Input;
}
