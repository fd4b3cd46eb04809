/*
 * Exercises the discard of a hidden page from request to close. The `discard` helper starts an
 * attempt and moves the test clock past its delay and its waits, while the tables supply reasons
 * to keep the page, applied at different moments. A kept page must be the same object and emit no
 * events. The later tests cover the home page policy, the URL that is handed on, and closes that
 * fail or are overtaken by an activation.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { HOME_TAB_ID } from "../../servers/server.shared.ts";
import {
  advanceTime,
  mount,
  mountLoaded,
  pageOf,
  SERVER_URL,
  settle,
  type TestViewPage,
  tab,
  takeEventNames,
  takeEvents,
  viewOf,
} from "../../testing/testViews.ts";
import { invalidateWorkspaceDocumentPermissions } from "../../workspaceContents/documentLifetimes.ts";
import { keepPage } from "../../workspaceContents/keptPages.ts";
import { markServerWebContentsUserMediaGrant } from "../../workspaceContents/mediaOwnership.ts";
import { hideAllServerWebContentsViews, setActiveServerWebContentsView } from "./activation.ts";
import { discardServerWebContentsViewIfSafe, setHomeDiscardPolicy } from "./safeDiscard.ts";
import { unmountServerWebContentsView } from "./unmount.ts";

/**
 * `meanwhile` runs after the attempt has started but before the clock moves, so it falls within
 * the delay. The answer is awaited last because the attempt can't finish while the clock stands
 * still.
 */
async function discard(identity = tab(), meanwhile = () => {}): Promise<boolean> {
  const answer = discardServerWebContentsViewIfSafe(identity);
  meanwhile();
  await advanceTime(250);
  await advanceTime(5000);
  return answer;
}

const OBJECTIONS: Record<string, (page: TestViewPage) => void> = {
  "is active": () => setActiveServerWebContentsView(tab()),
  "is audible": ({ contents }) => Object.assign(contents, { isCurrentlyAudible: () => true }),
  "plays media": (page) => page.emit("media-started-playing"),
  "is kept": ({ contents }) => keepPage(contents),
  "was granted the microphone": ({ contents }) => markServerWebContentsUserMediaGrant(contents, ["audio"]),
};

/**
 * These matter only if they happen during an attempt. After the brief activation the page is
 * hidden again, so its state at the end looks as idle as at the start.
 */
const CHANGES: typeof OBJECTIONS = {
  ...OBJECTIONS,
  "was briefly active": () => {
    setActiveServerWebContentsView(tab());
    hideAllServerWebContentsViews();
  },
  "has a new document": ({ contents }) => invalidateWorkspaceDocumentPermissions(contents),
};

/**
 * The script's result is the page's consent: false and null both keep the page, and so does a
 * promise that never settles, once the wait has run out.
 */
const REFUSALS: typeof OBJECTIONS = {
  ...OBJECTIONS,
  refuses: (page) => Object.assign(page, { runScript: () => false }),
  "doesn't acknowledge the event": (page) => Object.assign(page, { runScript: () => null }),
  "doesn't respond": (page) => Object.assign(page, { runScript: () => new Promise(() => {}) }),
};

test("keeps a page that is in use at the start, during the delay or during the consent check", async () => {
  const expectRefusal = async (reason: string, attempt: (page: TestViewPage) => Promise<boolean>) => {
    const page = await mountLoaded();
    assert.deepEqual([await attempt(page), pageOf() === page, takeEventNames()], [false, true, []], reason);
    // Unmounting gives the next case a fresh page, without the objection set on this one.
    unmountServerWebContentsView(tab());
  };
  for (const [reason, object] of Object.entries(REFUSALS)) {
    await expectRefusal(reason, (page) => {
      object(page);
      return discard();
    });
  }
  for (const [reason, change] of Object.entries(CHANGES)) {
    await expectRefusal(`${reason} during the delay`, (page) => discard(tab(), () => change(page)));
    await expectRefusal(`${reason} during the consent check`, (page) => {
      // The change happens while the page is being asked. The script still consents, so the
      // refusal can only come from the change.
      page.runScript = () => {
        change(page);
        return true;
      };
      return discard();
    });
  }
});

test("discards an idle page without recovering it, and a home page only if the policy allows", async (t) => {
  const home = tab(HOME_TAB_ID);
  await mountLoaded(home);
  t.after(() => setHomeDiscardPolicy(null));
  assert.equal(await discard(home), false);
  setHomeDiscardPolicy(() => true);
  // The policy allows the discard at the start and forbids it during the delay, so a single check
  // at the start would not be enough.
  assert.equal(await discard(home, () => setHomeDiscardPolicy(() => false)), false);
  setHomeDiscardPolicy(() => true);
  assert.deepEqual([await discard(home), pageOf(home), takeEventNames()], [true, undefined, ["discarded"]]);
});

test("a tab whose user has left its meeting does not join it again after a discard", async () => {
  const live = `${SERVER_URL}meetings/7/live`;
  await mountLoaded({ url: `${live}?autojoin=true&call=video&prejoin=skip` });
  assert.equal(await discard(), true);
  // `autojoin` and `prejoin` are dropped from the query, while `call=video` stays.
  const url = `${live}?call=video`;
  const [navigation] = takeEvents();
  assert.deepEqual(navigation?.data, { url, isMainFrame: true });
  assert.deepEqual(mount({ url }).calls, [`load ${url}`]);
});

test("keeps a page that blocks or times out the close, and recovers it if destroyed later", async () => {
  for (const refusal of ["will-prevent-unload", "nothing"]) {
    const page = await mountLoaded({ tabId: refusal });
    // Emitting "nothing" leaves the close unanswered, so that the attempt ends by running out of
    // time.
    page.onClose = () => page.emit(refusal);
    assert.equal(await discard(tab(refusal)), false);
    // The failed attempt must not leave the page marked as closing, or this destruction would pass
    // for a discard and the view would not be loaded again.
    page.destroy();
    await settle();
    assert.deepEqual(
      [takeEventNames(), pageOf(tab(refusal))?.calls],
      [["did-start-navigation"], [`load ${SERVER_URL}`]],
    );
  }
});

test("recreates the view of a tab that is activated while its page is closing", async () => {
  const page = await mountLoaded();
  page.onClose = () => {
    // The activation has to come before the destruction: it cancels the attempt, so the loss of
    // the page leads to a new, visible view instead of a "discarded" event.
    setActiveServerWebContentsView(tab());
    page.destroy();
  };
  assert.equal(await discard(), false);
  assert.deepEqual([takeEventNames(), viewOf().getVisible()], [["did-start-navigation"], true]);
});
