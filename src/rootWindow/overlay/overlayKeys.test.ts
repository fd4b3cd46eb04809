import assert from "node:assert/strict";
import { afterEach, test } from "node:test";
import type { Input } from "electron";
import { isKeyForDialog } from "./overlayKeys.ts";

const platform = process.platform;

function setPlatform(value: NodeJS.Platform): void {
  Object.defineProperty(process, "platform", { value });
}

afterEach(() => setPlatform(platform));

/** Builds a keyDown input from "Control+c" or "Control+м KeyV": modifiers and `key`, then optional `code`. */
function press(keys: string): Input {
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

const cases: [platform: NodeJS.Platform, allowed: string[], blocked: string[]][] = [
  [
    "win32",
    [
      "a",
      "Escape",
      "Tab",
      "Control+c",
      "Control+Y",
      "Control+Alt+q",
      "Alt+F4",
      "Alt+ ",
      "Control+ArrowLeft",
      "Control+ה KeyV",
      "Control+я KeyZ",
      "Control+/ KeyQ",
    ],
    ["Control+r", "Control+к KeyR", "Control+w", "Control+Shift+Q", "Control+Tab", "Alt+ArrowLeft", "Alt+f"],
  ],
  [
    "darwin",
    ["Meta+c", "Meta+q", "Meta+h", "Alt+e", "Alt+Dead", "Alt+ArrowLeft", "Meta+Backspace", "Control+w"],
    ["Meta+r", "Meta+w", "Meta+y", "Meta+Alt+h", "Meta+1", "Control+Alt+f"],
  ],
];

test("allows editing, navigation and window keys in a dialog, and blocks app shortcuts", () => {
  for (const [name, allowed, blocked] of cases) {
    setPlatform(name);
    for (const keys of allowed) assert.ok(isKeyForDialog(press(keys)), `${name}: ${keys}`);
    for (const keys of blocked) assert.ok(!isKeyForDialog(press(keys)), `${name}: ${keys}`);
  }
});
