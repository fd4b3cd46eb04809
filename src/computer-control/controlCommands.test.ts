/*
 * Pins down which commands the parser accepts, above all key combinations, whose rules depend on
 * the platform. The parser answers undefined for a refused command, so the tests need no error
 * handling. Accepted keys are also turned into the helper's spelling.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { parseComputerControlCommand } from "./controlCommands.ts";
import { toKeyCombo } from "./keyCombinations.ts";

const coordinate = { x: 1, y: 2 };
const ref = "@s1:e4";

test("blocks the shortcuts that quit, lock or log out on each platform, however they are spelled", (t) => {
  const { platform } = process;
  t.after(() => Object.defineProperty(process, "platform", { value: platform }));
  // Undefined means refused. Accepted combinations come out with modifiers in a fixed order,
  // without duplicates and without `fn`. Backspace becomes `delete` on macOS, while elsewhere
  // Ctrl+Alt with it is refused. The last group fails everywhere: a modifier after the key,
  // unsupported names, a missing key and something that looks like an option. A lone minus is a
  // valid key.
  const cases: [keys: string, onMac: string | undefined, elsewhere: string | undefined][] = [
    ["Command + Q", undefined, "cmd+q"],
    ["shift+cmd+fn+q", undefined, "cmd+shift+q"],
    ["Super+L", "cmd+l", undefined],
    ["Command+Option+Esc", undefined, "cmd+alt+escape"],
    ["cmd+shift+forwarddelete", undefined, "cmd+shift+forwarddelete"],
    ["control+alt+backspace", "ctrl+alt+delete", undefined],
    ["Enter", "return", "return"],
    ["ctrl+ctrl+shift", "ctrl+shift", "ctrl+shift"],
    ["-", "-", "-"],
    ...["q+cmd", "F13", "PgUp", "ctrl+", "--help"].map((keys): [string, undefined, undefined] => [
      keys,
      undefined,
      undefined,
    ]),
  ];
  for (const [text, onMac, elsewhere] of cases) {
    const pressed = ["darwin", "win32", "linux"].map((value) => {
      Object.defineProperty(process, "platform", { value });
      // Parsing and spelling both happen while the platform is switched, as each may depend on it.
      const command = parseComputerControlCommand({ action: "key", text });
      return command?.action === "key" ? toKeyCombo(command.text) : undefined;
    });
    // Windows and Linux must agree. The text is the message, to show which row failed.
    assert.deepEqual(pressed, [onMac, elsewhere, elsewhere], text);
  }
});

test("refuses commands that are out of bounds or whose text could become an option or a path", () => {
  // Numbers sit just past a limit where possible, such as 100,001, and the region from 5 to 5 has
  // no width. The names with a leading space matter because `launch_app` trims its name: a test
  // for a dash at the start alone would let " -rf" through as "-rf".
  const refused = [
    { action: "mouse_move", coordinate: { x: -100_001, y: 0 } },
    { action: "left_click", coordinate, text: "cmd+a" },
    { action: "left_click_drag", path: [coordinate, { x: 0, y: 1e6 }] },
    { action: "scroll", coordinate, scroll_direction: "up", scroll_amount: 60 },
    ...[
      [5, 0, 5, 9],
      [-1, 0, 5, 9],
      [0, 0, 5, 100_001],
    ].map((region) => ({ action: "zoom", region })),
    ...[" -rf", "/bin/sh", "a\\b"].map((app_name) => ({ action: "launch_app", app_name })),
    { action: "open_url", url: "file:///etc/passwd" },
    { action: "read_ui", query: "Save" },
    { action: "read_ui", app: "Notes", query: " --help" },
    ...[" -x", " "].map((window_id) => ({ action: "read_ui", app: "Notes", window_id })),
    ...[undefined, " -x"].map((value) => ({ action: "ui_action", ref, operation: "select", value })),
  ];
  for (const command of refused)
    assert.equal(parseComputerControlCommand(command), undefined, JSON.stringify(command));
  // A leading dash is refused for `select` but must survive unchanged when typed, or negative
  // numbers could not be entered.
  const typed = { action: "ui_action", ref, operation: "type", value: "-5" };
  assert.deepEqual(parseComputerControlCommand(typed), typed);
});
