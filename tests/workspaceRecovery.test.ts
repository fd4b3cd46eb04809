import assert from "node:assert/strict";
import { after, test } from "node:test";
import { startService } from "../service/service.ts";
import type { Page } from "./support/page.ts";
import { LARKSPUR, startWithTabs, TIDEWATER } from "./support/tabbedWorkspaces.ts";

// One session: each test goes on where the one before it ended.
const service = await startService();
after(() => service.stop());
const { application, window, readWindow, show, shownPage, turnTo } = await startWithTabs({
  network: service.network,
});
const { automation, waitFor } = application;

const waitForNotice = (text: string) =>
  window.waitFor(`document.querySelector(".notice")?.innerText.includes(${JSON.stringify(text)})`);
const waitForKeyboard = ({ id }: Page) =>
  waitFor("the keyboard in the page", async () => (await readWindow()).focusedPage === id);

test("a tab whose process is killed says so and comes back, and the others go on", async () => {
  const other = await show(TIDEWATER, 0);
  const otherLoadedAt = await other.evaluate("performance.timeOrigin");
  const page = await show(LARKSPUR, 0);
  await automation.pages.crash(page.id);
  await waitForNotice("stopped working");
  assert.equal((await shownPage(LARKSPUR.tabs![0]!.url)).id, page.id);
  assert.equal(await other.evaluate("performance.timeOrigin"), otherLoadedAt);
});

test("a tab that is closed from outside comes back three times where it was, and then when asked", async () => {
  let page = await show(LARKSPUR, 1);
  const { area } = (await readWindow()).pages[1]!;
  await page.click("a", { text: /^Inbox/ });
  const url = await page.waitFor<string>(`!location.pathname.startsWith("/documents") && location.href`);
  await application.page((candidate) => candidate.id === page.id && candidate.url === url);

  const closeItself = () => void page.evaluate("setTimeout(() => close())").catch(() => {});
  const closeFromOutside = () => automation.pages.close(page.id);
  for (const close of [closeItself, closeFromOutside, closeFromOutside]) {
    await close();
    page = await shownPage(url, page);
    assert.deepEqual((await readWindow()).pages[1]?.area, area);
    await waitForKeyboard(page);
  }
  await closeFromOutside();
  await application.waitForOutput(/opened the recovery circuit/);
  // The notice counts down to its own reload, which may be quicker than a click on a busy machine.
  await waitFor("a page in the notice's place", async () => {
    await window.evaluate(`document.querySelector(".notice button")?.click()`);
    return (await readWindow()).pages.length === 2;
  });
  page = await shownPage(url, page);
  await waitForKeyboard(page);
});

test("a tab that is closed in the background comes back there", async () => {
  const hidden = await show(TIDEWATER, 0);
  const { url } = TIDEWATER.tabs![0]!;
  const shown = await show(LARKSPUR, 0);
  await automation.pages.close(hidden.id);
  const back = await application.page((page) => page.id !== hidden.id && page.url === url && !page.loading);
  await waitForKeyboard(shown);
  assert.equal((await shownPage(LARKSPUR.url)).id, shown.id);
  assert.equal((await show(TIDEWATER, 0)).id, back.id);
});

test("a tab that hangs asks whether to wait, and the question goes when it answers again", async () => {
  const page = await show(TIDEWATER, 0);
  const loadedAt = await page.evaluate("performance.timeOrigin");
  const hang = async () => {
    await automation.pages.setPatience(1500);
    await automation.pages.hang(page.id);
    const box = await waitFor("a question", async () => (await automation.messageBoxes.list())[0]);
    await automation.pages.setPatience(60_000);
    return box;
  };
  const free = async () => {
    await automation.pages.free(page.id);
    assert.equal(await page.evaluate("performance.timeOrigin"), loadedAt);
    await waitFor("no question", async () => (await automation.messageBoxes.list()).length === 0);
  };

  const box = await hang();
  assert.deepEqual([box.message, box.buttons], [`${TIDEWATER.title} isn’t responding`, ["Wait", "Reload"]]);
  await free();

  await automation.messageBoxes.answer((await hang()).id, { button: "Wait" });
  await free();

  await automation.messageBoxes.answer((await hang()).id, { button: "Reload" });
  await page.waitFor(`performance.timeOrigin !== ${loadedAt}`);
  assert.equal((await shownPage(TIDEWATER.tabs![0]!.url)).id, page.id);
});

test("a first load that comes to nothing is tried again without a word to the person", async () => {
  const url = new URL(TIDEWATER.tabs![1]!.url);
  const mend = service.misbehave(
    { host: url.host, path: url.pathname },
    { does: "answer wrongly", status: 204 },
  );
  await turnTo(TIDEWATER, 1);
  await waitFor("a second try", () => service.requests.filter((asked) => asked.url === url.href).length > 1);
  assert.equal(await window.evaluate(`document.querySelector(".notice")`), null);
  mend();
  await shownPage(url.href);
});

test("a first load that is led out of the workspace fails at once, and a reload starts it over", async () => {
  const url = new URL(TIDEWATER.tabs![2]!.url);
  const to = `${LARKSPUR.url}led-astray`;
  const mend = service.misbehave({ host: url.host, path: url.pathname }, { does: "redirect", to });
  await turnTo(TIDEWATER, 2);
  await waitForNotice("Can’t reach");
  mend();
  await window.click(".notice button");
  await shownPage(url.href);
  assert.ok(!service.requests.some((asked) => asked.url === to));
});

test("a window whose own page has crashed takes the tabs over as they are, and leaves none behind", async () => {
  const unseenSince = await show(TIDEWATER, 0);
  const page = await show(TIDEWATER, 2);
  const loadedAt = await page.evaluate("performance.timeOrigin");
  const windowLoadedAt = await window.evaluate("performance.timeOrigin");
  await automation.pages.crash(window.id);
  await window.waitFor(
    `performance.timeOrigin !== ${windowLoadedAt} && document.querySelector(".tab") !== null`,
  );
  await show(TIDEWATER, 1);
  assert.equal(await (await show(TIDEWATER, 2)).evaluate("performance.timeOrigin"), loadedAt);

  await window.click(".workspace:not([hidden]) .tab", { button: "middle" });
  await waitFor("its page to go", async () =>
    (await automation.pages.list()).every(({ id }) => id !== unseenSince.id),
  );
});

test("pages save what they keep for last when Zorbel quits, and one that hangs doesn't hold it up", async () => {
  const hanging = await show(LARKSPUR, 0);
  const page = await show(LARKSPUR, 2);
  await automation.pages.hang(hanging.id);
  await page.evaluate(`addEventListener("pagehide", () => navigator.sendBeacon("/last-words"))`);
  await automation.application.quit();
  // The page that hangs can't vouch for its work.
  await automation.messageBoxes.answerNext({ button: 0 });
  assert.equal((await application.waitForExit({ within: 30_000 })).code, 0);
  assert.ok(service.requests.some(({ url }) => url.endsWith("/last-words")));
});
