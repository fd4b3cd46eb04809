/*
 * Checks how commands become helper command lines, how typing treats the clipboard, which programs
 * media keys start, and how a helper process fails or is stopped. One runner and one profile
 * folder serve nearly all tests, so the latest screenshot carries over from test to test, and a
 * comparison of requests relies on earlier ones having been taken out. Changes to the platform,
 * `PATH` and built-in modules are undone after the test that makes them.
 */
import assert from "node:assert/strict";
import childProcess from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";
import { after, mock, test } from "node:test";
import { setImmediate as nextTask } from "node:timers/promises";
import { runInNewContext } from "node:vm";
import { app, ClipboardItem, clipboard, desktopCapturer } from "electron";
import { displayControls } from "../../runtime/shell/windows/displays.ts";
import { installAgentDesktop, takeAgentRequests } from "../testing/nativePrograms/testAgentDesktop.ts";
import { useNewProfile } from "../testing/testLaunch.ts";
import { AgentDesktop } from "./agentDesktop.ts";
import { CommandRunner } from "./commandRunner.ts";
import { parseComputerControlCommand } from "./controlCommands.ts";
import { typeText } from "./typeText.ts";

// biome-ignore lint/correctness/useHookAtTopLevel: not a React hook
const profile = useNewProfile({ after });
// The helper is looked up under the app path, so this makes the program installed in the profile
// the one that runs. The mock stays for the whole file; a later test overrides it for itself
// alone.
mock.method(app, "getAppPath", () => profile);
installAgentDesktop(profile, "linux");

const runner = new CommandRunner();
/**
 * The parser answers undefined for a command it refuses, which would show up here as a rejected
 * dispatch, so the commands passed in must be valid ones.
 */
const run = (command: object, assertAuthorized = () => {}) =>
  runner.dispatch(parseComputerControlCommand(command)!, assertAuthorized);
const launch = (helper: AgentDesktop, name: string) =>
  helper.run(["launch", name, "--activate", "--timeout", "15000"]);

/** Runs a script for macOS with the bridge's functions faked, and returns the events that it posts. */
function runWithCocoa(script: string): unknown[][] {
  const events: unknown[][] = [];
  // The rest parameter builds the list outside the script's context. Its prototype is therefore
  // the one that strict deep equality expects, which would not hold for an array created inside
  // the script.
  const createEvent = (...values: unknown[]) => ({ CGEvent: values });
  // `$` can be called, giving null, and also carries the bridge's functions as properties.
  const $ = Object.assign(() => null, {
    NSEvent: {
      otherEventWithTypeLocationModifierFlagsTimestampWindowNumberContextSubtypeData1Data2: createEvent,
    },
    NSMakePoint: (...point: number[]) => point,
    CGEventPost: (_tap: number, event: unknown[]) => events.push(event),
  });
  runInNewContext(script, { $, ObjC: { import() {} } });
  return events;
}

/**
 * Polls until the helper has recorded something. Of several waiting requests only the first is
 * returned and the others are lost, so call it once for each expected step. It waits by
 * `setImmediate`, which goes on working while a test has `setTimeout` mocked.
 */
async function nextRequest(userData: string): Promise<string> {
  for (;;) {
    const [request] = takeAgentRequests(userData);
    if (request) return request;
    await nextTask();
  }
}

test("gives each action its command line, with points mapped from the screenshot of a scaled display", async () => {
  const left = displayControls.add({ bounds: { x: -1440, y: 0, width: 1440, height: 900 }, scaleFactor: 2 });
  // The cursor decides which display the first screenshot shows, so it has to be on the left one
  // beforehand.
  displayControls.moveCursor({ x: -720, y: 450 });
  const { width, height } = await run({ action: "screenshot" });
  assert.deepEqual([width, height], [1280, 800]);
  // The cursor is 720 of 1440 logical pixels from the display's left edge, and 720 / 1440 * 1280 =
  // 640. In the same way 450 / 900 * 800 = 400.
  assert.deepEqual(await run({ action: "cursor_position" }), { result: { x: 640, y: 400 } });
  // The region is cut off at the picture's edge, 1280 x 800, which leaves 200 x 100. One picture
  // pixel is 1.125 logical pixels and the scale factor is 2, so the result has 450 x 225 pixels.
  const zoomed = await run({ action: "zoom", region: [1080, 700, 5000, 5000] });
  assert.deepEqual([zoomed.width, zoomed.height], [450, 225]);

  const coordinate = { x: 640, y: 400 };
  const ref = "@s1:e4";
  // The helper gets physical pixels: 640 maps to -1440 + 720 = -720, which doubles to -1440.
  // Points outside the picture are clamped, so 5000 ends up one logical pixel inside the right
  // edge, as -2. A drag passes on just the first and last point of its path, `fn` is dropped from
  // the modifiers, and a value to set travels by stdin instead of as an argument.
  const cases: [command: object, commandLine: string][] = [
    [
      { action: "left_click", coordinate, text: "Shift+fn+Command" },
      "--headed mouse-click --xy=-1440,900 --modifiers meta --modifiers shift",
    ],
    [{ action: "middle_click", coordinate }, "--headed mouse-click --xy=-1440,900 --button middle"],
    [{ action: "double_click", coordinate }, "--headed mouse-click --xy=-1440,900 --count 2"],
    [{ action: "triple_click", coordinate }, "--headed mouse-click --xy=-1440,900 --count 3"],
    [{ action: "mouse_move", coordinate: { x: 5000, y: -50 } }, "--headed mouse-move --xy=-2,0"],
    [
      { action: "left_click_drag", path: [{ x: 0, y: 0 }, { x: 9, y: 9 }, coordinate] },
      "--headed drag --from-xy=-2880,0 --to-xy=-1440,900 --duration 350 --timeout-ms 8000",
    ],
    [
      { action: "scroll", coordinate, scroll_direction: "down", scroll_amount: 2 },
      "--headed mouse-wheel --x=-1440 --y=900 --dy=-6 --dx=0",
    ],
    [{ action: "key", text: "Shift+Control+T" }, "press ctrl+shift+t"],
    [{ action: "launch_app", app_name: " Notes " }, "launch Notes --activate --timeout 15000"],
    [{ action: "read_ui", app: "Notes", ref }, `snapshot --root ${ref} -i --compact --timeout-ms 8000`],
    [
      { action: "read_ui", app: "Notes", window_id: "w-1", query: "Save" },
      "find --app Notes --window-id w-1 --text Save --limit 25 --timeout-ms 8000",
    ],
    [{ action: "read_ui", app: "Notes" }, "snapshot --app Notes -i --compact --timeout-ms 10000"],
    [
      { action: "ui_action", ref, operation: "set_value", value: "--secret" },
      `set-value ${ref} --stdin < --secret`,
    ],
    [{ action: "ui_action", ref, operation: "select", value: "Blue" }, `select ${ref} Blue`],
  ];
  for (const [command, commandLine] of cases) {
    await run(command);
    // Exactly one request for each command. The first round also proves that the screenshot, the
    // cursor position and the zoom did not involve the helper.
    assert.deepEqual(takeAgentRequests(profile), [commandLine]);
  }

  // New bounds make the context of the last screenshot outdated, so its points no longer have a
  // known place on the desktop.
  displayControls.change(left.id, { bounds: { x: -1024, y: 0, width: 1024, height: 768 } });
  for (const action of ["left_click", "mouse_move"])
    await assert.rejects(run({ action, coordinate }), /Display layout changed\./);
  displayControls.remove(left.id);
  await run({ action: "screenshot" });
  await run({ action: "mouse_move", coordinate: { x: 1279, y: 719 } });
  // The remaining display is 1920 wide at scale 1, so 1279 * 1.5 = 1918.5 rounds to 1919. That
  // this is the only request shows that the two refused commands never reached the helper.
  assert.deepEqual(takeAgentRequests(profile), ["--headed mouse-move --xy=1919,1079"]);
});

test("does not guess between alike displays whose sources have no display id", async (t) => {
  const { getSources } = desktopCapturer;
  // Blank ids leave only the displays' other properties to match a source by.
  t.mock.method(desktopCapturer, "getSources", async (options: Electron.SourcesOptions) =>
    (await getSources(options)).map((source) => ({ ...source, display_id: "" })),
  );
  const { id } = displayControls.add({ bounds: { x: 1920, y: 0, width: 1024, height: 768 } });
  t.after(() => displayControls.remove(id));
  // The displays still differ in shape, 16:9 against 4:3, so the right source can be found: 1280 *
  // 9 / 16 = 720.
  assert.equal((await run({ action: "screenshot" })).height, 720);
  displayControls.change(id, { bounds: { x: 1920, y: 0, width: 1920, height: 1080 } });
  // Now both measure 1920 x 1080. The capture has to fail, since a picture of the wrong display
  // would send later clicks astray.
  await assert.rejects(run({ action: "screenshot" }), /returned no image/);
});

test("answers with the visible windows, and without the helper's internal ids", async () => {
  assert.deepEqual(await run({ action: "read_ui" }), {
    result: '[{"app":"Notes","title":"Shopping","window_id":"w-1","focused":true}]',
  });
  assert.deepEqual(await run({ action: "ui_action", ref: "@s1:e1", operation: "scroll_to" }), {
    result: '{"post_state":{"focused":true}}',
  });
  takeAgentRequests(profile);
});

test("typing gives the clipboard back, also after a stop, unless the user has copied something since", async () => {
  const readClipboard = async () => [(await clipboard.read())[0]?.types, await clipboard.readText()];
  const before = [["text/plain", "text/html"], "mine"];
  // Two formats, because restoring plain text alone would lose the user's formatting.
  await clipboard.write([new ClipboardItem({ "text/plain": "mine", "text/html": "<b>mine</b>" })]);
  const typing = run({ action: "type", text: "word\r\n\r\n" });
  // Works without a pause after `run`, because dispatch stores the typing promise before its first
  // wait.
  await runner.waitForClipboard();
  assert.deepEqual(await readClipboard(), before);
  await typing;
  // The text is pasted, while each trailing line break becomes a press of Return, with `\r\n`
  // counting as one.
  assert.deepEqual(takeAgentRequests(profile), ["press ctrl+v", "press return", "press return"]);

  // The first check is made by `dispatch`, the next two inside `typeText`. The third one throws
  // before the paste shortcut is sent, so no request may appear, yet the old clipboard must be
  // back.
  let checks = 0;
  await assert.rejects(
    run({ action: "type", text: "word" }, () => assert.ok(++checks < 3, "stopped")),
    /stopped/,
  );
  assert.deepEqual([takeAgentRequests(profile), await readClipboard()], [[], before]);

  checks = 0;
  // Here the third check plays the user who copies something in the middle of typing. Restoring
  // would now destroy newer content.
  await run({ action: "type", text: "word" }, () => void (++checks === 3 && clipboard.writeText("newer")));
  assert.equal(await clipboard.readText(), "newer");
  takeAgentRequests(profile);
});

test("clears the clipboard after typing if its old content cannot be written back", async (t) => {
  await clipboard.writeText("mine");
  const fail = () => Promise.reject(new Error("Clipboard in use"));
  // Writing starts to fail only when the paste is sent, after the text has been put on the
  // clipboard, so it is the restoring that fails. An empty clipboard is then better than one that
  // still holds the typed text.
  const helper = { run: async () => void t.mock.method(clipboard, "write", fail) };
  await typeText(helper as unknown as AgentDesktop, "secret", () => {});
  assert.equal(await clipboard.readText(), "");
});

test("pastes lines with the line breaks of Windows there, and still gives the clipboard back", async (t) => {
  t.mock.property(process, "platform", "win32");
  await clipboard.writeText("mine");
  const pasted: string[] = [];
  // Reads the clipboard at the moment of pasting, the only time at which it holds the converted
  // text.
  const helper = { run: async () => void pasted.push(await clipboard.readText()) };
  await typeText(helper as unknown as AgentDesktop, "one\ntwo", () => {});
  assert.deepEqual([pasted, await clipboard.readText()], [["one\r\ntwo"], "mine"]);
});

test("presses media keys with the desktop's tools on Linux, and names one that is missing", async (t) => {
  const { PATH } = process.env;
  // With the profile as the whole search path, just the programs written there can be found,
  // whatever the machine has installed. `playerctl` is therefore missing.
  process.env.PATH = profile;
  t.after(() => Object.assign(process.env, { PATH }));
  // The script records its arguments in a file named after itself, `pactl.log`.
  writeFileSync(join(profile, "pactl"), '#!/bin/sh\necho "$@" > "$0.log"\n', { mode: 0o755 });
  await run({ action: "media_control", control: "volume_down" });
  assert.equal(readFileSync(join(profile, "pactl.log"), "utf8"), "set-sink-volume @DEFAULT_SINK@ -5%\n");
  await assert.rejects(run({ action: "media_control", control: "next" }), {
    message: "Media control needs playerctl on this Linux system.",
  });
});

test("presses media keys on macOS by an event, and on Windows with the system's own PowerShell", async (t) => {
  const { execFile } = childProcess;
  const { platform } = process;
  t.after(() => {
    Object.defineProperty(process, "platform", { value: platform });
    Object.assign(childProcess, { execFile });
    syncBuiltinESMExports();
  });
  const started: string[][] = [];
  // Changing the module object alone would not reach code that imported `execFile` by name;
  // `syncBuiltinESMExports` carries the change over, and has to be called again after restoring
  // it.
  Object.assign(childProcess, {
    execFile(program: string, args: string[], _options: object, done: () => void) {
      started.push([program, ...args]);
      done();
    },
  });
  syncBuiltinESMExports();
  for (const value of ["darwin", "win32"]) {
    Object.defineProperty(process, "platform", { value });
    await run({ action: "media_control", control: "next" });
  }

  const [mac, windows] = started;
  // Takes the script off the list, so that the other arguments can be compared literally and the
  // script judged by the events it posts.
  const script = mac!.pop()!;
  assert.deepEqual(mac, ["/usr/bin/osascript", "-l", "JavaScript", "-e"]);
  // The two events differ in their flags and in the low bits of the last but one value, which
  // packs 17 above bit 15: 17 * 65536 + 0xa00 = 1116672.
  assert.deepEqual(runWithCocoa(script), [
    [14, [0, 0], 0xa00, 0, 0, null, 8, (17 << 16) | 0xa00, -1],
    [14, [0, 0], 0xb00, 0, 0, null, 8, (17 << 16) | 0xb00, -1],
  ]);
  assert.deepEqual(windows, [
    "C:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe",
    ...["-NoProfile", "-NonInteractive", "-Command"],
    "(New-Object -ComObject WScript.Shell).SendKeys([char]176)",
  ]);
});

test("reports each way in which the helper can fail", async (t) => {
  const helper = new AgentDesktop();
  // The app's name makes the test helper fail in a certain way. Only the listed properties are
  // compared. An error without a message gets one that names the subcommand.
  const failures = {
    Missing: { code: "APP_NOT_FOUND", message: "No such app. Check the name.", retrySafe: true },
    Mute: { code: "INTERNAL", message: "agent-desktop launch failed", retrySafe: false },
    Crash: { code: "INTERNAL", message: "agent-desktop exited without a result (code 3)." },
    Flood: { code: "OUTPUT_TOO_LARGE" },
  };
  for (const [name, failure] of Object.entries(failures)) await assert.rejects(launch(helper, name), failure);
  await assert.rejects(helper.run(["launch", "Hang", "--activate", "--timeout", "15000"], { timeoutMs: 1 }), {
    message: "Timed out: launch",
  });

  t.mock.method(app, "getAppPath", () => join(profile, "elsewhere"));
  // A new instance has to search under the changed app path, where no helper exists.
  await assert.rejects(launch(new AgentDesktop(), "Notes"), { code: "NOT_INSTALLED" });
});

test("a stop starts no further helper, signals the running one, and kills it if it stays", async (t) => {
  // A home folder of its own, which helpers of earlier tests cannot write to.
  const home = useNewProfile(t);
  const helper = new AgentDesktop();
  const locating = launch(helper, "Notes");
  // Comes before the launch has got as far as starting a process. The same instance is used again
  // below, so disposing ends the running work and not the object.
  helper.dispose();
  await assert.rejects(locating, { code: "STOPPED" });

  // Mocks `setTimeout` alone, so that the delay before the kill passes on demand.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const killAfterDelay = () => t.mock.timers.tick(1500);
  // Calls the newest exit listener directly, as really exiting would end the test run. This relies
  // on the helper registering its listener last.
  const killAtApplicationExit = () => process.listeners("exit").at(-1)!(0);
  for (const kill of [killAfterDelay, killAtApplicationExit]) {
    const running = launch(helper, "Stubborn");
    // Had the stopped launch above started a process after all, its request could turn up here and
    // fail the match.
    assert.match(await nextRequest(home), /^launch Stubborn/);
    helper.dispose();
    assert.equal(await nextRequest(home), "SIGTERM");
    kill();
    await assert.rejects(running, { code: "STOPPED" });
  }
});
