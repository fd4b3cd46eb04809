/*
 * Plays the installation offer through with scripted dialog answers and checks both the result and
 * the number of dialogs. The process is made to look like a packaged macOS app, and each test
 * starts from a translocated path outside the Applications folder, since otherwise no offer would
 * be made. The translator has to be set up first, because the answers are matched to the
 * translated button labels.
 */
import assert from "node:assert/strict";
import { beforeEach, mock, test } from "node:test";
import { app, dialog } from "electron";
import { setExitHandler } from "../../../runtime/shell/application/appQuit.ts";
import { becomeReady } from "../../../runtime/shell/application/readiness.ts";
import { messageBoxControls as messageBoxes } from "../../../runtime/shell/dialogs/messageBoxRegistry.ts";
import { systemIntegrationControls as system } from "../../../runtime/shell/system/systemIntegration.ts";
import { setUpTranslator } from "../../i18n/translate.shared.ts";
import { offerMacInstallation } from "./macInstallation.ts";

const MOVE = "Move to Applications";

await setUpTranslator();
becomeReady();
setExitHandler(() => {});
mock.getter(app, "isPackaged", () => true);
Object.defineProperty(process, "platform", { value: "darwin" });
/**
 * Both variants are watched because the first prompt and the failure notice are asynchronous,
 * while the conflict prompts are synchronous. Without a replacement implementation, the mocks
 * still call the real methods.
 */
const shown = [mock.method(dialog, "showMessageBox"), mock.method(dialog, "showMessageBoxSync")];

/** Runs the offer and asserts that exactly one dialog was shown per answer. */
async function offer(answers: readonly string[], hasPendingLink = () => false): Promise<boolean> {
  for (const method of shown) method.mock.resetCalls();
  messageBoxes.answerNext(...answers.map((button) => ({ button })));
  const isMoving = await offerMacInstallation(hasPendingLink);
  assert.equal(shown[0]!.mock.callCount() + shown[1]!.mock.callCount(), answers.length);
  return isMoving;
}

beforeEach(() => {
  system.setExecutablePath("/private/var/AppTranslocation/1/d/Zorbel.app/Contents/MacOS/Zorbel");
  system.setApplicationsFolder({ inside: false });
});

test("moves the app only if the user confirms every prompt and the move succeeds", async () => {
  // A copy that is already running can only be acknowledged, so that move never goes ahead. The
  // failure row makes the move throw, which adds the dialog with manual instructions.
  for (const [folder, answers, isMoving] of [
    [{}, [MOVE], true],
    [{}, ["Not Now"], false],
    [{ inside: true }, [], false],
    [{ conflict: "exists" }, [MOVE, "Replace"], true],
    [{ conflict: "exists" }, [MOVE, "Cancel"], false],
    [{ conflict: "existsAndRunning" }, [MOVE, "OK"], false],
    [{ failure: "The disk is full" }, [MOVE, "Continue"], false],
  ] as const) {
    system.setApplicationsFolder({ inside: false, ...folder });
    assert.equal(await offer(answers), isMoving, answers.join());
  }
});

test("does not offer to move an app that is installed in another folder", async () => {
  system.setExecutablePath("/opt/Zorbel.app/Contents/MacOS/Zorbel");
  assert.equal(await offer([]), false);
});

test("skips the move if a deep link is pending or arrives while the prompt is open", async () => {
  assert.equal(await offer([], () => true), false);
  // The callback turns true only after the prompt has been shown. The check before the prompt
  // passes, and the one after the user's answer stops the move.
  assert.equal(await offer([MOVE], () => shown[0]!.mock.callCount() > 0), false);
});
