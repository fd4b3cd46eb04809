import type { WebContents } from "electron";
import type { Undo } from "../lang/undo.shared.ts";

/* Hosted pages that something outside them still needs, such as a popup or a sign-in in the browser. */

const holdsByPage = new WeakMap<WebContents, Set<symbol>>();

/** Keeps an idle page from being discarded until this hold and all others are released. */
export function keepPage(contents: WebContents): Undo {
  const holds = holdsByPage.get(contents) ?? new Set();
  holdsByPage.set(contents, holds);
  const hold = Symbol();
  holds.add(hold);
  return () => void holds.delete(hold);
}

export function isPageKept(contents: WebContents): boolean {
  return (holdsByPage.get(contents)?.size ?? 0) > 0;
}
