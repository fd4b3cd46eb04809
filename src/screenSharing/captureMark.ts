import type { WebContents } from "electron";
import type { Undo } from "../lang/undo.shared.ts";
import {
  clearServerWebContentsMediaSensitive,
  markServerWebContentsMediaSensitive,
} from "../workspaceContents/mediaOwnership.ts";

const holdCounts = new WeakMap<WebContents, number>();

/**
 * Marks a hosted page as capturing, so that it is neither discarded nor left without a question. The mark
 * stays until every hold on the page has been released.
 */
export function holdCaptureMark(contents: WebContents): Undo {
  holdCounts.set(contents, (holdCounts.get(contents) ?? 0) + 1);
  // Repeated for each hold, because a page loses its marks with its document.
  markServerWebContentsMediaSensitive(contents, "screen-share");
  let isHeld = true;
  return () => {
    if (!isHeld) return;
    isHeld = false;
    const count = holdCounts.get(contents)! - 1;
    holdCounts.set(contents, count);
    if (count === 0) clearServerWebContentsMediaSensitive(contents, "screen-share");
  };
}
