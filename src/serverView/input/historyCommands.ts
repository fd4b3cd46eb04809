import type { BrowserWindow, WebContents } from "electron";
import { isModalOverlayBlockingInput } from "../../rootWindow/overlay/overlayView.ts";
import { confirmWorkspaceDocumentDisruption } from "../../workspaceContents/disruptionGuard.ts";
import { leaveDocument } from "../../workspaceContents/pageConsent.ts";
import {
  getActiveWorkspaceTabContents,
  isActiveWorkspaceTabContents,
} from "../../workspaceContents/workspaceContents.ts";

/** Applies the mouse's or keyboard's back and forward buttons ('app-command') to the active tab. */
export function followHistoryCommands(window: BrowserWindow): void {
  window.on("app-command", (_event, command) => {
    const page = getActiveWorkspaceTabContents();
    if (page && command === "browser-backward") void step(window, page, "Back");
    if (page && command === "browser-forward") void step(window, page, "Forward");
  });
}

async function step(window: BrowserWindow, page: WebContents, direction: "Back" | "Forward"): Promise<void> {
  const isPossible = () =>
    isActiveWorkspaceTabContents(page) &&
    !isModalOverlayBlockingInput() &&
    page.navigationHistory[`canGo${direction}`]();
  if (!isPossible()) return;
  const isConfirmed = await confirmWorkspaceDocumentDisruption("navigate", page, window);
  if (!isConfirmed) return;
  leaveDocument(page, "navigate", () => {
    if (isPossible()) page.navigationHistory[`go${direction}`]();
  });
}
