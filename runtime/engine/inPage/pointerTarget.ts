/*
 * Reads what lies under a point and what is selected, to describe a click to the caller. The
 * element comes from the coordinates, but the selection and the word come from the focused field
 * or the document's selection, so the caret must already be at the point for them to match.
 */
import type { PointDescription } from "../scripting/pageTools.shared.ts";

type TextField = HTMLInputElement | HTMLTextAreaElement;

function findElementAt(x: number, y: number): Element | null {
  let element = document.elementFromPoint(x, y);
  while (element?.shadowRoot) {
    const inner = element.shadowRoot.elementFromPoint(x, y);
    // `elementFromPoint` on the document stops at a shadow host, so the loop descends root by
    // root. It ends when a root has nothing at the point or returns the same element, which would
    // otherwise repeat forever.
    if (!inner || inner === element) break;
    element = inner;
  }
  return element;
}

function getFocusedField(): TextField | undefined {
  const element = document.activeElement;
  const isField = element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement;
  // `selectionStart` is null for inputs without a text selection, such as checkboxes. Leaving
  // those out lets callers use the offsets without a null check.
  return isField && element.selectionStart !== null ? element : undefined;
}

export function readSelection(): string {
  const field = getFocusedField();
  if (!field) return String(getSelection());
  // A password's selected text is withheld, so `describePoint` also reports that it cannot be cut
  // or copied.
  return field.type === "password" ? "" : field.value.slice(field.selectionStart!, field.selectionEnd!);
}

/** A right click has already moved the caret to the pointer. */
function findWordAtCaret(): { text: string; select(): void } | undefined {
  const field = getFocusedField();
  const selection = getSelection();
  const node = selection?.anchorNode;
  const text = field ? field.value : node instanceof Text ? node.data : "";
  const caret = field ? field.selectionStart! : (selection?.anchorOffset ?? 0);
  const segments = new Intl.Segmenter(undefined, { granularity: "word" }).segment(text);
  // A caret at a word's end belongs to the next segment, so the position before it is tried too.
  // In "red car", caret 3 finds the space and then "red" at 2; caret 7 is past the end and finds
  // "car" at 6.
  const word = [segments.containing(caret), segments.containing(caret - 1)].find((part) => part?.isWordLike);
  if (!word) return undefined;
  const [start, end] = [word.index, word.index + word.segment.length];
  return {
    text: word.segment,
    select: () =>
      field ? field.setSelectionRange(start, end) : selection!.setBaseAndExtent(node!, start, node!, end),
  };
}

export function selectWord(): void {
  findWordAtCaret()?.select();
}

export function describePoint(x: number, y: number): PointDescription {
  const element = findElementAt(x, y);
  const image = element instanceof HTMLImageElement ? element : undefined;
  const link = element?.closest<HTMLAnchorElement>("a[href]");
  const isEditable = element?.matches(":read-write") ?? false;
  // The word is given only where the spelling is checked, and never for a password field.
  const isSpellChecked =
    isEditable && (element as HTMLElement).spellcheck && !element!.matches("[type=password]");
  const selectionText = readSelection();
  return {
    selectionText,
    isEditable,
    word: (isSpellChecked && findWordAtCaret()?.text) || "",
    mediaType: image ? "image" : "none",
    srcURL: image?.currentSrc ?? "",
    hasImageContents: image !== undefined && image.naturalWidth > 0,
    linkURL: link?.href ?? "",
    linkText: link?.innerText ?? "",
    editFlags: {
      canUndo: document.queryCommandEnabled("undo"),
      canRedo: document.queryCommandEnabled("redo"),
      // `queryCommandEnabled` says whether a script may use the clipboard, which is another question.
      canCut: isEditable && selectionText !== "",
      canCopy: selectionText !== "",
      canPaste: isEditable,
      canDelete: isEditable && selectionText !== "",
      canSelectAll: document.queryCommandEnabled("selectAll"),
    },
  };
}

/**
 * Gives a data URL of the image at its natural size, or its address if the pixels may not be read.
 * The result is undefined if there is no image at the point or it has no width, as before it
 * loads.
 */
export function readImage(x: number, y: number): string | undefined {
  const image = findElementAt(x, y);
  if (!(image instanceof HTMLImageElement) || image.naturalWidth === 0) return undefined;
  const size = { width: image.naturalWidth, height: image.naturalHeight };
  const canvas = Object.assign(document.createElement("canvas"), size);
  canvas.getContext("2d")!.drawImage(image, 0, 0);
  try {
    return canvas.toDataURL();
  } catch {
    // A cross-origin image taints the canvas.
    return image.currentSrc;
  }
}
