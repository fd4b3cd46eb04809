/*
 * Checks what a hosted page and the desktop application do for each other on Windows: opening
 * links in tabs, badges, the boundary line, system settings, meetings and the boot retry. One
 * playground page acts as the hosted page and the root window shows the results, such as tabs and
 * badges. Both are shared by all tests, so each test closes the tabs it opened and resets zoom,
 * side bar and selection before it ends.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { WORKSPACE_SERVERS } from "../service/workspaces.ts";
import { openPlayground } from "./support/playground.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

const application = await startSignedIn({ platform: "win32", setsBadges: true });
const { automation } = application;
const user = createUser(application);
const root = await user.rootPage();
const playground = await openPlayground(application);
const { page } = playground;

const WORKSPACE_URL = WORKSPACE_SERVERS[0]!.url;
/**
 * Tabs count only if they have a close button, which leaves out Home, and only in the workspace
 * that is not hidden.
 */
const TABS = `[...document.querySelectorAll(".workspace:not([hidden]) .tab:has(.tab-close)")]`;
const BOUNDARY = `document.getElementById("__zorbel_desktop_workspace_boundary__")`;

/** Waits for the one tab beside Home, closes it, and returns where it had opened. */
async function takeOpenedTab(): Promise<string> {
  // The state is read before the tab is closed, as it is gone afterwards. The later waits make
  // sure that no tab is left and that the page is visible again, so the next case starts from the
  // same point.
  const isActive = await root.waitFor<string>(`${TABS}[0]?.dataset.active`);
  await root.evaluate(`document.querySelector(".tab-close").click()`);
  await root.waitFor(`${TABS}.length === 0`);
  await page.waitFor("!document.hidden");
  return isActive === "true" ? "foreground" : "background";
}

test("a link opens in the foreground, in the background or is left to the page", async () => {
  // The outcome "page" means that the click reached the page's own handler. The elements are left
  // unclosed on purpose: the text "Link" is appended to the markup, and the parser closes what is
  // still open.
  const cases: [markup: string, click: object, outcome: string][] = [
    [`<a href="/settings">`, {}, "page"],
    [`<a href="/settings">`, { modifiers: ["control"] }, "background"],
    [`<a href="/settings">`, { modifiers: ["control", "shift"] }, "foreground"],
    [`<a href="/settings">`, { modifiers: ["meta"] }, "page"],
    [`<a href="/settings">`, { button: "middle" }, "background"],
    [`<a href="/settings" target="_BLANK"><b>`, {}, "foreground"],
    [`<p><template shadowrootmode="open"><a href="/settings" target="_blank">`, {}, "foreground"],
    [`<p contenteditable><a href="/settings" target="_blank">`, {}, "page"],
    [`<p contenteditable><a href="/settings">`, { modifiers: ["shift"] }, "foreground"],
    [`<p aria-disabled="true"><a href="/settings" target="_blank">`, {}, "page"],
    [`<a href="/settings" target="_blank" download>`, {}, "page"],
    [`<a href="file:///etc/passwd" target="_blank">`, {}, "page"],
    [`<a href="https://[" target="_blank">`, {}, "page"],
  ];
  // The handler marks the box when a click reaches it, and cancels the navigation so that the
  // playground stays loaded. The very large type makes the text cover the point 100, 100 where
  // each click lands.
  await page.evaluate(`{
    const box = document.body.appendChild(document.createElement("div"));
    box.id = "links";
    box.style.cssText = "position: fixed; top: 0; left: 0; font: 200px/1 serif";
    box.onclick = box.onauxclick = (event) => { event.preventDefault(); event.stopPropagation(); box.dataset.clicked = "page"; };
  }`);
  for (const [markup, click, outcome] of cases) {
    // `setHTMLUnsafe` turns the `shadowrootmode` template into a real shadow root, which
    // `innerHTML` would not do.
    await page.evaluate(
      `delete links.dataset.clicked; links.setHTMLUnsafe(${JSON.stringify(`${markup}Link`)})`,
    );
    for (const type of ["mouseDown", "mouseUp"] as const) {
      // The case's fields are spread last, so `button: "middle"` replaces the left button.
      await automation.pages.input(page.id, {
        type,
        x: 100,
        y: 100,
        button: "left",
        clickCount: 1,
        ...click,
      });
    }
    // A mark left by the page settles the case. Without one, the click must have opened a tab, and
    // `takeOpenedTab` waits for it.
    const actual = (await page.evaluate("links.dataset.clicked")) ?? (await takeOpenedTab());
    assert.equal(actual, outcome, `${markup} ${JSON.stringify(click)}`);
  }
  await page.evaluate("links.remove()");
});

test("a touch, the pen and assistive technologies open links, and a script's click does not", async () => {
  await page.evaluate(`{
    const link = Object.assign(document.createElement("a"), { href: "/settings", target: "_blank", id: "link" });
    link.textContent = "Settings";
    document.querySelector(".playground").prepend(link);
  }`);
  for (const by of ["touch", "pen", "assistiveTechnology"] as const) {
    await page.click("#link", { by });
    assert.equal(await takeOpenedTab(), "foreground", by);
  }
  // A script's click on a label is passed on to its control.
  await page.evaluate(`{
    const label = document.createElement("label");
    label.append(document.createElement("button"));
    document.body.append(label);
    label.click();
    link.click();
  }`);
  assert.equal(await page.evaluate("Zorbel.isWorkspaceForeground()"), true);
  // Neither the click passed on by the label nor the direct one may have opened a tab.
  assert.equal(await root.evaluate(`${TABS}.length`), 0);
  await page.evaluate("link.remove()");
});

test("the side bar shows the page's badge and its signed-out mark", async () => {
  const badge = `document.querySelector(".side-bar li:first-child .badge")?.textContent`;
  await playground.click("badge-count");
  await root.waitFor(`${badge} === "42"`);
  await playground.click("badge-none");
  await root.waitFor(`${badge} === undefined`);

  // The selected workspace would give way to the sign-in screen instead.
  await root.click(".side-bar li:nth-child(2) .workspace-button");
  await page.waitFor("document.hidden");
  await playground.clickByScript("signed-out");
  await root.waitFor(`${badge} === "!"`);
  await playground.clickByScript("signed-in");
  await root.waitFor(`${badge} === undefined`);
  await root.click(".side-bar li:first-child .workspace-button");
});

test("the boundary line follows the scheme, the side bar and the zoom", async () => {
  // The colours of all lines are joined with commas. The first of three lines has no colour, so
  // the text starts with a comma. With the side bar toggled off only one line remains, and the
  // text is a single colour.
  const lines = `[...${BOUNDARY}.children].map(({ style }) => style.borderTopColor || style.borderLeftColor).join()`;
  await page.waitFor(`${lines} === ",rgb(230, 231, 235),rgb(230, 231, 235)"`);
  await playground.click("scheme-dark");
  await page.waitFor(`${lines} === ",rgb(34, 35, 42),rgb(34, 35, 42)"`);
  await root.click("button", { text: /side ?bar/i });
  await page.waitFor(`${lines} === "rgb(34, 35, 42)"`);
  await root.click("button", { text: /side ?bar/i });
  await page.waitFor(`${BOUNDARY}.children.length === 3`);

  await page.press("Control+=");
  // The line's zoom has to cancel out the page's zoom: at a ratio of 1.25 it must be 0.8, as 0.8 ×
  // 1.25 = 1.
  await page.waitFor(
    `devicePixelRatio > 1 && Math.abs(${BOUNDARY}.style.zoom * devicePixelRatio - 1) < 0.001`,
  );
  await page.press("Control+0");
  // The lines follow before the page has its new size, and a click in between would miss.
  await page.waitFor(`devicePixelRatio === 1 && ${BOUNDARY}.style.zoom === "1"`);
});

test("a page on Windows gets heavier type and can open the system's settings after a click", async () => {
  const weight = `getComputedStyle(document.documentElement).getPropertyValue("--font-weight-normal")`;
  assert.equal(await page.evaluate(weight), "440");
  await playground.click("capture-settings");
  await playground.result("capture-settings", /Done/);
  // The earlier click no longer counts, so the call is refused until the heading is clicked. The
  // list below has just two entries, which shows that the refused call opened nothing.
  assert.equal(await page.evaluate("Zorbel.openNotificationSettings()"), false);
  await page.click("h1");
  assert.equal(await page.evaluate("Zorbel.openNotificationSettings()"), true);
  assert.deepEqual(await automation.systemShell.readOpenedUrls(), [
    "ms-settings:privacy-microphone",
    "ms-settings:notifications",
  ]);
});

test("Home keeps a live meeting while it uses the microphone, and otherwise hands it to a tab", async () => {
  await playground.click("microphone");
  await playground.result("microphone", /Live/);
  await playground.click("hand-over");
  await page.waitFor(`location.pathname.endsWith("/live")`);
  // Home itself went to the meeting, so the playground has to be opened in it again before the
  // result can be read.
  await openPlayground(application, page);
  await playground.result("hand-over", /Refused/);

  await playground.click("release-devices");
  await playground.click("hand-over");
  // Home may have the same address for a moment, so its own id is excluded to find the new tab.
  const meeting = await application.page(
    ({ id, url }) => id !== page.id && url.endsWith("/weekly-round/live"),
  );
  // `waitFor` needs a truthy value, so the expected false is turned into the string "false".
  assert.equal(await meeting.waitFor("window.Zorbel && String(Zorbel.isHomeView)"), "false");
  await page.waitFor(`location.pathname === "/playground"`);
  await playground.result("hand-over", /Done/);
  assert.equal(await page.evaluate("Zorbel.isWorkspaceForeground()"), true);
  assert.equal(await takeOpenedTab(), "foreground");
});

// `retry` fills the cache, marks the document, clicks the retry button and waits until a new
// document has replaced the marked one. It returns what that document says about the cache: empty
// after the first retry, still filled after the second, which only reloads.
test("the boot retry clears the caches but keeps the page's data, and only reloads when repeated", async () => {
  async function retry(): Promise<string> {
    await playground.click("fill-cache");
    await playground.result("fill-cache", /filled/);
    await page.evaluate("window.isOldDocument = true");
    await playground.click("zorbel-boot-retry");
    await page.waitFor("!window.isOldDocument");
    return playground.result("fill-cache");
  }
  await page.evaluate(`localStorage.draft = "kept"; document.cookie = "session=kept"`);
  assert.equal(await retry(), "The cache is empty");
  assert.equal(await page.evaluate("localStorage.draft"), "kept");
  assert.match(await page.evaluate("document.cookie"), /session=kept/);
  assert.equal(await retry(), "The cache is filled");
  assert.equal(await page.evaluate("location.href"), `${WORKSPACE_URL}playground`);
});
