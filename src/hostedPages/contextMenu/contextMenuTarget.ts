import type { BrowserWindow, ContextMenuParams, WebContents } from "electron";
import { createLogger } from "../../logging/logger.shared.ts";
import { sanitizeErrorForLog } from "../../logging/scrubbing.shared.ts";

const logger = createLogger("serverView/popupMenu");

/** The hosted page that a context menu was requested for, and what lies under the pointer. */
export interface ContextMenuTarget {
  readonly rootWindow: BrowserWindow;
  readonly page: WebContents;
  readonly params: ContextMenuParams;
}

/** Returns a click handler that logs `warning` if `action` throws or rejects. */
export function withWarning(warning: string, action: () => unknown): () => Promise<void> {
  return async () => {
    try {
      await action();
    } catch (error) {
      logger.warn(warning, sanitizeErrorForLog(error));
    }
  };
}

/** Returns a click handler that acts on the page, unless the page was destroyed while the menu was open. */
export function withLiveContents(page: WebContents, action: () => unknown): () => Promise<void> {
  return withWarning("Context menu target became unavailable", () => page.isDestroyed() || action());
}
