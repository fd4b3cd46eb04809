import type { BrowserWindow, WebContents } from "electron";
import { handleOneWay } from "../../ipc/handle.ts";
import { isMainFrame } from "../../ipc/pageSecurity.ts";
import { listenTo } from "../../lang/listenTo.ts";
import { isRecent } from "../../lang/time.shared.ts";
import { combineUndos, type Undo } from "../../lang/undo.shared.ts";
import { isModalOverlayBlockingInput } from "../../rootWindow/overlay/overlayView.ts";
import { confirmWorkspaceDocumentDisruption } from "../../workspaceContents/disruptionGuard.ts";
import { leaveDocument } from "../../workspaceContents/pageConsent.ts";
import {
  getActiveWorkspaceTabContents,
  isActiveWorkspaceTabContents,
} from "../../workspaceContents/workspaceContents.ts";

type Direction = "Back" | "Forward";

const APP_COMMANDS: Readonly<Record<string, Direction>> = {
  "browser-backward": "Back",
  "browser-forward": "Forward",
};

/** How long after an 'app-command' the page may report the same press. */
const REPEATED_REPORT_MS = 1000;

/**
 * Applies the back and forward buttons of mice and keyboards to the active tab. Keyboards and, on Linux, mice send
 * 'app-command'. On macOS only the page sees a mouse's buttons. On Windows both may report one press.
 */
export function followHistoryCommands(window: BrowserWindow): Undo {
  let lastCommandAt = 0;
  const events = listenTo(window);
  events.on("app-command", (_event, command) => {
    const direction = APP_COMMANDS[command];
    if (!direction) return;
    lastCommandAt = Date.now();
    void stepHistory(window, direction);
  });
  return combineUndos(
    events.stop,
    handleOneWay(
      "workspace-view/history-button",
      (_event, direction) => {
        if (isRecent(lastCommandAt, REPEATED_REPORT_MS)) return;
        void stepHistory(window, direction === "back" ? "Back" : "Forward");
      },
      ({ sender, senderFrame }) => isMainFrame(senderFrame, sender) && isActiveWorkspaceTabContents(sender),
    ),
  );
}

/**
 * Goes one page back or forward, after asking about work that would be lost. `findPage` returns the page to act on,
 * by default the visible one.
 */
export async function stepHistory(
  window: BrowserWindow,
  direction: Direction,
  findPage: () => WebContents | null | undefined = getActiveWorkspaceTabContents,
): Promise<void> {
  const page = findPage();
  if (!page) return;
  const isPossible = () =>
    findPage() === page && !isModalOverlayBlockingInput() && page.navigationHistory[`canGo${direction}`]();
  if (!isPossible()) return;
  const isConfirmed = await confirmWorkspaceDocumentDisruption("navigate", page, window);
  if (!isConfirmed) return;
  leaveDocument(page, "navigate", () => {
    if (isPossible()) page.navigationHistory[`go${direction}`]();
  });
}
