/**
 * Finds text by calling the browser's own search repeatedly, and keeps each match as a range that
 * is painted through CSS highlights. `search` fills the shared `matches`, `activateMatch` picks
 * one of them by index, and `stopSearch` clears everything. The limit bounds the loop on pages
 * with very many matches.
 */
const MAX_MATCHES = 5000;

const style = new CSSStyleSheet();
style.replaceSync(`
  ::highlight(find-match) { background: #ffff00; color: #000000 }
  ::highlight(find-active) { background: #ff9632; color: #000000 }`);

let matches: Range[] = [];
let active: Range | undefined;

/** `window.find` uses Chromium's own matching, but reveals each match only by selecting it. */
const findNext = (text: string, matchCase: boolean) =>
  (window as unknown as { find(text: string, matchCase: boolean): boolean }).find(text, matchCase);

export function search(text: string, matchCase: boolean): number {
  // Also clears the selection, from which `window.find` would otherwise continue.
  stopSearch(false);
  const selection = getSelection();
  // A frame that is not rendered has no selection.
  if (!selection) return 0;
  // Each match found may scroll the page, so the position is restored after the loop.
  const { scrollX, scrollY } = window;
  while (matches.length < MAX_MATCHES && findNext(text, matchCase)) {
    matches.push(selection.rangeCount > 0 ? selection.getRangeAt(0).cloneRange() : new Range());
  }
  selection.removeAllRanges();
  scrollTo({ left: scrollX, top: scrollY, behavior: "instant" });
  document.adoptedStyleSheets.push(style);
  CSS.highlights.set("find-match", new Highlight(...matches));
  return matches.length;
}

export function activateMatch(index: number): void {
  active = matches[index];
  // An index outside `matches` leaves this highlight empty and scrolls nowhere.
  CSS.highlights.set("find-active", new Highlight(...(active ? [active] : [])));
  if (!active) return;
  const { startContainer, startOffset } = active;
  // A match inside a text field is reported as a position before that field.
  const node = startContainer.childNodes[startOffset] ?? startContainer;
  (node instanceof Element ? node : node.parentElement)?.scrollIntoView({ block: "nearest" });
}

export function stopSearch(keepSelection: boolean): void {
  // When the selection is kept, an active match replaces it; without one, the user's own selection
  // stays.
  if (active || !keepSelection) getSelection()?.removeAllRanges();
  if (active && keepSelection) getSelection()?.addRange(active);
  CSS.highlights.delete("find-match");
  CSS.highlights.delete("find-active");
  document.adoptedStyleSheets = document.adoptedStyleSheets.filter((sheet) => sheet !== style);
  matches = [];
  active = undefined;
}
