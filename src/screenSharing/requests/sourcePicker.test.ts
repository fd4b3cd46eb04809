/*
 * Drives a `SourcePicker` through store actions and a mocked clock, and checks what its `pick`
 * calls resolve to. Each result is added to one shared list under the name of its request, so the
 * tests can check the order of the answers too.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import { dialog } from "electron";
import { setUpTranslator } from "../../i18n/translate.shared.ts";
import * as actions from "../../store/actions.shared.ts";
import { internalDispatch, markStoreReady } from "../../store/store.shared.ts";
import { CaptureSources } from "./captureSources.ts";
import { SourcePicker } from "./sourcePicker.ts";

await setUpTranslator();
markStoreReady();

function setUp(t: TestContext) {
  // Only `setTimeout` is faked, so `settle`, which uses `setImmediate`, still waits for real.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const picker = new SourcePicker(new CaptureSources());
  const stop = picker.start();
  const answers: string[] = [];
  // Makes its requests one after another without waiting, so later ones find the picker already
  // open.
  const ask = (...requests: string[]) => {
    for (const request of requests) {
      void picker.pick({ kind: "screen", includeSystemAudio: false }).then((selection) => {
        answers.push(`${request}: ${selection?.sourceId ?? "nothing"}`);
      });
    }
  };
  const answer = (payload: unknown) =>
    internalDispatch({ type: actions.WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_RESPONDED, payload });
  t.after(() => {
    picker.cancel();
    stop();
  });
  return { picker, answers, ask, answer, tick: (ms: number) => t.mock.timers.tick(ms) };
}

test("the first request gets what the user picks, and those that waited behind it get nothing", async (t) => {
  const { picker, answers, ask, answer } = setUp(t);
  // The string spreads into eight requests, "1" to "8", which wait behind the first. The tenth
  // call, "ninth", finds that queue full and gets nothing at once.
  ask("first", ..."12345678", "ninth");
  await settle();
  assert.deepEqual([picker.isScreenSharingSourcePickerActive, answers], [true, ["ninth: nothing"]]);
  answer({ sourceId: "screen:0:0", includeSystemAudio: false });
  // The picker is inactive as soon as the action is dispatched, while the promises report their
  // results only after the next `settle`.
  assert.equal(picker.isScreenSharingSourcePickerActive, false);
  await settle();
  const waited = [..."12345678"].map((request) => `${request}: nothing`);
  assert.deepEqual(answers, ["ninth: nothing", "first: screen:0:0", ...waited]);
});

test("a picker that is dismissed, replaced, answered badly or left open for two minutes gives nothing", async (t) => {
  const { answers, ask, answer, tick } = setUp(t);
  const showMessageBox = t.mock.method(dialog, "showMessageBox", async () => ({ response: 0 }));
  const ends: Record<string, () => void> = {
    dismissed: () => internalDispatch({ type: actions.SCREEN_SHARING_DIALOG_DISMISSED }),
    replaced: () => internalDispatch({ type: actions.MENU_BAR_ABOUT_CLICKED }),
    unavailable: () => internalDispatch({ type: actions.OVERLAY_DIALOG_UNAVAILABLE }),
    // The id is a number and not a string, which makes the answer invalid.
    malformed: () => answer({ sourceId: 1, includeSystemAudio: false }),
    forgotten: () => tick(120_000),
  };
  for (const [request, end] of Object.entries(ends)) {
    ask(request);
    end();
    // Ending a picker that is already closed must add neither an answer nor a notice.
    end();
    await settle();
  }
  assert.deepEqual(
    answers,
    Object.keys(ends).map((request) => `${request}: nothing`),
  );
  // Only the picker that ran out of time shows a notice.
  assert.equal(showMessageBox.mock.callCount(), 1);
});

test("no picker opens once a quit has begun", async (t) => {
  const { picker, answers, ask } = setUp(t);
  ask("open");
  // Ends the open request and also turns away the one made afterwards.
  picker.shutDown();
  await settle();
  ask("late");
  await settle();
  assert.deepEqual(
    [picker.isScreenSharingSourcePickerActive, answers],
    [false, ["open: nothing", "late: nothing"]],
  );
});
