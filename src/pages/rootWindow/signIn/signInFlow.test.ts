/*
 * Runs `SignInFlow` against a fake main process, with the browser's answer held back until a test
 * supplies it. `setUp` shows the screen, records the pause requests and replaces the commit step
 * with a mock. A test then starts an attempt, settles it or interrupts it, and compares the screen
 * state, the store and the requests that were sent.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { currentServerAtom, selectLastServer } from "../../../state/settings/currentView.shared.ts";
import { PALVIX_LOGIN_RESUME_FAILED } from "../../../store/actions.shared.ts";
import { desktopStore, dispatch, getState } from "../../../store/store.shared.ts";
import { fakeMainProcess } from "../../../testing/fakeMainProcess.ts";
import { loginFlowActiveAtom } from "./loginCompletion.ts";
import { SignInFlow } from "./signInFlow.ts";

const AUTH = "palvix/oauth-auth";
const CANCEL = "palvix/oauth-auth-cancel";
const PAUSE = "palvix/set-workspace-auth-network-suspended";
const SESSION = { accessToken: "token", userHash: "jonah", email: null };

/**
 * Wraps the text as Electron does for a rejected `invoke`, so the tests also cover the removal of
 * that prefix: only "Refused." is left of a wrapped "OAuthError: Refused.".
 */
const remoteError = (text: string) => new Error(`Error invoking remote method '${AUTH}': ${text}`);

function setUp(t: TestContext) {
  // Replaced on each sign-in request, so that settling one attempt cannot decide the next.
  let browser = Promise.withResolvers();
  const main = fakeMainProcess(t, {
    [AUTH]() {
      browser = Promise.withResolvers();
      return browser.promise;
    },
    // Rejects the waiting request, as a cancelled sign-in would, so that the abandoned attempt
    // runs on to release its pause.
    [CANCEL]: () => browser.reject(remoteError("AbortError: Zorbel sign-in was cancelled.")),
  });
  // A cancel that comes before any sign-in request rejects this first promise, which nobody else
  // awaits. Without the handler that would be an unhandled rejection.
  browser.promise.catch(() => {});
  const completeLogin = t.mock.fn(async (_login: object, _options: object) => true);
  const flow = new SignInFlow(completeLogin);
  const leave = flow.show();
  t.after(leave);
  // The promise of `flow.start` is not awaited, because it stays pending until the browser has
  // answered.
  const start = () => {
    void flow.start("google");
    return main.wait();
  };
  const finishInBrowser = (outcome: object) => {
    (outcome instanceof Error ? browser.reject : browser.resolve)(outcome);
    return main.wait();
  };
  // In order of sending, true stands for a pause and false for its release.
  const listPauses = () => main.listRequests(PAUSE).map(({ suspended }) => suspended);
  return { main, flow, completeLogin, leave, start, finishInBrowser, listPauses };
}

// The rows probe the edges of the text rules. "3 < 5" is not markup because no letter follows the
// bracket, 241 characters are one over the limit, and "user cancelled the subscription" is an
// ordinary error because the cancellation pattern must match the whole text.
test("a failure is put in plain words, a cancellation is silent, and both end the attempt", async (t) => {
  const { flow, start, finishInBrowser, listPauses } = setUp(t);
  const general = "Zorbel couldn’t sign you in. Try again.";
  const network = "Zorbel couldn’t reach the sign-in server. Check your connection and try again.";
  for (const [message, shown] of [
    ["TimeoutError: Google sign-in timed out. Try again.", "Google sign-in timed out. Try again."],
    ["OAuthError: 3 < 5 and 5 > 3", "3 < 5 and 5 > 3"],
    ["Error: net::ERR_NAME_NOT_RESOLVED", network],
    ["TypeError: fetch failed", network],
    ["Error: <html>Bad gateway</html>", general],
    ["Error: first line\nsecond line", general],
    [`Error: ${"x".repeat(241)}`, general],
    ["Error: ", general],
    ["AbortError: A newer sign-in attempt has replaced the previous one.", undefined],
    ["Error: The user canceled.", undefined],
    ["Error: user cancelled the subscription", "user cancelled the subscription"],
  ] as const) {
    // All rows share one flow. `start` returns early while an attempt or the store's loading state
    // remains, so each row also depends on the previous one having ended properly.
    await start();
    await finishInBrowser(remoteError(message));
    assert.deepEqual(
      [flow.state.get().shownError, flow.isPending, getState().palvix.isLoading],
      [shown, false, false],
    );
    // Requests pile up over the rows, so only the last pair belongs to this one.
    assert.deepEqual(listPauses().slice(-2), [true, false]);
  }
});

// No attempt runs here. The error reaches the screen only through the watcher on the store that
// `show` sets up.
test("the failure of a sign-in that the main process resumed is shown too", (t) => {
  const { flow } = setUp(t);
  dispatch({ type: PALVIX_LOGIN_RESUME_FAILED, payload: { error: "OAuthError: Sign in again." } });
  assert.equal(flow.state.get().shownError, "Sign in again.");
});

test("leaving the screen clears the error, so that the next one does not show it again", async (t) => {
  const { leave, start, finishInBrowser } = setUp(t);
  await start();
  await finishInBrowser(remoteError("OAuthError: Refused."));
  // The store receives the text as shown, without its prefixes.
  assert.equal(getState().palvix.error, "Refused.");
  leave();
  assert.equal(getState().palvix.error, "");
});

// The offline start returns before it asks for a pause, and the second "apple" start finds the
// first one pending. The cancel arrives while the pause is being requested, so that attempt skips
// the browser but still releases what it took: one pair in total.
test("no browser opens offline, during another attempt, or after an early cancel", async (t) => {
  const { main, flow, start, listPauses } = setUp(t);
  main.setOnline(false);
  await start();
  main.setOnline(true);
  void flow.start("apple");
  void flow.start("apple");
  await flow.cancel();
  await main.wait();
  assert.deepEqual([main.listRequests(AUTH), listPauses()], [[], [true, false]]);
});

test("a restart repeats the stalled attempt, unless the user cancels in between", async (t) => {
  const { main, flow, start, listPauses } = setUp(t);
  await start();
  await main.wait(45_000);
  assert.equal(flow.state.get().isStalled, true);
  void flow.restart();
  // Long enough for the zero-length sleep in `restart` to end.
  await main.wait(1);
  assert.partialDeepStrictEqual(flow.state.get(), { pendingProvider: "google", isStalled: false });
  // The old pause is released before the new one is taken.
  assert.deepEqual(listPauses(), [true, false, true]);

  // `restart` has already dropped its attempt and is only waiting to repeat it. The cancel clears
  // the retry marker, so no third browser request follows the two already sent.
  void flow.restart();
  void flow.cancel();
  await main.wait(1);
  assert.deepEqual([flow.isPending, main.listRequests(AUTH).length], [false, 2]);
});

for (const hasTokens of [false, true]) {
  test(`leaving ${hasTokens ? "after the browser answered spares" : "cancels"} the attempt`, async (t) => {
    const { main, completeLogin, leave, start, finishInBrowser } = setUp(t);
    // The commit never finishes, which keeps the attempt pending after its tokens have arrived.
    completeLogin.mock.mockImplementation(() => new Promise(() => {}));
    await start();
    assert.equal(desktopStore.get(loginFlowActiveAtom), true);
    if (hasTokens) await finishInBrowser(SESSION);
    leave();
    assert.deepEqual(
      [main.listChannels().includes(CANCEL), desktopStore.get(loginFlowActiveAtom)],
      [!hasTokens, false],
    );
  });
}

test("reconnecting pauses only the signed-out workspace, and warns about another account unless it is linked", async (t) => {
  const { main, flow, completeLogin, start, finishInBrowser } = setUp(t);
  const server = (label: string, userLoggedIn: boolean) => ({
    url: `https://${label}.example/`,
    partition: `persist:${label}`,
    accountUserHash: "mara",
    userLoggedIn,
  });
  const setTidewaterSignedIn = (isSignedIn: boolean) =>
    main.setState({}, [server("larkspur", true), server("tidewater", isSignedIn)]);
  setTidewaterSignedIn(false);
  selectLastServer("https://tidewater.example/");
  await start();
  await finishInBrowser(SESSION);
  // Larkspur belongs to the same account but still has its session, so it stays in use.
  assert.deepEqual(main.listRequests(PAUSE)[0].partitions, ["persist:tidewater"]);
  assert.partialDeepStrictEqual(completeLogin.mock.calls[0].arguments[1], { selectWorkspace: false });
  assert.match(flow.state.get().mismatchText, /different account, so tidewater.example is still signed out/);

  // Mara's account is linked to Jonah's.
  setTidewaterSignedIn(false);
  // Stands for a commit that also signs the linked workspace in. The flow then finds its target
  // signed in again and selects it instead of warning.
  completeLogin.mock.mockImplementationOnce(async () => {
    setTidewaterSignedIn(true);
    return true;
  });
  await start();
  await finishInBrowser(SESSION);
  assert.equal(flow.state.get().mismatchText, undefined);
  assert.equal(desktopStore.get(currentServerAtom)?.url, "https://tidewater.example/");
});
