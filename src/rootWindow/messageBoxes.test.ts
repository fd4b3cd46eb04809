import assert from "node:assert/strict";
import { afterEach, before, test } from "node:test";
import { type BrowserWindow, dialog, type MessageBoxOptions } from "electron";
import { setUpTranslator } from "../i18n/translate.shared.ts";
import { claimTerminalAction, releaseTerminalAction } from "../lifecycle/terminalAction.ts";
import * as boxes from "./messageBoxes.ts";

const platform = process.platform;

function setPlatform(value: NodeJS.Platform): void {
  Object.defineProperty(process, "platform", { value });
}

interface ShownBox {
  readonly parent?: BrowserWindow;
  readonly options: MessageBoxOptions;
}

const shown: ShownBox[] = [];
let answer = { response: 0, checkboxChecked: false };

dialog.showMessageBox = ((...args: [BrowserWindow, MessageBoxOptions] | [MessageBoxOptions]) => {
  shown.push(args.length === 2 ? { parent: args[0], options: args[1] } : { options: args[0] });
  return Promise.resolve(answer);
}) as typeof dialog.showMessageBox;

before(() => setUpTranslator());

afterEach(() => {
  shown.length = 0;
  answer = { response: 0, checkboxChecked: false };
  setPlatform(platform);
});

type WindowState = "on screen" | "hidden" | "minimized";

function createWindow(state: WindowState, asked: string[] = []): BrowserWindow {
  let current = state;
  const window = {
    isDestroyed: () => false,
    isMinimized: () => current === "minimized",
    isVisible: () => current !== "hidden",
    restore: () => {
      asked.push("restore");
      current = "on screen";
    },
    show: () => {
      asked.push("show");
      current = "on screen";
    },
  };
  return window as unknown as BrowserWindow;
}

const isAttached = true;
const standsAlone = false;
const places: [NodeJS.Platform, WindowState, "notice" | "question", string[], boolean][] = [
  ["win32", "hidden", "notice", [], standsAlone],
  ["linux", "minimized", "notice", [], standsAlone],
  ["linux", "on screen", "notice", [], isAttached],
  ["win32", "minimized", "question", ["restore", "show"], isAttached],
  ["darwin", "minimized", "notice", ["restore"], isAttached],
  ["darwin", "hidden", "notice", ["show"], isAttached],
];

for (const [system, state, kind, expected, attached] of places) {
  test(`${system}: a ${kind} about a window that is ${state}`, async () => {
    setPlatform(system);
    const asked: string[] = [];
    const window = createWindow(state, asked);
    await (kind === "notice" ? boxes.notifyUpToDate(window) : boxes.askUpdateInstall("2.8.0", window));
    assert.deepEqual(asked, expected);
    assert.equal(shown[0]?.parent, attached ? window : undefined);
  });
}

test("a dismissed question about a link is a refusal, and its mark counts", async () => {
  answer = { response: 1, checkboxChecked: true };
  const decision = await boxes.askForOpeningExternalProtocol(new URL("meet:room"), createWindow("on screen"));
  assert.deepEqual(decision, { allowed: false, dontAskAgain: true });
  const { message, cancelId, defaultId, noLink } = shown[0]!.options;
  assert.deepEqual(
    [message, cancelId, defaultId, noLink],
    ["meet: link requires an external application.", 1, 1, true],
  );
});

test("what the box says depends on who can help: a policy, Windows or the person", async () => {
  const window = createWindow("on screen");
  const readDetail = async (system: NodeJS.Platform, restricted?: boolean) => {
    setPlatform(system);
    await boxes.askForMediaPermissionSettings("camera", window, restricted);
    return shown.at(-1)?.options.detail;
  };
  assert.match((await readDetail("win32", true)) ?? "", /^Your organization or device policy/);
  assert.match((await readDetail("win32")) ?? "", /^Open Windows privacy settings/);
  assert.match((await readDetail("darwin")) ?? "", /→ Camera, turn on Zorbel/);
  await boxes.warnAboutUpdateCheckError("", window);
  assert.equal(shown.at(-1)?.options.detail, undefined);
});

test("once the application is ending nothing is shown, and every question gets its no-answer", async () => {
  claimTerminalAction("relaunch");
  const window = createWindow("on screen");
  const answers = await Promise.all([
    boxes.askForAppDataReset(window),
    boxes.askUpdateInstall("2.8.0"),
    boxes.askToRecoverClipTakes(2),
    boxes.askToDownloadArm64Build(),
    boxes.askForOpeningExternalProtocol(new URL("meet:room"), window),
    boxes.notifyUpdateStillChecking(),
  ]);
  releaseTerminalAction("relaunch");
  assert.deepEqual(answers, [false, 0, null, null, { allowed: false, dontAskAgain: false }, undefined]);
  assert.deepEqual(shown, []);
});
