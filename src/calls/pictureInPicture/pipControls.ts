/*
 * Serves the messages by which a picture-in-picture document moves, resizes, minimizes or leaves
 * its window. Each window control first turns the sending page into its window, and an unknown
 * sender gets a failure reply or no effect. Layout is not stored: it is read from the current
 * bounds, so a resize by hand counts as well. A drag is the one control with state, an anchor kept
 * between its phases.
 */
import { BrowserWindow, type Rectangle, screen, type WebContents } from "electron";
import type { DesktopIpcResult } from "../../ipc/contracts.shared.ts";
import { handle, handleOneWay, mainFrameOnly } from "../../ipc/handle.ts";
import { isMainFrame } from "../../ipc/pageSecurity.ts";
import { combineUndos, type Undo } from "../../lang/undo.shared.ts";
import { isRootWindowInTerminalDrain } from "../../lifecycle/closeGate.ts";
import { placeWindow } from "../../rootWindow/placeWindow.ts";
import { getRootWindow } from "../../rootWindow/rootWindow.ts";
import { revealWindow } from "../../rootWindow/visibility.ts";
import { selectWorkspaceTab } from "../../serverView/serverReferences.ts";
import { countPipPress } from "../../workspaceContents/mediaControlInput.ts";
import {
  getServerReferenceByWebContentsId,
  getTabIdByWebContentsId,
} from "../../workspaceContents/workspaceContents.ts";
import { getPipTargetBounds } from "./pipBounds.ts";
import { getOtherPipLayout, getPipLayout, type PipLayout } from "./pipProtocol.shared.ts";
import { findPipOpener, isPipWindow } from "./pipRegistry.ts";
import { isPipMinimizeRestorable } from "./pipWindow.ts";

/* Controls that a picture-in-picture window's document has over its window. */

type LayoutReply = DesktopIpcResult<"pip/set-layout">;

/** The window's size, and its position relative to the cursor, at the start of a drag. */
const pipDragAnchors = new WeakMap<BrowserWindow, Rectangle>();

export function registerPipIpcHandlers(): Undo {
  // Each handler accepts messages from the page's main frame only. The press handler passes its
  // own test for this.
  return combineUndos(
    handle(
      "pip/get-state",
      (page) => {
        const window = getPipWindowForSender(page);
        // Without a window, the reply still needs a layout, so it names "horizontal" beside the
        // failure.
        return {
          success: window !== undefined,
          layout: window ? getPipLayout(window.getBounds()) : "horizontal",
        };
      },
      mainFrameOnly,
    ),
    handle("pip/minimize", (page) => ({ success: minimize(getPipWindowForSender(page)) }), mainFrameOnly),
    handle(
      "pip/toggle-layout",
      (page): LayoutReply => {
        const window = getPipWindowForSender(page);
        if (!window) return { success: false, layout: "horizontal" };
        return applyLayout(window, getOtherPipLayout(getPipLayout(window.getBounds())));
      },
      mainFrameOnly,
    ),
    handle(
      "pip/set-layout",
      (page, layout) => {
        const window = getPipWindowForSender(page);
        return window ? applyLayout(window, layout) : { success: false, layout };
      },
      mainFrameOnly,
    ),
    handle(
      "pip/expand",
      async (page) => ({ success: await expand(getPipWindowForSender(page)) }),
      mainFrameOnly,
    ),
    handle(
      "pip/window-drag",
      (page, phase) => dragPipWindow(getPipWindowForSender(page), phase),
      mainFrameOnly,
    ),
    handleOneWay(
      "pip/press",
      ({ sender }) => countPipPress(sender),
      ({ sender, senderFrame }) => isMainFrame(senderFrame, sender),
    ),
  );
}

/** Returns the window if the page is its own document, and not a view inside it. */
function getPipWindowForSender(page: WebContents): BrowserWindow | undefined {
  const window = BrowserWindow.fromWebContents(page);
  return window?.webContents === page && isPipWindow(window) ? window : undefined;
}

function minimize(window: BrowserWindow | undefined): boolean {
  // Refuses where a minimized window could not be brought back, the same condition that sets the
  // window's minimizable option.
  if (!window || !isPipMinimizeRestorable()) return false;
  window.minimize();
  return true;
}

function applyLayout(window: BrowserWindow, layout: PipLayout): LayoutReply {
  const bounds = window.getBounds();
  // Uses the display that the window overlaps most now, which may differ from the one where it
  // opened.
  window.setBounds(getPipTargetBounds(bounds, layout, screen.getDisplayMatching(bounds).workArea));
  return { success: true, layout };
}

/** The page only reports the phases. Its own coordinates would lag behind the window that moves under them. */
function dragPipWindow(window: BrowserWindow | undefined, phase: "start" | "move" | "end"): void {
  if (!window) return;
  const cursor = screen.getCursorScreenPoint();
  const anchor = pipDragAnchors.get(window);
  if (phase === "start") {
    const { x, y, width, height } = window.getBounds();
    // With the window at x 1000 and the cursor at 1040, the anchor's x is -40. When the cursor
    // reaches 1100, the window goes to 1060. The size is kept too, so each move sets the size from
    // the start of the drag.
    pipDragAnchors.set(window, { x: x - cursor.x, y: y - cursor.y, width, height });
  } else if (phase === "end") {
    pipDragAnchors.delete(window);
  } else if (anchor) {
    // A move without a start, or after the end, has no anchor and does nothing.
    placeWindow(window, { ...anchor, x: cursor.x + anchor.x, y: cursor.y + anchor.y });
  }
}

/** Returns the user to the tab that opened the window. */
async function expand(window: BrowserWindow | undefined): Promise<boolean> {
  if (!window) return false;
  const rootWindow = await getRootWindow();
  // Either window may have gone, or quitting may have begun, during the wait above.
  if (rootWindow.isDestroyed() || window.isDestroyed() || isRootWindowInTerminalDrain()) return false;
  const opener = findPipOpener(window);
  const serverUrl = opener && getServerReferenceByWebContentsId(opener.id);
  const tabId = opener && getTabIdByWebContentsId(opener.id);
  // If the opener or its tab can no longer be found, the root window is still revealed and this
  // window still closes.
  if (serverUrl && tabId) selectWorkspaceTab(serverUrl, tabId);
  revealWindow(rootWindow);
  // Tested again because showing the opener's tab can already retire a window that opened
  // automatically.
  if (!window.isDestroyed()) window.close();
  return true;
}
