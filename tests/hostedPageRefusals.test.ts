/*
 * Takes the controls of a playground page through five situations and checks which effect, if any,
 * shows outside the page. A test sets up its situation and hands `tryControls` a way to trigger a
 * control; that function compares what `readEffects` finds with the table and cleans up through
 * `undoEffects`, so the next row starts from nothing. One application and one page serve all the
 * tests, so a test has to leave the page shown, with no tab or dialog left over.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { waitForDialog } from "./support/dialog.ts";
import { openPlayground } from "./support/playground.ts";
import { startSignedIn } from "./support/signedIn.ts";

/* What each of the playground's controls achieves, by who triggers it and where. */

const SITUATIONS = ["a click", "a script", "a background tab", "under a dialog", "a foreign frame"] as const;
type Situation = (typeof SITUATIONS)[number];

/** Nothing happens. */
const NO = "";
/** Not tried: in a frame, this control would navigate the frame itself. */
const SKIP = null;

// biome-ignore format: a table
const OUTCOMES: Record<string, readonly (string | null)[]> = {
  //                    click         script      background  dialog  click in a foreign frame
  "link-tab":         ["tab",         NO,         NO,         NO,     NO],
  "link-other-tab":   ["tab",         NO,         NO,         NO,     NO],
  "link-other":       ["tab",         "tab",      NO,         NO,     SKIP],
  "link-outside-tab": ["browser",     NO,         NO,         NO,     "browser"],
  "link-outside":     ["browser",     "question", NO,         NO,     SKIP],
  "link-redirect":    ["browser",     "question", NO,         NO,     SKIP],
  "link-mail":        ["browser",     NO,         NO,         NO,     SKIP],
  "link-scheme":      ["question",    NO,         NO,         NO,     SKIP],
  "link-denied":      [NO,            NO,         NO,         NO,     SKIP],
  "open-tab":         ["tab",         NO,         NO,         NO,     NO],
  "open-outside":     ["browser",     NO,         NO,         NO,     "browser"],
  "open-popup":       ["popup",       NO,         NO,         NO,     NO],
  "open-oauth":       ["popup",       NO,         NO,         NO,     NO],
  "open-blank":       ["tab",         NO,         NO,         NO,     NO],
  "close-window":     [NO,            NO,         NO,         NO,     NO],
  "download-file":    ["save dialog", NO,         NO,         NO,     SKIP],
  "download-tab":     ["save dialog", NO,         NO,         NO,     NO],
  "microphone":       ["device",      NO,         NO,         NO,     NO],
  "camera":           ["device",      NO,         NO,         NO,     NO],
  "copy":             ["clipboard",   NO,         NO,         NO,     NO],
  "bridge-tab":       ["tab",         NO,         NO,         NO,     NO],
  "start-call":       ["tab",         NO,         NO,         NO,     NO],
  "connect-loopback": ["browser",     NO,         NO,         NO,     NO],
};

const application = await startSignedIn();
const { automation, waitFor } = application;
const root = await application.page("index.html");
const playground = await openPlayground(application);
const { page } = playground;
/**
 * Read before a control has been tried, when the root window is the first in the list. Later, a
 * window with another id counts as a popup.
 */
const [rootWindow] = await automation.windows.list();

const CLOSE_BUTTONS = `document.querySelectorAll(".tab-close")`;
/**
 * `readEffects` has no entry for a device, so these two rows are judged by the result that the
 * playground reports.
 */
const DEVICES = ["microphone", "camera"];
/**
 * Opened URLs are a growing list. `undoEffects` raises this count instead of emptying the list,
 * and a longer list then means a new URL.
 */
let knownUrls = 0;

const listPopups = async () => (await automation.windows.list()).filter(({ id }) => id !== rootWindow!.id);

/** Lists what has changed outside the page since `undoEffects`. */
async function readEffects(expectedTabs: number): Promise<string> {
  const boxes = await automation.messageBoxes.list();
  const effects = {
    tab: (await root.evaluate<number>(`${CLOSE_BUTTONS}.length`)) > expectedTabs,
    browser: (await automation.systemShell.readOpenedUrls()).length > knownUrls,
    question: boxes.some(({ title }) => title !== "Save File"),
    "save dialog": boxes.some(({ title }) => title === "Save File"),
    popup: (await listPopups()).some(({ visible }) => visible),
    clipboard: (await automation.clipboard.readText()) !== "",
  };
  // Two effects at once give a text such as "tab, browser", which matches no cell of the table, so
  // a surplus effect fails the row.
  return Object.entries(effects)
    .flatMap(([name, hasHappened]) => (hasHappened ? [name] : []))
    .join(", ");
}

async function undoEffects(): Promise<void> {
  for (const { id } of await automation.messageBoxes.list()) await automation.messageBoxes.answer(id, {});
  for (const { id } of await listPopups()) await automation.windows.close(id);
  await automation.clipboard.writeText("");
  knownUrls = (await automation.systemShell.readOpenedUrls()).length;
  await root.evaluate(`${CLOSE_BUTTONS}.forEach((button) => button.click())`);
  await root.waitFor(`${CLOSE_BUTTONS}.length === 0`);
  await root.evaluate(`document.querySelector(".workspace-button").click()`);
  await automation.windows.focus(rootWindow!.id);
  // An opened tab hides the playground. The next control needs the page visible again, or it would
  // be tried as if in the background.
  await page.waitFor("!document.hidden");
}

/** Losing focus makes the application forget every gesture. */
async function forgetGestures(): Promise<void> {
  await automation.windows.blur(rootWindow!.id);
  await automation.windows.focus(rootWindow!.id);
}

/**
 * `tabs` is the number of tabs that the situation itself has open, which `readEffects` must not
 * take for an effect.
 */
async function tryControls(situation: Situation, trigger: (id: string) => Promise<void>, tabs = 0) {
  const controls = situation === "a foreign frame" ? playground.frame : playground;
  for (const [id, outcomes] of Object.entries(OUTCOMES)) {
    // The column is the situation's position in `SITUATIONS`: "a foreign frame" is 4, so the row
    // "link-outside-tab" yields "browser".
    const expected = outcomes[SITUATIONS.indexOf(situation)];
    if (expected === SKIP) continue;
    await trigger(id);
    if (DEVICES.includes(id)) {
      assert.match(await controls.result(id), expected ? /^Live/ : /^Refused/, id);
      await controls.clickByScript("release-devices");
    } else if (expected) {
      // Demands exactly the expected effect, so the wait also fails if a second one stays beside
      // it.
      await waitFor(`${id} to bring a ${expected}`, async () => (await readEffects(tabs)) === expected);
      await undoEffects();
    }
    // A refusal cannot be waited for. This round trip follows it, and a late effect would fail the next row.
    await page.evaluate("Zorbel.isWorkspaceForeground()");
    assert.equal(await readEffects(tabs), NO, id);
    assert.equal(await page.evaluate("location.pathname"), "/playground", id);
  }
}

// Comes first because a page that has used a device may keep it for a while.
test("a script gets nothing without a gesture, except a question and the way to another workspace", async () => {
  await tryControls("a script", async (id) => {
    // After a dismissed question, the page may ask again only once the user has clicked in it.
    await page.click("h1");
    // The click above is itself a gesture, so it has to be forgotten before the script acts.
    await forgetGestures();
    await playground.clickByScript(id);
  });
});

test("a background tab gets nothing, even right after a click in it", async () => {
  await page.click("h1");
  // Opens one tab, which hides the playground; hence the 1 passed below. No row of this column
  // expects an effect, so `undoEffects` does not close that tab in between.
  await root.click(".tab-area > button");
  await page.waitFor("document.hidden");
  await tryControls("a background tab", playground.clickByScript, 1);
  await undoEffects();
});

test("a page under a dialog gets nothing, even right after a click in it", async () => {
  await page.click("h1");
  // Sent as a message, so no other click comes between the one in the page and the dialog.
  await root.evaluate(`desktopIpc.send("action-bus/action-forwarded", { type: "menu-bar/about-clicked" })`);
  const dialog = await waitForDialog(application);
  await tryControls("under a dialog", playground.clickByScript);
  // Without this, the tests that follow would run under the dialog too.
  await dialog.press("Escape");
});

test("a click in an embedded frame of another site can reach the browser, and nothing else", async () => {
  await tryControls("a foreign frame", playground.frame.click);
  await forgetGestures();
  // The same frame without a gesture: even the two controls that reached the browser by a click
  // must now do nothing.
  for (const id of ["link-outside-tab", "open-outside", "link-tab"]) await playground.frame.clickByScript(id);
  await page.evaluate("Zorbel.isWorkspaceForeground()");
  assert.equal(await readEffects(0), NO);
});

test("a click in the shown page gets what it asks for", async () => {
  await tryControls("a click", playground.click);
});
