/*
 * Runs tables of key presses through `readShortcut`, once as Windows and once as macOS. Each table
 * key describes a press: modifiers joined by "+", then the typed key and, after a space, the
 * physical key's code where it matters. A value of `undefined` means that the press must stay with
 * the page.
 */
import assert from "node:assert/strict";
import { afterEach, test } from "node:test";
import { createKeyInput } from "../../testing/keyInput.ts";
import { readShortcut, type Shortcut } from "./shortcutKeys.ts";

const platform = process.platform;

/**
 * `process.platform` cannot simply be assigned. Redefining it works after the import because
 * `readShortcut` reads it at each press.
 */
function setPlatform(value: NodeJS.Platform): void {
  Object.defineProperty(process, "platform", { value });
}

afterEach(() => setPlatform(platform));

const reload = { action: "reload" } as const;
const reloadShown = (ignoreCache: boolean) => ({ action: "reloadShown", ignoreCache }) as const;
const next = { action: "cycleTabs", direction: "next" } as const;
const previous = { action: "cycleTabs", direction: "previous" } as const;
const zoom = (change: "in" | "out" | "reset") => ({ action: "zoom", change }) as const;
const tab = (number: number) => ({ action: "showTab", number }) as const;
const workspace = (number: number) => ({ action: "showWorkspace", number }) as const;

const everywhere: Record<string, Shortcut | undefined> = {
  F5: reloadShown(false),
  "Shift+F5": reloadShown(true),
  "Control+F5": reloadShown(true),
  "Alt+F5": undefined,
  "Control+Tab": next,
  "Control+Shift+Tab": previous,
  "Control+PageDown": next,
  "Control+Shift+PageDown": undefined,
  Tab: undefined,
  t: undefined,
  "5 Digit5": undefined,
};

/**
 * Several cases settle conflicts between the typed character and the key's code. "+" on Digit1
 * without Shift shows tab 1, while "+" on Digit4 with Shift zooms in, and "-" on Digit6 zooms out.
 * "=" on Digit0 with Shift also zooms in, because the typed sign is checked before the zero key.
 */
const offMac: typeof everywhere = {
  "Control+r": reload,
  "Control+Shift+R": undefined,
  "Control+W": { action: "closeTab" },
  "Control+е KeyT": { action: "newTab" },
  "Control+ै KeyW": { action: "closeTab" },
  "Control+' KeyW": { action: "closeTab" },
  "Control+, KeyW": undefined,
  "Control+c": undefined,
  "Control+Alt+t": undefined,
  "Control++": zoom("in"),
  "Control+Shift+= Digit0": zoom("in"),
  "Control+-": zoom("out"),
  "Control+à Digit0": zoom("reset"),
  "Control+0 Numpad0": zoom("reset"),
  "Control+Insert Numpad0": undefined,
  "Control+& Digit1": tab(1),
  "Control+9 Numpad9": tab(9),
  "Control+Shift+! Digit1": workspace(1),
  "Control+- Digit6": zoom("out"),
  "Control++ Digit1": tab(1),
  "Control+Shift++ Digit4": zoom("in"),
  "Control+Alt+1 Digit1": undefined,
  "Meta+1 Digit1": undefined,
};

/**
 * A typed bracket wins over the code, so "{" on BracketRight goes to the previous tab. The code
 * decides only when another character is typed, as with "*" on BracketLeft. Workspaces need Option
 * here, so Shift with a digit does nothing.
 */
const onMac: typeof everywhere = {
  "Meta+r": reload,
  "Control+r": undefined,
  "Meta+Shift+}": next,
  "Meta+Shift+* BracketLeft": previous,
  "Meta+Shift+{ BracketRight": previous,
  "Meta+Shift+} Backslash": next,
  "Meta+[": undefined,
  "Meta+Alt+ArrowLeft": previous,
  "Meta+Alt+Shift+ArrowLeft": undefined,
  "Meta+=": zoom("in"),
  "Meta+Shift++ Digit1": zoom("in"),
  "Meta+8 Digit8": tab(8),
  "Meta+Alt+¡ Digit1": workspace(1),
  "Meta+Shift+! Digit1": undefined,
  "Control+Shift+! Digit1": undefined,
};

test("maps keys to each OS's shortcuts, regardless of keyboard layout", () => {
  for (const [name, cases] of [
    ["win32", { ...everywhere, ...offMac }],
    ["darwin", { ...everywhere, ...onMac }],
  ] as const) {
    setPlatform(name);
    for (const [keys, shortcut] of Object.entries(cases)) {
      // The message names the platform and the press, since one test covers every case.
      assert.deepEqual(readShortcut(createKeyInput(keys)), shortcut, `${name}: ${keys}`);
    }
  }
});
