/*
 * Builds the text items of the context menu: looking up the selection, correcting a misspelled
 * word, and the edit commands. Each exported function turns the event's parameters into a list of
 * item templates, and the first two return an empty list where they do not apply. Click handlers
 * are wrapped in `withLiveContents`, because the page may be gone by the time the user picks an
 * item.
 */
import type { MenuItemConstructorOptions } from "electron";
import { type TextKey, t } from "../../i18n/translate.shared.ts";
import { toLiteralMenuLabel } from "../../platform/menuLabels.ts";
import { type ContextMenuTarget, withLiveContents } from "./contextMenuTarget.ts";

const LOOK_UP_MAX_LENGTH = 25;
const MAX_DIRECT_SUGGESTIONS = 6;
const MAX_DICTIONARY_WORD_LENGTH = 128;

/**
 * Each name must be both a menu role and a method of `WebContents`, since `editAction` uses it as
 * one or the other.
 */
type EditCommand = "undo" | "redo" | "cut" | "copy" | "paste" | "pasteAndMatchStyle" | "selectAll";

export function createLookUpTemplate({ page, params }: ContextMenuTarget): MenuItemConstructorOptions[] {
  if (process.platform !== "darwin") return [];
  // Spreading the string splits it by code points, so the cut below cannot halve an emoji.
  const characters = [...params.selectionText.replace(/\s+/g, " ").trim()];
  if (characters.length === 0) return [];
  const ellipsis = characters.length > LOOK_UP_MAX_LENGTH ? "…" : "";
  // Escapes after the cut. The other way round, a doubled ampersand would count twice towards the
  // limit and could be split.
  const text = toLiteralMenuLabel(characters.slice(0, LOOK_UP_MAX_LENGTH).join("")) + ellipsis;
  return [
    {
      label: t("contextMenu.lookUp", { text }),
      click: withLiveContents(page, () => page.showDefinitionForSelection()),
    },
    { type: "separator" },
  ];
}

/**
 * Accepts 1 to 128 UTF-16 units without whitespace; the pattern also rejects an empty word.
 */
function isDictionaryWord(word: string): boolean {
  return word.length <= MAX_DICTIONARY_WORD_LENGTH && /^\S+$/.test(word);
}

export function createSpellingSuggestionsTemplate(target: ContextMenuTarget): MenuItemConstructorOptions[] {
  const { page, params } = target;
  const { isEditable, misspelledWord: word, dictionarySuggestions = [] } = params;
  if (!isEditable || !word) return [];

  const items: MenuItemConstructorOptions[] = dictionarySuggestions.map((suggestion) => ({
    label: toLiteralMenuLabel(suggestion),
    click: withLiveContents(page, () => page.replaceMisspelling(suggestion)),
  }));
  // `splice` cuts the list down to its first six items and returns the rest. Eight suggestions
  // leave six in the menu and two for the submenu; six or fewer leave nothing for it.
  const more = items.splice(MAX_DIRECT_SUGGESTIONS);
  if (more.length > 0) items.push({ label: t("contextMenu.moreSpellingSuggestions"), submenu: more });
  if (items.length === 0) items.push({ label: t("contextMenu.noSpellingSuggestions"), enabled: false });

  // Checks the word on the click and not while building, so an implausible word still shows the
  // item, but picking it does nothing.
  const addToDictionary = () => isDictionaryWord(word) && page.session.addWordToSpellCheckerDictionary(word);
  return [
    ...items,
    { type: "separator" },
    { label: t("contextMenu.addToDictionary"), click: withLiveContents(page, addToDictionary) },
    { type: "separator" },
  ];
}

export function createDefaultMenuTemplate({ page, params }: ContextMenuTarget): MenuItemConstructorOptions[] {
  // On macOS the item calls the page's own method, so `enabled` is respected. Elsewhere the role
  // does the work, and the accelerator is passed along. A flag missing from `editFlags` arrives as
  // undefined and falls back to disabled.
  function editAction(
    command: EditCommand,
    labelKey: TextKey,
    accelerator: string,
    enabled = false,
  ): MenuItemConstructorOptions {
    const label = t(labelKey);
    // On macOS the system enables a role item itself, and ignores `enabled`.
    return process.platform === "darwin"
      ? { label, enabled, click: withLiveContents(page, () => page[command]()) }
      : { label, enabled, role: command, accelerator };
  }

  const { canUndo, canRedo, canCut, canCopy, canPaste, canSelectAll } = params.editFlags;
  // Selected text is enough to enable Copy, even if the page reports that it cannot copy.
  const hasTextToCopy = canCopy || params.selectionText !== "";
  const copy = editAction("copy", "contextMenu.copy", "CommandOrControl+C", hasTextToCopy);
  const selectAll = editAction("selectAll", "contextMenu.selectAll", "CommandOrControl+A", canSelectAll);
  if (!params.isEditable) return [copy, selectAll];

  const redoKeys = process.platform === "win32" ? "Control+Y" : "CommandOrControl+Shift+Z";
  return [
    editAction("undo", "contextMenu.undo", "CommandOrControl+Z", canUndo),
    editAction("redo", "contextMenu.redo", redoKeys, canRedo),
    { type: "separator" },
    editAction("cut", "contextMenu.cut", "CommandOrControl+X", canCut),
    copy,
    editAction("paste", "contextMenu.paste", "CommandOrControl+V", canPaste),
    editAction("pasteAndMatchStyle", "contextMenu.pasteAsPlainText", "CommandOrControl+Shift+V", canPaste),
    selectAll,
  ];
}
