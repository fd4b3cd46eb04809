/*
 * Checks the context menu of a page by building it from made-up click parameters and comparing a
 * one-line rendering of its items, or by clicking an item and reading what reached the clipboard,
 * the dictionary or the shell controls. `setUp` loads a page, sets the platform for one test and
 * hands out `build` and `pick`, which call the menu factory directly. Only the last test goes
 * through the installed event listener, because the check for a dialog sits there and not in the
 * factory.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { type ContextMenuParams, clipboard, type Menu } from "electron";
import { controls } from "../../../runtime/shell/controls.ts";
import { setOverlayVisible } from "../../rootWindow/overlay/overlayView.ts";
import { setIsDeveloperModeEnabled } from "../../state/settings/settings.shared.ts";
import { host, mountLoaded, settle } from "../../testing/testViews.ts";
import { createPopupMenuForServerView, installWorkspaceContextMenu } from "./pageContextMenu.ts";

/**
 * The base for each set of parameters. Tests spread their own values over it one level deep, so a
 * test that passes `editFlags` would replace the whole object and lose `canSelectAll`.
 */
const NOTHING = {
  selectionText: "",
  linkURL: "",
  linkText: "",
  srcURL: "",
  editFlags: { canSelectAll: true },
};
/**
 * Parentheses mark a disabled item, as `describe` renders it. Copy is disabled here because
 * nothing is selected and `canCopy` is not set.
 */
const PLAIN = "(&Copy) | Select &All | - | Find in Page…";
const FIELD =
  "(&Undo) | (&Redo) | - | (Cu&t) | (&Copy) | (&Paste) | (Paste as Plain Text) | " +
  "Select &All | - | Find in Page…";
const MISSPELLED = { isEditable: true, misspelledWord: "wrod" };

/**
 * Turns a menu into one comparable string. A submenu is rendered by recursion in brackets, so two
 * surplus suggestions read as `More Spelling Suggestions [g | h]`.
 */
function describe({ items }: Menu): string {
  const labels = items.map(({ type, label, enabled, submenu }) => {
    if (type === "separator") return "-";
    if (submenu) return `${label} [${describe(submenu)}]`;
    return enabled ? label : `(${label})`;
  });
  return labels.join(" | ");
}

async function setUp(t: TestContext, platform = "linux") {
  const page = await mountLoaded();
  const original = process.platform;
  // The templates read `process.platform` on each call, so it has to be set before `build` runs.
  // The change affects the whole process, hence the restoring in `after`.
  Object.defineProperty(process, "platform", { value: platform });
  t.after(() => Object.defineProperty(process, "platform", { value: original }));
  const build = (params: Partial<ContextMenuParams>) =>
    createPopupMenuForServerView(host, page.contents, { ...NOTHING, ...params } as ContextMenuParams);
  // Finds the item by its exact label at the top level, and throws if there is none. Waits after
  // the click, because a handler may start work that finishes later.
  async function pick(params: Partial<ContextMenuParams>, label: string): Promise<void> {
    build(params)
      .items.find((item) => item.label === label)!
      .click();
    await settle();
  }
  return { page, build, pick };
}

test("lists the items for what lies under the pointer", async (t) => {
  const { build } = await setUp(t);
  const image = (srcURL: string, hasImageContents = true) =>
    ({ mediaType: "image", srcURL, hasImageContents }) as const;
  // A misspelled word alone changes nothing, since suggestions need an editable field as well.
  // With the eight suggestions "R&D" and b to h, six stay in the menu and g and h move to the
  // submenu; the ampersand is doubled so that it is not taken for a mnemonic.
  const cases: [Partial<ContextMenuParams>, string][] = [
    [{}, PLAIN],
    [{ selectionText: "text" }, "&Copy | Select &All | - | Find in Page…"],
    [{ misspelledWord: "wrod" }, PLAIN],
    [MISSPELLED, `(No suggestions) | - | Add to Dictionary | - | ${FIELD}`],
    [
      { ...MISSPELLED, dictionarySuggestions: ["R&D", ..."bcdefgh"] },
      `R&&D | b | c | d | e | f | More Spelling Suggestions [g | h] | - | Add to Dictionary | - | ${FIELD}`,
    ],
    [image("data:image/png,", false), PLAIN],
    [image("data:image/png,"), `Copy Image | - | ${PLAIN}`],
    [image("blob:https://a.example/1"), `Save Image As… | Copy Image | - | ${PLAIN}`],
    [
      image("HTTPS://a.example/a.png"),
      `Open Image in New Tab | Save Image As… | Copy Image | Copy Image Address | - | ${PLAIN}`,
    ],
    [
      { linkURL: "https://a.example/" },
      `Open Link in New Tab | Open Link in Browser | (Copy Link Text) | Copy Link Address | - | ${PLAIN}`,
    ],
  ];
  for (const [params, expected] of cases) assert.equal(describe(build(params)), expected);

  // The setting is shared state, so it is switched on only after the table of cases has run, and
  // off again for the tests that follow.
  setIsDeveloperModeEnabled(true);
  t.after(() => setIsDeveloperModeEnabled(false));
  assert.equal(describe(build({})), `${PLAIN} | - | Inspect Element`);
});

test("on macOS, offers to look up the selection, cut at 25 code points", async (t) => {
  const { build } = await setUp(t, "darwin");
  // Each emoji takes two UTF-16 units, so a cut by string length would come after 12 of them and
  // split the next. Exactly 25 fit without an ellipsis, and the 26th is replaced by one. A
  // selection of mere whitespace gives no look-up item, which leaves Copy in the first place.
  for (const [selectionText, label] of [
    [" \n ", "&Copy"],
    [" salt\n & pepper ", "Look Up “salt && pepper”"],
    ["🙂".repeat(25), `Look Up “${"🙂".repeat(25)}”`],
    ["🙂".repeat(26), `Look Up “${"🙂".repeat(25)}…”`],
  ]) {
    assert.equal(build({ selectionText }).items[0]!.label, label);
  }
});

test("adds only a plausible word to the dictionary", async (t) => {
  const { page, pick } = await setUp(t);
  // The item is offered for all three words, and the check happens on the click. The second word
  // is one character over the limit of 128.
  for (const misspelledWord of ["two words", "a".repeat(129), "wrod"]) {
    await pick({ isEditable: true, misspelledWord }, "Add to Dictionary");
  }
  assert.deepEqual(await page.contents.session.listWordsInSpellCheckerDictionary(), ["wrod"]);
});

test("bookmarks a link without text under its URL, and opens no forbidden scheme", async (t) => {
  const { pick } = await setUp(t);
  const url = "file:///etc/passwd";
  // A `file:` link must neither reach the system shell nor raise a message box, which the last
  // assertion reads from the controls.
  await pick({ linkURL: url }, "Open Link in Browser");
  await pick({ linkURL: url }, "Copy Link Address");
  // `linkText` is empty in the base parameters, so the bookmark takes the URL as its title too.
  const [item] = await clipboard.read();
  assert.deepEqual(await item!.getType("electron application/bookmark"), { title: url, url });
  assert.deepEqual([controls.systemShell.readOpenedUrls(), controls.messageBoxes.list()], [[], []]);
});

test("leaves alone a page that was destroyed while its menu was open", async (t) => {
  const { page, build } = await setUp(t);
  const replace = t.mock.method(page.contents, "replaceMisspelling").mock;
  // The menu has to be built while the page still exists. The click comes after `destroy()`, as
  // when a page closes under an open menu.
  const menu = build({ ...MISSPELLED, dictionarySuggestions: ["word"] });
  page.destroy();
  menu.items[0]!.click();
  assert.equal(replace.callCount(), 0);
});

test("shows no menu under a dialog", async (t) => {
  const { page } = await setUp(t);
  installWorkspaceContextMenu(page.contents, host);
  // The covered case goes first, so no menu opened by the other case can be there when it is
  // checked.
  for (const isCovered of [true, false]) {
    setOverlayVisible(isCovered);
    page.contents.emit("context-menu", { preventDefault() {} }, NOTHING);
    assert.equal(controls.menus.readOpen() === undefined, isCovered);
  }
});
