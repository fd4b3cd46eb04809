/*
 * Runs a table of key presses through `isKeyForDialog` under a faked `process.platform`, one row
 * per platform. This works because the code under test reads the platform on each call, not once
 * at load.
 */
import assert from "node:assert/strict";
import { afterEach, test } from "node:test";
import { createKeyInput } from "../../testing/keyInput.ts";
import { isKeyForDialog } from "./overlayKeys.ts";

const platform = process.platform;

function setPlatform(value: NodeJS.Platform): void {
  // `process.platform` is read-only, so a plain assignment would fail. Redefining the property
  // works repeatedly, which lets `afterEach` put the real value back.
  Object.defineProperty(process, "platform", { value });
}

afterEach(() => setPlatform(platform));

/**
 * Control+Alt stands for AltGr on Windows, so `Control+Alt+q` passes as typed text, while
 * `Control+Alt+f` is blocked on macOS, where Option alone composes characters.
 */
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
    for (const keys of allowed) assert.ok(isKeyForDialog(createKeyInput(keys)), `${name}: ${keys}`);
    for (const keys of blocked) assert.ok(!isKeyForDialog(createKeyInput(keys)), `${name}: ${keys}`);
  }
});
