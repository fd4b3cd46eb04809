/*
 * Sends navigations through the guards on a fake page and compares what came of them as short
 * strings. `setUp` takes the installer as a parameter, so the same harness serves the full guard,
 * the pre-ready guard and the in-page watcher. `navigate` starts without a remembered click, fires
 * one navigation, and joins "loads", "sign-in" and the recorded routes. An empty string means that
 * the navigation was refused and nothing was opened.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import { tryNavigation, watchRoutes } from "../../testing/testOpeners.ts";
import {
  answerMessageBoxes,
  CANCEL,
  CONFIRM,
  HERE,
  loadTabs,
  TestPage,
  THERE,
} from "../../testing/testPages.ts";
import {
  forgetAllWorkspaceUserGestures,
  markWorkspaceUserGesture,
} from "../../workspaceContents/userGestures.ts";
import { setActiveKey } from "../../workspaceContents/workspaceContents.ts";
import {
  installPreReadyNavigationGuard,
  installWorkspaceNavigationGuard,
  watchInPageNavigation,
} from "./navigationGuard.ts";

const OUTSIDE = "https://elsewhere.example/";
const MAIL = "mailto:a@elsewhere.example";
const FILE = `${HERE}api/v1/file/report.pdf?file_hash=1`;

function setUp(t: TestContext, install = installWorkspaceNavigationGuard) {
  loadTabs();
  const { rootWindow, createDownloader, takeRoutes } = watchRoutes(t);
  const page = Object.assign(new TestPage(t).show(), createDownloader("page"));
  const signIns: string[] = [];
  // Treats one path of HERE as a sign-in page and records requests for the view, so these tests
  // need no login state.
  const loginFallback = {
    isTrustedDesktopLoginNavigation: (url: string) => url.startsWith(`${HERE}login`),
    markWorkspaceLoggedOut() {},
    showDesktopLoginForWorkspace: () => void signIns.push("sign-in"),
  };
  install(page.contents, { rootWindow, serverId: HERE, serverUrl: HERE, loginFallback });

  /** Resolves to everything that came of the navigation. */
  async function navigate(url: string, { isClicked = false } = {}): Promise<string> {
    // An allowed navigation leaves its click unused, and that click would otherwise count for the
    // next one.
    forgetAllWorkspaceUserGestures();
    if (isClicked) markWorkspaceUserGesture(page.contents);
    const loads = tryNavigation(page, url) ? ["loads"] : [];
    // `splice(0)` also empties the list, so a result holds nothing from an earlier navigation.
    return [...loads, ...signIns.splice(0), ...(await takeRoutes())].join();
  }
  return { page, signIns, navigate };
}

test("decides by the target, the click and whether the page is shown", async (t) => {
  const { page, navigate } = setUp(t);
  // Cancelling keeps an outside link without a click from opening, so its result is empty although
  // the user was asked.
  const asked = answerMessageBoxes(t, () => CANCEL);
  for (const [url, clicked, scripted, hidden] of [
    [`${HERE}notes`, "loads", "loads", "loads"],
    [`${HERE}login`, "sign-in", "sign-in", "sign-in"],
    [FILE, `page downloads ${FILE}`, "", ""],
    [`${THERE}notes`, `tab ${THERE}notes`, `tab ${THERE}notes`, ""],
    [OUTSIDE, `OS ${OUTSIDE}`, "", ""],
    [MAIL, `OS ${MAIL}`, "", ""],
    [`blob:${HERE}1`, "", "", ""],
    ["data:text/html,hello", "", "", ""],
    ["file:///etc/passwd", "", "", ""],
  ] as const) {
    page.show();
    const outcomes = [await navigate(url, { isClicked: true }), await navigate(url)];
    // From here the page is no longer the active one, which gives the third result of each row.
    setActiveKey(null);
    assert.deepEqual([...outcomes, await navigate(url)], [clicked, scripted, hidden], url);
  }
  // Nine targets with three navigations each lead to one question: for the outside page, without a
  // click, while the page is shown.
  assert.deepEqual(
    asked.map(({ message }) => message),
    ["Open elsewhere.example in your browser?"],
  );
});

test("'Open in Browser' opens nothing once the user or the page has moved on", async (t) => {
  const { page, navigate } = setUp(t);
  for (const [name, intervene, expected] of [
    ["nothing", () => {}, `OS ${OUTSIDE}`],
    ["a new document", () => page.navigate(), ""],
    ["a hidden window", () => forgetAllWorkspaceUserGestures(), ""],
    ["another tab", () => setActiveKey(null), ""],
  ] as const) {
    // Intervenes while the question is open, and then confirms. The case that hides the page comes
    // last, because nothing shows it again.
    answerMessageBoxes(t, () => intervene() ?? CONFIRM);
    assert.equal(await navigate(OUTSIDE), expected, name);
  }
});

test("asks about one outside navigation of a page at a time, and after a Cancel only once the user has clicked", async (t) => {
  const { page, navigate } = setUp(t);
  // Left pending, so that the second navigation arrives while the first question is still open.
  const answer = Promise.withResolvers<number>();
  const asked = answerMessageBoxes(t, () => answer.promise);
  for (const path of ["first", "second"]) await navigate(OUTSIDE + path);
  assert.equal(asked.length, 1);
  answer.resolve(CANCEL);
  await settle();
  // A new document alone does not lift the effect of the Cancel.
  page.navigate();
  await navigate(`${OUTSIDE}third`);
  assert.equal(asked.length, 1);
  // `navigate` forgets this click before it fires, so the fourth navigation itself counts as
  // unclicked. It is asked about, and not opened directly, because the click has merely ended the
  // silence after the Cancel.
  markWorkspaceUserGesture(page.contents);
  await navigate(`${OUTSIDE}fourth`);
  assert.equal(asked.length, 2);
});

test("notices an in-page move to the sign-in page, once per path", (t) => {
  const { page, signIns } = setUp(t, watchInPageNavigation);
  // The counts add up over the rows. The subframe row changes nothing, a new query keeps the path,
  // and the move to "notes" makes the next "login" a new path.
  for (const [path, isMainFrame, count] of [
    ["login", false, 0],
    ["login", true, 1],
    ["login?step=2", true, 1],
    ["notes", true, 1],
    ["login", true, 2],
  ] as const) {
    page.emit("did-navigate-in-page", {}, HERE + path, isMainFrame);
    assert.equal(signIns.length, count, path);
  }
});

test("leaves a tab alone that was opened or reloaded on a sign-in page", (t) => {
  const url = `${HERE}login?token=1`;
  const { page, signIns } = setUp(t, (page, context) => {
    installPreReadyNavigationGuard(page, context);
    watchInPageNavigation(page, context);
    Object.assign(page.mainFrame, { url });
    page.emit("did-navigate", {}, url);
    page.emit("did-navigate-in-page", {}, `${HERE}login`, true);
    page.emit("dom-ready");
    installWorkspaceNavigationGuard(page, context);
  });
  // The path was recorded when the document loaded, so dropping the token and adding a hash is no
  // move.
  page.emit("did-navigate-in-page", {}, `${HERE}login#done`, true);
  // A reload records the path again and does not ask for the sign-in view.
  page.emit("did-navigate", {}, url);
  assert.deepEqual(signIns, []);
});

test("before the first document is ready, allows only the own workspace and opens nothing", async (t) => {
  const { page, navigate } = setUp(t, installPreReadyNavigationGuard);
  for (const [url, expected] of [
    [`${HERE}notes`, "loads"],
    [`${HERE}login`, "sign-in"],
    [THERE, ""],
    [OUTSIDE, ""],
  ] as const) {
    // Clicked each time, to show that before 'dom-ready' even a click opens nothing elsewhere.
    assert.equal(await navigate(url, { isClicked: true }), expected, url);
  }
  page.emit("dom-ready");
  // The pre-ready guard has to remove both listeners, or it would go on refusing what the full
  // guard allows or routes.
  assert.equal(page.listenerCount("will-navigate") + page.listenerCount("will-redirect"), 0);
});
