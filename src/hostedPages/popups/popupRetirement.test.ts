/*
 * Runs the begin and complete steps of popup retirement against a fake page and a store that holds
 * a single workspace. The tests cover which windows of the snapshot get closed, what ends a lease,
 * and which pages may have one. Each expectation depends on what happens between the two calls.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { WORKSPACE_SERVERS } from "../../../service/workspaces.ts";
import { PRODUCTION_ROOT, REGIONAL_AUTHORITY } from "../../palvixProtocol/serviceHostNames.shared.ts";
import { getServerId } from "../../servers/serverIdentity.shared.ts";
import { SERVERS_LOADED } from "../../store/actions.shared.ts";
import { getState, internalDispatch } from "../../store/store.shared.ts";
import { createOpener } from "../../testing/testOpeners.ts";
import { loadTabs } from "../../testing/testPages.ts";
import { beginWorkspacePopupRetirement, completeWorkspacePopupRetirement } from "./popupRetirement.ts";

const SERVER = WORKSPACE_SERVERS[0]!;

/**
 * Replaces the whole server list, so a test can change the account or the URL under a running
 * page.
 */
function loadServer(changes = {}): void {
  internalDispatch({ type: SERVERS_LOADED, payload: { servers: [{ ...SERVER, ...changes }] } });
}

function setUp(t: TestContext) {
  loadServer();
  const { page, clickAndOpen } = createOpener(t, getServerId(getState().servers[0]!), SERVER.url);
  // The owner check reads the main frame's URL as well as the page's, so both must lie on the
  // workspace.
  Object.assign(page.mainFrame, { url: page.url });
  return {
    page,
    clickAndOpen,
    begin: () => beginWorkspacePopupRetirement(page.contents) as string,
    complete: (nonce: string) => completeWorkspacePopupRetirement(page.contents, nonce),
  };
}

test("closes only the blank windows and the sign-in popup that were untouched since the snapshot", (t) => {
  const { clickAndOpen, begin, complete } = setUp(t);
  // The last popup was opened by name and is no sign-in, so the snapshot leaves it out even though
  // nothing touches it.
  for (const [path, frameName, event, isClosed] of [
    ["oauth/a", "", "nothing", true],
    ["oauth/b", "", "did-navigate", false],
    ["oauth/c", "", "did-navigate-in-page", false],
    ["notes", "notes", "nothing", false],
  ] as const) {
    const [blank, popup] = [clickAndOpen("about:blank")!, clickAndOpen(SERVER.url + path, { frameName })!];
    const nonce = begin();
    // The trailing `true` marks an in-page navigation as one of the main frame; those of subframes
    // do not count.
    popup.webContents.emit(event, {}, SERVER.url, true);
    const later = clickAndOpen("about:blank")!;
    assert.equal(complete(nonce), true);
    const closed = [blank, popup, later].map((window) => window.isDestroyed());
    assert.deepEqual(closed, [true, isClosed, false], path);
  }
});

test("a nonce serves once, and only for the same document of the same account", (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { page, begin, complete } = setUp(t);
  // The wrong nonce has the 43 characters that 32 random bytes take in base64url, and it leaves
  // the lease usable. The lease ends at 2 × 60,000 ms, so 119,999 ms is still in time. Each round
  // begins anew, which also discards what the round before left.
  for (const [name, intervene, isValid] of [
    ["an in-page navigation", () => page.emit("did-navigate-in-page"), true],
    ["a wrong nonce", () => complete("A".repeat(43)), true],
    ["almost two minutes", () => t.mock.timers.tick(119_999), true],
    ["two minutes", () => t.mock.timers.tick(120_000), false],
    ["a first use", complete, false],
    ["a new lease", begin, false],
    ["a new document", () => page.navigate(), false],
    ["a crash", () => page.emit("render-process-gone", {}, { reason: "crashed" }), false],
    ["another account", () => loadServer({ accountUserHash: "someone-else" }), false],
  ] as const) {
    const nonce = begin();
    intervene(nonce);
    assert.equal(complete(nonce), isValid, name);
  }
});

test("gives no lease to a page that has left its workspace or has no account", (t) => {
  const { page, begin, complete } = setUp(t);
  const nonce = begin();
  page.url = "https://elsewhere.example/";
  // A refused begin still ends the earlier lease, which is why the old nonce fails below although
  // the page is back on its workspace.
  assert.equal(begin(), false);
  page.url = SERVER.url;
  assert.equal(complete(nonce), false);
  loadTabs();
  assert.equal(beginWorkspacePopupRetirement(createOpener(t).page.contents), false);
});

test("gives a lease to a page on its workspace's regional host", (t) => {
  const url = `https://larkspur.${PRODUCTION_ROOT}/`;
  loadServer({ url });
  const { page } = createOpener(t, getServerId(getState().servers[0]!), url);
  page.url = `https://larkspur.${REGIONAL_AUTHORITY}/settings`;
  // The nonce is random, so the test can only check that there is one.
  assert.ok(beginWorkspacePopupRetirement(page.contents));
});
