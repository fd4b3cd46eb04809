/*
 * Breaks pages in different ways (crash, close, hang, failed load, quit) and checks that the
 * application recovers them without disturbing the others. The faults come from two sides:
 * `automation` acts on pages and dialogs of the running application, while `service.injectFault`
 * changes the server's answers until the function it returns is called. Page ids tell whether a
 * page was kept or recreated, and `performance.timeOrigin`, which changes with each new document,
 * tells whether it was reloaded. The tests must run in this order.
 */
import assert from "node:assert/strict";
import { after, test } from "node:test";
import { startService } from "../service/service.ts";
import type { Page } from "./support/page.ts";
import { createUser } from "./support/user.ts";
import { LARKSPUR, startWithTabs, TIDEWATER } from "./support/workspaces/tabbedWorkspaces.ts";

// The tests share one application: each continues from the state that the previous one leaves.
const service = await startService();
after(() => service.stop());
const { application, window, readWindow, show, shownPage, clickTab } = await startWithTabs({
  service,
});
const { automation, waitFor } = application;

/**
 * The text is embedded through `JSON.stringify`, so quotes in it cannot break the script. Without
 * a notice the expression is undefined, and the wait goes on.
 */
const waitForNotice = (text: string) =>
  window.waitFor(`document.querySelector(".notice")?.innerText.includes(${JSON.stringify(text)})`);
const waitForFocus = ({ id }: Page) =>
  waitFor("the page to have focus", async () => (await readWindow()).focusedPage === id);

test("a crashed tab shows a notice and reloads, without affecting other tabs", async () => {
  const other = await show(TIDEWATER, 0);
  const otherLoadedAt = await other.evaluate("performance.timeOrigin");
  const page = await show(LARKSPUR, 0);
  await automation.pages.crash(page.id);
  await waitForNotice("stopped working");
  // The id is unchanged: the crashed page is reloaded in place, not replaced by a new one.
  assert.equal((await shownPage(LARKSPUR.tabs![0]!.url)).id, page.id);
  assert.equal(await other.evaluate("performance.timeOrigin"), otherLoadedAt);
});

test("an unexpectedly closed page is recreated three times, then only from the error notice", async () => {
  let page = await show(LARKSPUR, 1);
  const { area } = (await readWindow()).pages[1]!;
  await page.click("a", { text: /^Inbox/ });
  // `&&` yields the address itself once the page has left `/documents`, so the wait both detects
  // the navigation and returns its URL. Recreated pages must come back to this URL rather than to
  // the one the tab was opened with.
  const url = await page.waitFor<string>(`!location.pathname.startsWith("/documents") && location.href`);
  await application.page({ id: page.id, url });

  // Reads `page` at the time of the call. The loop reassigns that variable, so each call closes
  // the newest replacement and not the first page again.
  const closeFromOutside = () => automation.pages.close(page.id);
  for (let count = 1; count <= 3; count += 1) {
    await closeFromOutside();
    page = await shownPage(url, page);
    assert.deepEqual((await readWindow()).pages[1]?.area, area);
    await waitForFocus(page);
  }
  // The fourth close goes past the limit: the output must report the open circuit, and a view
  // comes back only through the notice.
  await closeFromOutside();
  await application.waitForOutput(/opened the recovery circuit/);
  // The notice also reloads after a countdown, which can remove the button before a slow click lands.
  await waitFor("a view to replace the notice", async () => {
    // Clicking by script with `?.` tolerates a notice that has already gone. Two pages mean the
    // root page plus one view, so the wait ends when the replacement exists.
    await window.evaluate(`document.querySelector(".notice button")?.click()`);
    return (await readWindow()).pages.length === 2;
  });
  page = await shownPage(url, page);
  await waitForFocus(page);
});

test("an unexpectedly closed background page is recreated without being shown or focused", async () => {
  const hidden = await show(TIDEWATER, 0);
  const { url } = TIDEWATER.tabs![0]!;
  const shown = await show(LARKSPUR, 0);
  await automation.pages.close(hidden.id);
  // The address alone would also match the page that was just closed, so the id must differ as
  // well.
  const back = await application.page((page) => page.id !== hidden.id && page.url === url && !page.loading);
  await waitForFocus(shown);
  assert.equal((await shownPage(LARKSPUR.url)).id, shown.id);
  // Showing the tab must give the page that was recreated in the background, not create yet
  // another one.
  assert.equal((await show(TIDEWATER, 0)).id, back.id);
});

test("a hung tab offers Wait or Reload, and the dialog closes when the page responds again", async () => {
  const page = await show(TIDEWATER, 0);
  const loadedAt = await page.evaluate("performance.timeOrigin");
  // The short timeout applies only until the dialog appears. It is then raised to a minute, so
  // that the steps after it are not interrupted by another hang report.
  const hang = async () => {
    await automation.pages.setHangTimeout(1500);
    await automation.pages.hang(page.id);
    const box = await createUser(application).waitForMessageBox();
    await automation.pages.setHangTimeout(60_000);
    return box;
  };
  // An unchanged time origin proves that the page resumed where it was. This helper therefore fits
  // the unanswered and the "Wait" rounds, but not "Reload", which has to change that value.
  const unhang = async () => {
    await automation.pages.unhang(page.id);
    assert.equal(await page.evaluate("performance.timeOrigin"), loadedAt);
    await waitFor("the dialog to close", async () => (await automation.messageBoxes.list()).length === 0);
  };

  const box = await hang();
  assert.deepEqual([box.message, box.buttons], [`${TIDEWATER.title} isn’t responding`, ["Wait", "Reload"]]);
  await unhang();

  await automation.messageBoxes.answer((await hang()).id, { button: "Wait" });
  await unhang();

  await automation.messageBoxes.answer((await hang()).id, { button: "Reload" });
  await page.waitFor(`performance.timeOrigin !== ${loadedAt}`);
  assert.equal((await shownPage(TIDEWATER.tabs![0]!.url)).id, page.id);
});

test("a first load that gets a 204 response is retried without showing an error", async () => {
  // A 204 answer carries no document, so the navigation ends with nothing to show. A second
  // request for the same URL is the evidence of a retry, and the fault is lifted only after that.
  const url = new URL(TIDEWATER.tabs![1]!.url);
  const removeFault = service.injectFault(
    { host: url.host, path: url.pathname },
    { kind: "respond", status: 204 },
  );
  await clickTab(TIDEWATER, 1);
  await waitFor("a retry", () => service.requests.filter((request) => request.url === url.href).length > 1);
  assert.equal(await window.evaluate(`document.querySelector(".notice")`), null);
  removeFault();
  await shownPage(url.href);
});

test("a first load redirected out of the workspace fails at once, and a reload retries it", async () => {
  const url = new URL(TIDEWATER.tabs![2]!.url);
  const to = `${LARKSPUR.url}led-astray`;
  const removeFault = service.injectFault({ host: url.host, path: url.pathname }, { kind: "redirect", to });
  await clickTab(TIDEWATER, 2);
  await waitForNotice("Can’t reach");
  // The fault has to go before the click, or the reload would be redirected again.
  removeFault();
  await window.click(".notice button");
  await shownPage(url.href);
  // The redirect must be stopped before it is followed: the other workspace never receives a
  // request for the target.
  assert.ok(!service.requests.some((request) => request.url === to));
});

test("an error notice reloads after a minute, however rarely a hidden window's timers run", async () => {
  const url = new URL(TIDEWATER.tabs![2]!.url);
  const page = await show(TIDEWATER, 2);
  const removeFault = service.injectFault({ host: url.host, path: url.pathname }, { kind: "reset" });
  await window.click('button[aria-label="Reload"]');
  await waitForNotice("Can’t reach");
  // Lifted before the clock moves, so that the automatic reload succeeds. The script below keeps
  // the original `now`, bound to `performance` because it fails without its receiver, and adds
  // 60,000 ms to each reading.
  removeFault();
  // Chromium's throttling can't be reproduced, but the next tick then sees that a minute has passed.
  await window.evaluate(`(() => {
    const now = performance.now.bind(performance);
    performance.now = () => now() + 60_000;
  })()`);
  await shownPage(url.href);
  assert.equal((await readWindow()).pages[1]?.id, page.id);
});

test("after a crash, the root page adopts the existing views without reloading or leaking them", async () => {
  const backgroundPage = await show(TIDEWATER, 0);
  const page = await show(TIDEWATER, 2);
  const loadedAt = await page.evaluate("performance.timeOrigin");
  const windowLoadedAt = await window.evaluate("performance.timeOrigin");
  await automation.pages.crash(window.id);
  // A new time origin shows that the root page was reloaded, and a `.tab` element that it has
  // rendered its workspaces again.
  await window.waitFor(
    `performance.timeOrigin !== ${windowLoadedAt} && document.querySelector(".tab") !== null`,
  );
  // Going to another tab and back makes the new root page switch the views itself. The old time
  // origin then shows that it reused the existing view.
  await show(TIDEWATER, 1);
  assert.equal(await (await show(TIDEWATER, 2)).evaluate("performance.timeOrigin"), loadedAt);

  // The click lands on the first tab, whose page was already in the background before the crash.
  // That page can only be destroyed if the new root page knows that it owns it.
  await window.click(".workspace:not([hidden]) .tab", { button: "middle" });
  await waitFor("the closed tab's page to be destroyed", async () =>
    (await automation.pages.list()).every(({ id }) => id !== backgroundPage.id),
  );
});

test("pagehide handlers run on quit, and a hung page does not block the quit", async () => {
  // The hung page is in the background, while the visible one registers the handler. `sendBeacon`
  // hands its request to the browser, so it can still be delivered after the page has gone.
  const hanging = await show(LARKSPUR, 0);
  const page = await show(LARKSPUR, 2);
  await automation.pages.hang(hanging.id);
  await page.evaluate(`addEventListener("pagehide", () => navigator.sendBeacon("/last-words"))`);
  await automation.application.quit();
  // The hung page cannot confirm that its work is saved, so the quit asks for confirmation.
  await automation.messageBoxes.answerNext({ button: 0 });
  assert.equal((await application.waitForExit({ within: 30_000 })).code, 0);
  assert.ok(service.requests.some(({ url }) => url.endsWith("/last-words")));
});
