/*
 * Checks when the user is asked before pages are disrupted, what the prompt says and whether the
 * action then goes ahead. Test pages report their work as set in `work`, and answerMessageBoxes
 * replaces the dialog: its callback gives the answer, and the array it returns collects the
 * options of each prompt. A result of true means go ahead, so answering CANCEL turns an unexpected
 * prompt into a failure. Meeting status, screen sharing, the download probe and the terminal
 * action are shared by the whole process, so tests that change them restore them.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { BrowserWindow } from "electron";
import { claimTerminalAction, releaseTerminalAction } from "../lifecycle/terminalAction.ts";
import { NO_SCREEN_SHARING, publishNativeScreenSharingState } from "../state/live/captureState.ts";
import { externalMeetingAtom } from "../state/live/meetingState.shared.ts";
import { desktopStore } from "../store/store.shared.ts";
import { answerMessageBoxes, CANCEL, CONFIRM, HERE, TestPage } from "../testing/testPages.ts";
import {
  confirmDisruptionOfPages,
  confirmMeetingDisruption,
  confirmWorkspaceDocumentDisruption,
} from "./disruptionGuard.ts";
import { setDownloadDisruptionProbe } from "./disruptionRisk.ts";
import { setServerWebContentsUnsavedClip } from "./mediaOwnership.ts";

const CAMERA_ON = { mediaType: "video", state: "active" } as const;

test("does not prompt when nothing is at risk, and returns synchronously with no live page", async (t) => {
  const asked = answerMessageBoxes(t, () => CANCEL);
  assert.equal(confirmMeetingDisruption("quit"), true);
  Object.assign(new TestPage(t, "crashed"), { hasCrashed: true });
  Object.assign(new TestPage(t, "on its first request", HERE, HERE, { hasDocument: false }), {
    work: "hung",
  });
  // There is no await because the result must be true itself, which a promise would not equal.
  // Neither page above can be asked, so the hung one causes no wait.
  assert.equal(confirmMeetingDisruption("quit"), true);
  // An unaware page normally leads to a prompt, so each of these has to be left out for another
  // reason: an error status, an error page's URL, not being used yet, or a document that is an
  // image.
  const unavailable = Object.assign(new TestPage(t, "unavailable"), { work: "unaware" });
  unavailable.emit("did-navigate", {}, unavailable.url, 502);
  Object.assign(new TestPage(t, "failed"), { url: "chrome-error://chromewebdata/", work: "unaware" });
  Object.assign(new TestPage(t, "starting"), { isUsed: false, work: "unaware" });
  const document = { readyState: "complete", contentType: "image/png" };
  Object.assign(new TestPage(t, "image"), { work: "unaware", document });
  const { contents } = new TestPage(t, "saved");
  assert.equal(await confirmMeetingDisruption("quit"), true);
  new TestPage(t, "other").joinMeeting();
  assert.equal(await confirmWorkspaceDocumentDisruption("reload", contents), true);
  assert.deepEqual(asked, []);
});

test("asks about unsaved work in a web app that the service sent with an error status", async (t) => {
  const asked = answerMessageBoxes(t, () => CANCEL);
  const page = Object.assign(new TestPage(t, "a"), { work: "unsaved" });
  // An error status alone does not exempt a page. The unaware page with a 502 above is skipped,
  // but this one answers that it has unsaved work.
  page.emit("did-navigate", {}, page.url, 500);
  assert.equal(await confirmMeetingDisruption("quit"), false);
  assert.equal(asked.length, 1);
});

test("the prompt names the most severe risk", async (t) => {
  const asked = answerMessageBoxes(t, () => CANCEL);
  const meetingState = desktopStore.get(externalMeetingAtom);
  t.after(() => desktopStore.set(externalMeetingAtom, meetingState));
  t.after(() => publishNativeScreenSharingState(NO_SCREEN_SHARING));
  const open = (name: string) => new TestPage(t, name);
  // Each row adds its risk to those of the rows before, which stay in place, so its prompt also
  // proves that it outranks them. Recording, for example, is named although the screen is still
  // being shared.
  for (const [message, buttons, add] of [
    [
      "Leave without checking for unsaved work?",
      "Restart and discard/Cancel",
      () => Object.assign(open("a"), { work: "unaware" }),
    ],
    [
      "Leave and lose unsaved work?",
      "Restart and discard/Cancel",
      () => Object.assign(open("b"), { work: "undecided" }),
    ],
    [
      "Stop sharing and leave?",
      "Stop and leave/Keep sharing",
      () => publishNativeScreenSharingState({ ...NO_SCREEN_SHARING, isSharing: true }),
    ],
    ["Stop recording and leave?", "Stop and leave/Keep recording", () => open("c").report(CAMERA_ON)],
    [
      "Stop transcribing and leave?",
      "Stop and leave/Keep transcribing",
      () => desktopStore.set(externalMeetingAtom, { ...meetingState, status: "streaming" }),
    ],
    [
      "Restart Zorbel and leave the meeting?",
      "Restart and leave/Stay in the meeting",
      () => open("d").joinMeeting(),
    ],
    [
      "Leave and lose the unsaved clip?",
      "Discard and leave/Keep the clip",
      () => setServerWebContentsUnsavedClip(open("e").contents, true),
    ],
  ] as const) {
    add();
    assert.equal(await confirmMeetingDisruption("restart"), false);
    assert.deepEqual([asked.at(-1)?.message, asked.at(-1)?.buttons?.join("/")], [message, buttons]);
  }
});

test("combines a meeting and unsaved work in one prompt that defaults to staying", async (t) => {
  const asked = answerMessageBoxes(t, () => CONFIRM);
  const page = Object.assign(new TestPage(t).joinMeeting(), { work: "unsaved" });
  const done: string[] = [];
  // Minimized and hidden, so the guard has to restore the window and then show it.
  const window = {
    isDestroyed: () => false,
    isMinimized: () => true,
    isVisible: () => false,
    restore: () => done.push("restore"),
    show: () => done.push("show"),
  } as unknown as BrowserWindow;
  assert.equal(await confirmWorkspaceDocumentDisruption("reload", page.contents, window), true);
  assert.deepEqual(done, ["restore", "show"]);
  // The meeting decides the title, message and buttons, and the unsaved work only adds a sentence
  // to the detail. Both ids are the index of the second button, so dismissing the dialog keeps the
  // user in the meeting.
  assert.deepEqual(asked, [
    {
      type: "warning",
      title: "You Are in a Meeting",
      message: "Reload this tab and rejoin the meeting?",
      detail:
        "Reloading disconnects and rejoins this meeting. Unsaved changes in your workspaces may also be lost.",
      buttons: ["Reload", "Stay in the meeting"],
      defaultId: 1,
      cancelId: 1,
      noLink: true,
    },
  ]);
});

test("asks about a running download only when the process would end, and together with a meeting", async (t) => {
  t.after(() => setDownloadDisruptionProbe(() => false));
  const asked = answerMessageBoxes(t, () => CANCEL);
  setDownloadDisruptionProbe(() => true);
  assert.deepEqual(
    [await confirmMeetingDisruption("quit"), asked[0]?.message],
    [false, "Stop downloading and leave?"],
  );
  const page = new TestPage(t);
  // Closing a tab leaves the process and its download running, so no prompt appears that could be
  // cancelled.
  assert.equal(await confirmWorkspaceDocumentDisruption("close-tab", page.contents), true);
  page.joinMeeting();
  assert.equal(await confirmMeetingDisruption("restart"), false);
  assert.deepEqual(
    asked.slice(1).map(({ detail }) => detail),
    [
      "Restarting disconnects you from the meeting. Any download that hasn’t finished will also be cancelled.",
    ],
  );
});

test("says Exit instead of Quit on Windows", async (t) => {
  t.mock.property(process, "platform", "win32");
  const asked = answerMessageBoxes(t, () => CANCEL);
  new TestPage(t).joinMeeting();
  await confirmMeetingDisruption("quit");
  assert.equal(asked[0]?.message, "Exit Zorbel and leave the meeting?");
});

test("waits five seconds for unresponsive pages, in parallel", async (t) => {
  // Only setTimeout is mocked, so the real setImmediate below lets pending promises run, and a
  // prompt that came too early would show up.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const asked = answerMessageBoxes(t, () => CONFIRM);
  for (const name of ["a", "b"]) Object.assign(new TestPage(t, name), { work: "hung" });
  const answer = confirmMeetingDisruption("quit");
  t.mock.timers.tick(4999);
  await new Promise(setImmediate);
  assert.equal(asked.length, 0);
  // This completes 5,000 ms for both pages. If the second were asked only after the first, its
  // wait would start now and never end, because the mocked clock stands still.
  t.mock.timers.tick(1);
  assert.equal(await answer, true);
  assert.equal(asked[0]?.title, "Check Your Work Before Leaving");
});

test("asks a page that is still loading until it listens", async (t) => {
  const asked = answerMessageBoxes(t, () => CANCEL);
  const document = { readyState: "interactive", contentType: "text/html" };
  const page = Object.assign(new TestPage(t), { work: "unaware", document });
  const answer = confirmMeetingDisruption("quit");
  // The page starts to listen only after the check has begun. If unaware were taken as its final
  // answer, there would be a prompt and CANCEL would make the result false.
  page.work = "saved";
  assert.equal(await answer, true);
  assert.deepEqual(asked, []);
});

test("prompts up to three times if the pages change meanwhile, and only a quit then still goes ahead", async (t) => {
  const page = Object.assign(new TestPage(t), { work: "unsaved" });
  const changes = { navigation: () => page.navigate(), "new page": () => new TestPage(t, "new") };
  for (const [name, change] of Object.entries(changes)) {
    // The second value is the number of prompts during which the pages change. With 2, the third
    // prompt is undisturbed and its answer counts. With 3, every answer is outdated, so a restart
    // is refused but a quit goes ahead.
    for (const [action, changedTimes, expected] of [
      ["restart", 2, true],
      ["restart", 3, false],
      ["quit", 3, true],
    ] as const) {
      const asked = answerMessageBoxes(t, (count) => {
        if (count <= changedTimes) change();
        return CONFIRM;
      });
      assert.deepEqual([await confirmMeetingDisruption(action), asked.length], [expected, 3], name);
    }
  }
});

test("a quit is not refused while workspaces load one after the other", async (t) => {
  const asked = answerMessageBoxes(t, () => CANCEL);
  const { mainFrame } = new TestPage(t);
  const { executeJavaScript } = mainFrame;
  let loads = 0;
  mainFrame.executeJavaScript = (code) => {
    loads += 1;
    // The first five checks of this page each make another page appear. That is more than the
    // three prompts allowed above, so checks without a prompt must not be limited in the same way.
    if (loads <= 5) new TestPage(t, `workspace ${loads}`);
    return executeJavaScript(code);
  };
  assert.deepEqual([await confirmMeetingDisruption("quit"), asked.length], [true, 0]);
});

test("asks the user about pages that never stop changing, so that they cannot prevent a quit", async (t) => {
  let now = 0;
  // Each reading moves the clock on by a second, so a time limit is reached without real waiting.
  t.mock.method(performance, "now", () => (now += 1000));
  const page = new TestPage(t);
  const { executeJavaScript } = page.mainFrame;
  const changes = { navigation: () => page.navigate(), "new page": () => new TestPage(t, "new") };
  for (const [name, change] of Object.entries(changes)) {
    // Wraps the original function in both rounds, so their changes do not add up.
    page.mainFrame.executeJavaScript = (code) => {
      change();
      return executeJavaScript(code);
    };
    const asked = answerMessageBoxes(t, () => {
      change();
      return CONFIRM;
    });
    assert.equal(await confirmMeetingDisruption("quit"), true);
    const titles = asked.map(({ title }) => title);
    assert.deepEqual(titles, ["Check Your Work Before Leaving"], name);
  }
});

test("allows a close, but not a reload or navigation, if the page navigated during the prompt", async (t) => {
  const page = Object.assign(new TestPage(t), { work: "unsaved" });
  // The first move replaces the document, the second changes only the URL. Either is enough to
  // refuse a reload or navigation that was confirmed for the earlier page.
  const moves = [() => page.navigate(), () => Object.assign(page, { url: `${page.url}/on` })];
  for (const move of moves) {
    for (const action of ["close-tab", "reload", "navigate"] as const) {
      answerMessageBoxes(t, (count) => {
        if (count === 1) move();
        return CONFIRM;
      });
      assert.equal(await confirmWorkspaceDocumentDisruption(action, page.contents), action === "close-tab");
    }
  }
});

test("pages that were confirmed may change their URL, but not their document", async (t) => {
  const page = new TestPage(t);
  // The result is a function that compares the pages again whenever it is called.
  const isUnchanged = await confirmDisruptionOfPages("reload", () => [page.contents]);
  page.url += "on";
  assert.equal(isUnchanged?.(), true);
  page.navigate();
  assert.equal(isUnchanged?.(), false);
});

test("identical concurrent requests share one dialog, and only the first proceeds", async (t) => {
  const asked = answerMessageBoxes(t, () => CONFIRM);
  const { contents } = new TestPage(t).joinMeeting();
  const ask = (action: "reload" | "close-tab") => confirmWorkspaceDocumentDisruption(action, contents);
  // The second reload shares the first one's dialog but gets false, so one answer does not start
  // the action twice. The close is a different action with its own dialog, which makes two.
  assert.deepEqual(await Promise.all([ask("reload"), ask("reload"), ask("close-tab")]), [true, false, true]);
  assert.equal(asked.length, 2);
  assert.equal(await ask("reload"), true);
});

test("returns false if the dialog fails, the app is shutting down or the page is destroyed", async (t) => {
  t.after(() => releaseTerminalAction("relaunch"));
  const page = new TestPage(t).joinMeeting();
  const ask = () => confirmWorkspaceDocumentDisruption("close-tab", page.contents);
  answerMessageBoxes(t, () => Promise.reject(new Error("No display")));
  assert.equal(await ask(), false);

  // The shutdown begins while the dialog is open, so even CONFIRM gives false. The second call
  // returns false without a dialog, which leaves the count at 1.
  const asked = answerMessageBoxes(t, () => (claimTerminalAction("relaunch") ? CONFIRM : CANCEL));
  assert.deepEqual([await ask(), await ask(), asked.length], [false, false, 1]);
  // Released so that the next refusal can come only from the destroyed page.
  releaseTerminalAction("relaunch");
  page.destroy();
  assert.deepEqual([await ask(), asked.length], [false, 1]);
});
