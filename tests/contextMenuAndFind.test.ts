/*
 * Exercises the context menu and the find bar on a small sample document placed in the playground
 * page. Menus are opened by real clicks or keys and then read and picked through the automation
 * interface, while the find bar is driven as a page of its own. The tests share the application,
 * the sample, the clipboard and the dictionary, and some depend on what earlier ones left behind:
 * the find tests count on the sample's exact matches.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { assertAccessible } from "./support/accessibility.ts";
import type { Page } from "./support/page.ts";
import { openPlayground } from "./support/playground.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

const application = await startSignedIn();
const { automation, waitFor } = application;
const user = createUser(application);
const { page } = await openPlayground(application);

const OUTSIDE = "https://elsewhere.example/notes";
/**
 * The word occurs three times in different case, so a search that ignores case finds three
 * matches, and the capitals identify the last. The misspelt field value gives the spelling checker
 * something to correct.
 */
const SAMPLE = /* html */ `
  <p><span id="word">Quokka</span> meets quokka, and a third QUOKKA waits.</p>
  <p><a id="link" href="${OUTSIDE}">Meeting notes</a></p>
  <p><img id="image" alt=""></p>
  <p><input id="field" size="4" value="recieve"> <span id="own">Has its own menu</span></p>`;

// The image is drawn here and loaded from a blob, so no request is needed. Waiting for `decode`
// ensures that it is ready before a test right-clicks it.
await page.evaluate(/* js */ `(async () => {
  document.querySelector(".playground").innerHTML = ${JSON.stringify(SAMPLE)};
  document.getElementById("own").oncontextmenu = (event) => event.preventDefault();
  const canvas = new OffscreenCanvas(48, 48);
  canvas.getContext("2d").fillRect(0, 0, 48, 48);
  const image = document.getElementById("image");
  image.src = URL.createObjectURL(await canvas.convertToBlob());
  await image.decode();
})()`);

/** Right-clicks the element and returns the menu's labels, with those of disabled items in brackets. */
async function openMenu(selector: string): Promise<string[]> {
  await page.click(selector, { button: "right" });
  const { items } = await waitFor("the context menu", () => automation.menus.readOpen());
  // Items without a label, such as separators, are dropped. A disabled `&Undo` becomes `(&Undo)`;
  // the ampersand belongs to the label and has to be kept when picking.
  return items.flatMap(({ label, enabled }) => (label === "" ? [] : enabled ? label : `(${label})`));
}

/**
 * Acts on the menu that is open at the moment, so a call of `openMenu` has to come first.
 */
const pick = (label: string) => automation.menus.pick("open", label);

/**
 * Goes through the link's context menu and returns once the bar's input has the focus, since text
 * typed earlier could miss it.
 */
async function openFindBar(): Promise<Page> {
  await openMenu("#link");
  await pick("Find in Page…");
  const bar = await application.shownPage("find-bar");
  await bar.waitFor(`document.activeElement?.matches("input")`);
  return bar;
}

const waitForStatus = (bar: Page, text: string) =>
  bar.waitFor(`document.querySelector("output").textContent === ${JSON.stringify(text)}`);

/**
 * Looks for the bar's id among all pages, so a bar that is merely hidden still counts as open.
 */
const waitUntilClosed = (bar: Page) =>
  waitFor("the find bar to close", async () =>
    (await automation.pages.list()).every(({ id }) => id !== bar.id),
  );

/**
 * Returns a snapshot, so callers ask again after each change instead of keeping the result.
 */
const describeWindow = async () => (await automation.windows.list())[0]!;

test("a link can be copied and opened in the browser; a page's own menu suppresses ours", async () => {
  // This click should open nothing of ours. The next menu read has the link's items first, which a
  // menu left over from here would not.
  await page.click("#own", { button: "right" });
  assert.equal((await openMenu("#link"))[0], "Open Link in New Tab");
  await pick("Copy Link Address");
  await waitFor("the URL to be copied", async () => (await automation.clipboard.readText()) === OUTSIDE);
  await openMenu("#link");
  await pick("Open Link in Browser");
  await waitFor("the browser", async () => (await automation.systemShell.readOpenedUrls()).includes(OUTSIDE));
});

test("a key opens the menu at the focused element, wherever the pointer is", async () => {
  const root = await user.rootPage();
  // A second tab is opened and then left for Home, which gives the root page a tab title to focus
  // while the playground page is shown again.
  await (await user.openTab("Documents")).waitFor("document.readyState === 'complete'");
  await root.click('button[aria-label="Home"]');
  await application.shownPage({ id: page.id });
  for (const [owner, selector, sourceType] of [
    [page, "#link", "keyboard"],
    [root, ".tab-title", undefined],
  ] as const) {
    await owner.hover(selector);
    // The pointer ends in the page's corner, away from the element, so a menu placed at the
    // pointer would fail the check below.
    await automation.pages.input(page.id, { type: "mouseMove", x: 1, y: 1 });
    await owner.evaluate(`document.querySelector("${selector}").focus()`);
    await owner.press("ContextMenu");
    const menu = await waitFor("the menu", () => automation.menus.readOpen());
    const { content, pages } = await describeWindow();
    const { area } = pages.find(({ id }) => id === owner.id)!;
    // Converts the menu's position into the owner's own coordinates by taking off the origin of
    // the window's content and the page's offset within it. With a menu at x 500, content at 100
    // and a page offset of 80, the result is 320.
    const [x, y] = [menu.x - content.x - area.x, menu.y - content.y - area.y];
    assert.equal(
      await owner.evaluate(`document.elementFromPoint(${x}, ${y})?.closest("${selector}") !== null`),
      true,
      `${selector} at ${x}, ${y}`,
    );
    assert.equal(menu.sourceType, sourceType);
    // An open menu would otherwise be what the next round's `readOpen` finds.
    await automation.menus.close();
  }
  await root.click(".tab-close");
  await user.waitForTabs("");
});

test("a selection can be copied and pasted over a field's corrected word", async () => {
  // The corrections come first. Undo is disabled because nothing has been edited in the field yet.
  assert.deepEqual((await openMenu("#field")).slice(0, 4), [
    "receive",
    "relieve",
    "Add to Dictionary",
    "(&Undo)",
  ]);
  await pick("receive");
  await page.waitFor(`document.getElementById("field").value === "receive"`);
  await openMenu("#field");
  // Undoing brings the misspelling back, which the dictionary entry below needs.
  await pick("&Undo");
  await page.waitFor(`document.getElementById("field").value === "recieve"`);
  await openMenu("#field");
  await pick("Add to Dictionary");

  // The double click selects the word, which makes Copy available.
  await page.click("#word", { clickCount: 2 });
  assert.deepEqual(await openMenu("#word"), ["&Copy", "Select &All", "Find in Page…"]);
  await pick("&Copy");
  // The word now counts as correct, so the entry is gone. The menu opened for this check stays
  // open, and the next line picks from it.
  assert.ok(!(await openMenu("#field")).includes("Add to Dictionary"));
  // With the whole value selected, pasting replaces it; otherwise the copied word would be
  // inserted into the old text.
  await pick("Select &All");
  await openMenu("#field");
  await pick("&Paste");
  await page.waitFor(`document.getElementById("field").value === "Quokka"`);
});

test("an image can be copied and saved, and the download is then listed", async () => {
  assert.deepEqual((await openMenu("#image")).slice(0, 2), ["Save Image As…", "Copy Image"]);
  await pick("Copy Image");
  await waitFor("the copy", async () => (await automation.clipboard.read())["image/png"]);

  await openMenu("#image");
  await pick("Save Image As…");
  await waitFor("the download", async () => {
    // This runs on every poll, so a question about saving is answered whenever it turns up, and
    // the wait ends with the notification.
    if ((await automation.messageBoxes.list()).length > 0) await user.answer("Save");
    return (await automation.notifications.list()).some(({ title }) => title === "Download complete");
  });
  assert.equal((await openMenu("#word")).at(-1), "Downloads");
  const { items } = (await automation.menus.readOpen())!;
  // Picks the first entry of the Downloads submenu by its path, in the menu still open from the
  // check above. This reveals the file in the system's file manager.
  await automation.menus.pick("open", items.at(-1)!.items[0]!.path);
  await waitFor("the file", async () => (await automation.systemShell.readRevealedPaths()).length === 1);
});

test("the find bar counts and steps through matches, and leaves the last one selected", async () => {
  // The paste test left a matching word in the field. Without the field, exactly the three matches
  // of the paragraph remain.
  await page.evaluate(`document.getElementById("field").remove()`);
  const bar = await openFindBar();
  await bar.type("quokkas");
  await waitForStatus(bar, "No results");
  // Removing the last letter turns a search without results into one with three, so the count has
  // to follow edits in both directions.
  await bar.press("Backspace");
  await waitForStatus(bar, "1 of 3");
  await bar.press("Enter");
  await waitForStatus(bar, "2 of 3");
  await bar.click("button[title='Previous match']");
  await waitForStatus(bar, "1 of 3");
  // Stepping back from the first match wraps round to the last, which the selection check below
  // relies on.
  await bar.press("Shift+Enter");
  await waitForStatus(bar, "3 of 3");
  for (const dark of [true, false]) {
    await automation.theme.set({ dark });
    // The theme reaches the page asynchronously, so the check waits until the media query agrees.
    await bar.waitFor(`matchMedia("(prefers-color-scheme: dark)").matches === ${dark}`);
    await assertAccessible(bar);
  }

  await automation.pages.input(bar.id, { type: "keyDown", key: "Escape" });
  await waitUntilClosed(bar);
  // The capitals show that it is match 3 of 3 that stays selected, not the first one.
  await page.waitFor(`String(getSelection()) === "QUOKKA"`);
  assert.equal((await describeWindow()).focusedPage, page.id);
});

test("the menu and the find bar work in frames, and the bar gets its focus back", async () => {
  // Resolves once the frame has loaded. The link fills the frame, so a click anywhere in it hits
  // the link, and its text adds a fourth match.
  await page.evaluate(/* js */ `new Promise((onload) => {
    const srcdoc = '<body style="margin:0"><a href="${OUTSIDE}/2" style="display:block;height:100vh">quokka</a>';
    document.querySelector(".playground").append(
      Object.assign(document.createElement("iframe"), { srcdoc, onload: () => onload() }));
  })`);
  await openMenu("iframe");
  await pick("Copy Link Text");
  await waitFor("the text to be copied", async () => (await automation.clipboard.readText()) === "quokka");
  const bar = await openFindBar();
  await bar.type("quokka");
  await waitForStatus(bar, "1 of 4");

  const { id } = await describeWindow();
  await automation.windows.blur(id);
  await waitFor("the window to lose focus", async () => !(await describeWindow()).focused);
  await automation.windows.focus(id);
  await waitFor("the window's focus", async () => (await describeWindow()).focused);
  // This key goes to whatever has the focus instead of to a named page, so the step to the second
  // match proves that the bar got it back.
  await application.press("Enter");
  await waitForStatus(bar, "2 of 4");

  // Clicking the root page would normally move the focus there; the bar is expected to take it
  // again.
  await (await user.rootPage()).click(".side-bar");
  await waitFor("the bar's focus", async () => (await describeWindow()).focusedPage === bar.id);
});

test("the find bar follows a resize, stays out of the drag region and closes on a switch", async () => {
  const bar = await openFindBar();
  const { id, content } = await describeWindow();
  const width = content.width - 120;
  await automation.windows.place(id, { ...content, width });
  await waitFor("the bar to reach the corner", async () => {
    const { pages } = await describeWindow();
    // `below` is the searched page's area and `above` the bar's, both relative to the same window.
    const [below, above] = [page, bar].map(({ id }) => pages.find((shown) => shown.id === id)!.area);
    const right = below!.x + below!.width;
    // The bar keeps 12 pixels from the page's right and top edges. For a page at x 200, y 40 and
    // 900 wide, the right edge is 1100, so the bar has to end at 1088 and start at y 52.
    return right <= width && above!.x + above!.width === right - 12 && above!.y === below!.y + 12;
  });
  await waitFor("a clickable top edge", async () => {
    // A missing hit gives undefined, which is not false, so the wait goes on until the point is
    // known to be clickable.
    const hit = await automation.screen.mouse(bar.id, { type: "mouseMove", x: 200, y: 0 });
    return hit?.drags === false;
  });

  await (await user.rootPage()).click('button[aria-label="New tab"]');
  await waitUntilClosed(bar);
});
