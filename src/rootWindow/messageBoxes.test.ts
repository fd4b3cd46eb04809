/*
 * Checks when message boxes are attached to a window, what they say and how an answer becomes a
 * result. Electron's `showMessageBox` is replaced by a fake that records each dialog in `shown`
 * and returns `answer`, which a test can set beforehand. The platform is faked too, so the rules
 * for Windows, macOS and Linux can be tested on one machine. This state is shared by the whole
 * module, so it is reset after each test.
 */
import assert from "node:assert/strict";
import { afterEach, before, test } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import { app, type BrowserWindow, dialog, type MessageBoxOptions } from "electron";
import { setUpTranslator } from "../i18n/translate.shared.ts";
import { claimTerminalAction, releaseTerminalAction } from "../lifecycle/terminalAction.ts";
import * as messageBoxes from "./messageBoxes.ts";

const platform = process.platform;

/**
 * `process.platform` is read-only, so a plain assignment would not change it. It stays
 * configurable when redefined, which lets `afterEach` put the real value back.
 */
function setPlatform(value: NodeJS.Platform): void {
  Object.defineProperty(process, "platform", { value });
}

interface ShownDialog {
  readonly parent?: BrowserWindow;
  readonly options: MessageBoxOptions;
}

const shown: ShownDialog[] = [];
let answer = { response: 0, checkboxChecked: false };

// The parent window is optional and comes first, so the number of arguments tells the two forms
// apart. On macOS the form without a parent fails the test.
dialog.showMessageBox = ((...args: [BrowserWindow, MessageBoxOptions] | [MessageBoxOptions]) => {
  const isBlocking = process.platform === "darwin" && args.length !== 2;
  assert.ok(!isBlocking, "the dialog would block the main process");
  shown.push(args.length === 2 ? { parent: args[0], options: args[1] } : { options: args[0] });
  return Promise.resolve(answer);
}) as typeof dialog.showMessageBox;

// The tests compare English texts, so the translator must be set up before the first dialog is
// built.
before(() => setUpTranslator());

afterEach(() => {
  shown.length = 0;
  answer = { response: 0, checkboxChecked: false };
  setPlatform(platform);
});

type WindowState = "on screen" | "hidden" | "minimized";

function createWindow(state: WindowState, calls: string[] = []): BrowserWindow {
  let current = state;
  /** macOS reports in a later task that the window is visible. */
  async function appear(call: string) {
    calls.push(call);
    // On macOS, code that checks `isVisible()` right after `show()` still gets false, so it has to
    // wait before it attaches a dialog. On the other systems the state changes before the call
    // returns.
    if (process.platform === "darwin") await settle();
    current = "on screen";
  }
  const window = {
    isDestroyed: () => false,
    isMinimized: () => current === "minimized",
    // On Linux a minimized window still reports that it is visible, so `isVisible()` alone cannot
    // tell whether a dialog may be attached.
    isVisible: () => current === "on screen" || (process.platform === "linux" && current === "minimized"),
    restore: () => void appear("restore"),
    show: () => void appear("show"),
  };
  return window as unknown as BrowserWindow;
}

const isAttached = true;
const isDetached = false;
/**
 * On Windows and Linux, a notice leaves a window that is off screen alone and has no parent,
 * whereas the question on Windows brings the window up first. On macOS even a notice does that. A
 * minimized window is restored and then shown, a hidden one is just shown.
 */
const cases: [NodeJS.Platform, WindowState, "notice" | "question", string[], boolean][] = [
  ["win32", "hidden", "notice", [], isDetached],
  ["linux", "minimized", "notice", [], isDetached],
  ["linux", "on screen", "notice", [], isAttached],
  ["win32", "minimized", "question", ["restore", "show"], isAttached],
  ["darwin", "minimized", "notice", ["restore", "show"], isAttached],
  ["darwin", "hidden", "notice", ["show"], isAttached],
];

for (const [system, state, kind, expected, attached] of cases) {
  test(`${system}: a ${kind} dialog ${attached ? "is attached to" : "has no parent for"} a window that is ${state}`, async (t) => {
    setPlatform(system);
    // After Command+H, it stays true until a task after `show()`.
    t.mock.method(app, "isHidden", () => system === "darwin");
    const calls: string[] = [];
    const window = createWindow(state, calls);
    await (kind === "notice"
      ? messageBoxes.notifyUpToDate(window)
      : messageBoxes.askUpdateInstall("2.8.0", window));
    assert.deepEqual(calls, expected);
    assert.equal(shown[0]?.parent, attached ? window : undefined);
  });
}

test("dismissing the external protocol dialog denies the link and honours the checkbox", async () => {
  // Button 1 is also the dialog's `cancelId`, so this is the answer that dismissing it gives. The
  // ticked checkbox must be passed on although the link is denied.
  answer = { response: 1, checkboxChecked: true };
  const decision = await messageBoxes.askForOpeningExternalProtocol(
    new URL("meet:room"),
    true,
    createWindow("on screen"),
  );
  assert.deepEqual(decision, { allowed: false, dontAskAgain: true });
  const { message, cancelId, defaultId, noLink } = shown[0]!.options;
  assert.deepEqual(
    [message, cancelId, defaultId, noLink],
    ["meet: link requires an external application.", 1, 1, true],
  );
});

test("the dialog detail depends on device policy and OS, and is omitted when empty", async () => {
  const window = createWindow("on screen");
  const readDetail = async (system: NodeJS.Platform, restricted?: boolean) => {
    setPlatform(system);
    await messageBoxes.askForMediaPermissionSettings("camera", window, restricted);
    // `shown` is not cleared within a test, so the dialog that was just opened is the last entry.
    return shown.at(-1)?.options.detail;
  };
  assert.match((await readDetail("win32", true)) ?? "", /^Your organization or device policy/);
  assert.match((await readDetail("win32")) ?? "", /^Open Windows privacy settings/);
  assert.match((await readDetail("darwin")) ?? "", /→ Camera, turn on Zorbel/);
  await messageBoxes.warnAboutUpdateCheckError("", window);
  assert.equal(shown.at(-1)?.options.detail, undefined);
});

test("during shutdown, shows no dialog and resolves each prompt to its default result", async () => {
  // Claimed before the prompts are called, because that is what makes them see a shutdown in
  // progress.
  claimTerminalAction("relaunch");
  const window = createWindow("on screen");
  const answers = await Promise.all([
    messageBoxes.askForAppDataReset(window),
    messageBoxes.askUpdateInstall("2.8.0"),
    messageBoxes.askToRecoverClipTakes(2),
    messageBoxes.askToDownloadArm64Build(),
    messageBoxes.askForOpeningExternalProtocol(new URL("meet:room"), true, window),
    messageBoxes.notifyUpdateStillChecking(),
  ]);
  // Released before the assertions, since a failed one would end the test with the action still
  // claimed.
  releaseTerminalAction("relaunch");
  // The default depends on the prompt: false for the first two, null for the next two, a denial
  // that is not remembered for the link, and nothing for the notice.
  assert.deepEqual(answers, [false, false, null, null, { allowed: false, dontAskAgain: false }, undefined]);
  assert.deepEqual(shown, []);
});
