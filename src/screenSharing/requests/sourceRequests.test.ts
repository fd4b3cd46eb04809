/*
 * Drives `SourceRequests` through the real store: actions go in as a page or the overlay would
 * send them, and the responses that come out are collected as text such as "a: nothing". Each test
 * builds its own instance with a mocked `setTimeout`, so the two-minute limit passes without
 * waiting.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { dialog } from "electron";
import { setUpTranslator } from "../../i18n/translate.shared.ts";
import type { DesktopAction } from "../../store/actions.shared.ts";
import * as actions from "../../store/actions.shared.ts";
import { internalDispatch, listen, markStoreReady } from "../../store/store.shared.ts";
import { CaptureSources } from "./captureSources.ts";
import { SourceRequests } from "./sourceRequests.ts";

await setUpTranslator();
markStoreReady();

function setUp(t: TestContext) {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const requests = new SourceRequests(new CaptureSources());
  const answers: string[] = [];
  const stop = [
    requests.start(),
    listen(actions.WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_RESPONDED, ({ meta, payload }) => {
      // The overlay's own answer has no `meta.response`, so only the replies to requests are
      // recorded.
      if (meta?.response) answers.push(`${meta.id}: ${payload?.sourceId ?? "nothing"}`);
    }),
  ];
  t.after(() => {
    requests.cancel();
    for (const undo of stop) undo();
  });
  const ask = (...ids: unknown[]) => {
    for (const id of ids) {
      const type = actions.WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_REQUESTED;
      // The cast lets tests send ids that the action type would not allow, such as undefined.
      internalDispatch({ type, payload: {}, meta: { request: true, id } } as DesktopAction);
    }
  };
  const pick = (payload: unknown) =>
    internalDispatch({ type: actions.WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_RESPONDED, payload });
  return { requests, answers, ask, pick, tick: (ms: number) => t.mock.timers.tick(ms) };
}

test("the first request gets what the user picks, and those that waited behind it get nothing", (t) => {
  const { requests, answers, ask, pick } = setUp(t);
  // Only the first "a" and "b" count. The repeats, the empty and missing ids and the one of 129
  // characters, one over the limit, get no answer at all.
  ask("a", "b", "a", "b", "", undefined, "x".repeat(129));
  assert.deepEqual([requests.isPickerActive, answers], [true, []]);
  pick({ sourceId: "screen:0:0", includeSystemAudio: false });
  assert.deepEqual([requests.isPickerActive, answers], [false, ["a: screen:0:0", "b: nothing"]]);

  answers.length = 0;
  // "first" opens the picker and the spread string fills all eight waiting places, so only "ninth"
  // is answered, and at once.
  ask("first", ..."12345678", "ninth");
  assert.deepEqual(answers, ["ninth: nothing"]);
});

test("a picker that is dismissed, replaced, answered badly or left open for two minutes gives nothing", (t) => {
  const { answers, ask, pick, tick } = setUp(t);
  const showMessageBox = t.mock.method(dialog, "showMessageBox", async () => ({ response: 0 }));
  const ends: Record<string, () => void> = {
    dismissed: () => internalDispatch({ type: actions.SCREEN_SHARING_DIALOG_DISMISSED }),
    replaced: () => internalDispatch({ type: actions.MENU_BAR_ABOUT_CLICKED }),
    unavailable: () => internalDispatch({ type: actions.OVERLAY_DIALOG_UNAVAILABLE }),
    malformed: () => pick({ sourceId: 1, includeSystemAudio: false }),
    forgotten: () => tick(120_000),
  };
  for (const [id, end] of Object.entries(ends)) {
    ask(id);
    end();
    // Ending twice checks that a finished request is not answered again.
    end();
  }
  assert.deepEqual(
    answers,
    Object.keys(ends).map((id) => `${id}: nothing`),
  );
  // Only the forgotten picker shows a notice; the other endings clear their timer first.
  assert.equal(showMessageBox.mock.callCount(), 1);
});

test("no picker opens once a quit has begun", (t) => {
  const { requests, answers, ask } = setUp(t);
  ask("open");
  requests.close();
  ask("late");
  assert.deepEqual([requests.isPickerActive, answers], [false, ["open: nothing", "late: nothing"]]);
});
