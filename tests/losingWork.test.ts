/*
 * Puts something at risk in a tab, such as a meeting, a recording, an unsaved clip or an edited
 * field, then tries to close, reload, leave or discard the page and checks which question appears
 * and what the answer does. Work is created inside the page itself, while commands to the main
 * process go through `invoke`, which runs in the root window. The outcome shows in the tab list,
 * where `*` marks the active tab, or in whether a new document has loaded. A message box left
 * unanswered by one test would disturb the next.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { WORKSPACE_SERVERS, WORKSPACES } from "../service/workspaces.ts";
import { HOME_TAB_ID, type Server } from "../src/servers/server.shared.ts";
import { getServerId } from "../src/servers/serverIdentity.shared.ts";
import type { Page } from "./support/page.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

const [LARKSPUR, TIDEWATER] = WORKSPACES.map(({ name }) => name) as [string, string];
const [server] = WORKSPACE_SERVERS as [Server];
const serverId = getServerId(server);

/** Reports get no reply. Awaiting this later IPC call ensures that the main process has received them. */
const FLUSH_REPORTS = "Zorbel.setClipUnsavedState(false)";

// The tests share one application and run in order. Each expects to start with no tab open.
const application = await startSignedIn();
const { rootPage, shownPage, openTab, waitForTabs, waitForMessageBox, answer, pickFromMenuOf } =
  createUser(application);
const window = await rootPage();
const home = await shownPage(LARKSPUR);

/**
 * Embeds the request, with `serverId` added, as a JSON literal. The reply may come only after a
 * message box has been answered, so several callers keep the promise, answer first and await it
 * afterwards.
 */
const invoke = (channel: string, request: object) =>
  window.evaluate(`desktopIpc.invoke("${channel}", ${JSON.stringify({ serverId, ...request })})`);

const readTabIds = () =>
  window.evaluate<string[]>(
    `desktopIpc.invoke("action-bus/get-initial-state").then(({ servers }) => servers[0].tabs.map(({ id }) => id))`,
  );

async function joinMeeting(page: Page): Promise<void> {
  await page.click("button", { text: "Join meeting" });
  await page.evaluate(FLUSH_REPORTS);
}

/**
 * Performs `act` and waits for a different, fully loaded document. `timeOrigin` is read beforehand
 * because it tells two loads of the same URL apart, and `.side` keeps a blank page from counting.
 * A question left unanswered would block the load and make the wait fail.
 */
async function expectNewDocument(page: Page, act: () => Promise<unknown>): Promise<void> {
  const loadedAt = await page.evaluate("performance.timeOrigin");
  await act();
  const isLoaded = `document.readyState === "complete" && document.querySelector(".side")`;
  await page.waitFor(`performance.timeOrigin !== ${loadedAt} && ${isLoaded}`);
}

test("asks before closing, navigating or reloading a tab in a meeting; a reload ends it", async () => {
  const page = await openTab("Meetings");
  await joinMeeting(page);

  await window.click(".tab-close");
  assert.equal(await answer(), "Close this tab and leave the meeting?");
  const [tabId] = await readTabIds();
  const navigation = invoke("wcv/navigate", { tabId, url: `${server.url}documents` });
  assert.equal(await answer("Stay in the meeting"), "Leave this page and the meeting?");
  await navigation;
  // Chromium would go back by itself when the button is released.
  await page.evaluate(`history.pushState(null, "", "#notes")`);
  await page.click("h1, h2", { button: "back" });
  assert.equal(await answer("Stay in the meeting"), "Leave this page and the meeting?");
  // Going back would remove `#notes`, so the hash shows that neither the application nor Chromium
  // acted on the button.
  assert.equal(await page.evaluate("location.hash"), "#notes");
  await pickFromMenuOf(".workspace-button", "Reload");
  assert.equal(await answer("Stay in the meeting"), "Reload this tab and rejoin the meeting?");
  assert.match(await page.text(), /You are in this meeting/);

  await expectNewDocument(page, async () => {
    await pickFromMenuOf(".tab", "Reload");
    await answer("Reload");
  });
  // No answer is needed here: the reload has ended the meeting, so the tab closes at once.
  await pickFromMenuOf(".tab", "Close Tab");
  await waitForTabs("");
});

test("asks before closing a tab only while its microphone is active", async () => {
  const page = await openTab("Meetings");
  await page.evaluate(`navigator.mediaDevices.getUserMedia({ audio: true })
    .then((stream) => { [window.microphone] = stream.getTracks(); return ${FLUSH_REPORTS}; })`);
  await window.click(".tab-close");
  assert.equal(await answer("Keep recording"), "Stop recording and leave?");
  // One turn of the event loop passes between `stop()` and the flush, so a report sent in a later
  // task still arrives ahead of it.
  await page.evaluate(
    `microphone.stop(), new Promise((resolve) => setTimeout(resolve)).then(() => ${FLUSH_REPORTS})`,
  );
  await window.click(".tab-close");
  await waitForTabs("");
});

test("asks before closing a tab until its clip is saved", async () => {
  const page = await openTab("Meetings");
  const mend = application.service.injectFault({ path: "/api/v1/web/clips/" }, { kind: "reset" });
  await page.click("button", { text: "Record a clip" });
  await page.click("button", { text: "Camera only" });
  await page.click("button", { text: "Stop and save" });
  await page.waitFor(`document.body.innerText.includes("Your clip could not be saved")`);
  await application.press("Control+w");
  assert.equal(await answer("Keep the clip"), "Leave and lose the unsaved clip?");
  mend();
  await page.click("button", { text: "Try again" });
  await page.waitFor(`document.body.innerText.includes("Clip of")`);
  await application.press("Control+w");
  await waitForTabs("");
});

test("asks only once about unsaved work despite beforeunload, and never discards that tab", async () => {
  const page = await openTab("Your profile");
  const [tabId] = await readTabIds();
  // Each new document starts without the edit, so the field is changed again before the next
  // attempt.
  const write = async () => {
    await page.click("input[name=role]");
    await page.type("!");
  };
  await write();
  // A second question from `beforeunload` would stay unanswered and hold up the load, so the new
  // document also proves that there was only one.
  await expectNewDocument(page, async () => {
    await window.click('button[aria-label="Reload"]');
    assert.equal(await answer("Reload and discard"), "Leave and lose unsaved work?");
  });
  await write();
  await expectNewDocument(page, async () => {
    await page.evaluate(`history.replaceState(null, "", "#role"), void setTimeout(() => location.reload())`);
    await answer("Reload and discard");
  });
  await write();
  // Leads out of the workspace, so the URL goes to the browser and the page stays. The edit
  // survives and is what the navigation below asks about.
  await page.evaluate(`void setTimeout(() => location.assign("https://www.example.org/"))`);
  await application.waitFor(
    "the link to open in the browser",
    async () => (await application.automation.systemShell.readOpenedUrls())[0],
  );
  await expectNewDocument(page, () =>
    Promise.all([
      invoke("wcv/navigate", { tabId, url: `${server.url}chats/studio` }),
      answer("Leave page and discard"),
    ]),
  );

  // Switching chat rooms needs no load. The permission to unload that it was given must not carry over.
  await page.click("input[name=message]");
  await page.evaluate(`addEventListener("beforeunload", (event) => event.preventDefault())`);
  await invoke("wcv/navigate", { tabId, url: `${server.url}chats/type-club` });
  await waitForTabs("Type club *");
  // Puts the tab in the background, where discarding it would come into question. The false reply
  // and the empty list of message boxes show a silent refusal.
  await window.click('button[aria-label="Home"]');
  await application.shownPage({ id: home.id });
  assert.equal(await invoke("wcv/discard-if-safe", { tabId }), false);
  assert.deepEqual(await application.automation.messageBoxes.list(), []);
  await window.click(".tab", { button: "middle" });
  await waitForTabs("");
});

test("asks before losing a draft that only the page's beforeunload handler protects", async () => {
  const page = await openTab("Documents");
  const [tabId] = await readTabIds();
  const windowId = (await application.automation.windows.list())[0]!.id;
  // Each entry pairs the button that confirms a way of leaving with the action itself. The
  // navigation to the inbox comes before `browser-backward` and provides the history entry to go
  // back to.
  const ways: [string, () => Promise<unknown>][] = [
    ["Reload and discard", () => application.press("F5")],
    ["Reload and discard", () => pickFromMenuOf(".tab", "Reload")],
    ["Leave page and discard", () => invoke("wcv/navigate", { tabId, url: `${server.url}inbox` })],
    [
      "Leave page and discard",
      () => application.automation.windows.sendAppCommand(windowId, "browser-backward"),
    ],
  ];
  for (const [button, leave] of ways) {
    // Chromium honours `beforeunload` only after a user gesture.
    await page.click("h1, h2");
    // The trailing `0` becomes the result; otherwise it would be the handler function, which
    // cannot be passed back as plain data.
    await page.evaluate(`window.draft = "typed", onbeforeunload = (event) => event.preventDefault(), 0`);
    await leave();
    assert.equal(await answer("Cancel"), "Leave and lose unsaved work?");
    assert.equal(await page.evaluate("window.draft"), "typed");
    await expectNewDocument(page, async () => {
      await leave();
      await answer(button);
    });
  }
  await window.click(".tab-close");
  await waitForTabs("");
});

test("asks again if the page reloads during the dialog, and keeps the tab after three tries", async () => {
  const page = await openTab("Meetings");
  const [tabId] = await readTabIds();
  // A reload ends the meeting, so the state is reported again; without that, the next round would
  // have nothing to ask about.
  const rejoin = async () => {
    await expectNewDocument(page, () => page.evaluate("location.reload()"));
    await page.evaluate(`Zorbel.setMeetingActive(true), ${FLUSH_REPORTS}`);
  };
  await joinMeeting(page);
  for (const [changes, tabs] of [
    [3, "Meetings *"],
    [1, ""],
  ] as const) {
    const closing = invoke("wcv/close-tab", { tabId });
    // With 3 changes, min(4, 3) gives three rounds, each with a reload, and the tab stays. With 1
    // change, min(2, 3) gives two: the reload outdates the first answer, while the second holds
    // and closes the tab.
    for (let round = 1; round <= Math.min(changes + 1, 3); round += 1) {
      await waitForMessageBox();
      // The reload has to happen while the box is open, so that the answer given afterwards
      // concerns a page that is gone.
      if (round <= changes) await rejoin();
      await answer("Close and leave");
    }
    await closing;
    await waitForTabs(tabs);
  }
});

test("asks before closing a page that does not acknowledge the unsaved-work check", async () => {
  const page = await openTab("Documents");
  await page.evaluate(`addEventListener("zorbel:desktop-before-discard", (event) => {
    event.detail.acknowledged = false;
  })`);
  // A page that the user has not used yet needs no answer.
  await page.click("h1, h2");
  await window.click(".tab-close");
  assert.equal(await answer("Close and discard"), "Leave without checking for unsaved work?");
  await waitForTabs("");
});

test("closing several tabs closes the active one last and leaves those the user keeps", async () => {
  await joinMeeting(await openTab("Meetings"));
  await openTab("Chats");
  await openTab("Documents");
  await window.click(".tab-title", { text: "Meetings" });
  await waitForTabs("Meetings *, Chats, Documents");

  await pickFromMenuOf(".tab", "Close Other Tabs", "Documents");
  await waitForMessageBox();
  // Checked while the question is still open: Chats has already closed, and only Meetings waits
  // for the answer.
  await waitForTabs("Meetings, Documents *");
  await answer("Stay in the meeting");

  await window.click(".tab-title", { text: "Meetings" });
  await pickFromMenuOf(".tab", "Close All Tabs", "Documents");
  await waitForMessageBox();
  await waitForTabs("Meetings *");
  await answer("Close and leave");
  await waitForTabs("");
});

test("navigating a home tab that is in a meeting opens a new tab instead, or does nothing with unlessOccupied", async () => {
  await home.click("a", { text: "Meetings" });
  await joinMeeting(home);
  await invoke("wcv/navigate", { tabId: HOME_TAB_ID, url: `${server.url}chats`, unlessOccupied: true });
  // The requests are awaited in turn with the documents last, so a single tab at the end shows
  // that the meetings page and the other workspace's URL added none.
  for (const url of [`${server.url}meetings/`, WORKSPACE_SERVERS[1]!.url, `${server.url}documents`]) {
    await invoke("wcv/navigate", { tabId: HOME_TAB_ID, url });
  }
  // This tab and the meeting on the home page stay open for the next test, which needs both.
  await waitForTabs("Documents *");
  assert.match(await home.text(), /You are in this meeting/);
});

test("removing a workspace asks about its meeting first, then closes all of its pages", async () => {
  // Wait for the tab first: a page that loads while the dialog is open would cancel the removal.
  await shownPage("Documents");
  await pickFromMenuOf(".workspace-button", "Hide from Sidebar");
  await answer("Stay in the meeting");
  await waitForTabs("Documents *");
  await pickFromMenuOf(".workspace-button", "Hide from Sidebar");
  assert.equal(await answer("Close and leave"), "Close this tab and leave the meeting?");
  await shownPage(TIDEWATER);
  // Covers the home page and the tab alike, although only the meeting called for a question.
  await application.waitFor("the workspace's pages to close", async () =>
    (await application.automation.pages.list()).every(({ url }) => !url.startsWith(server.url)),
  );
});
