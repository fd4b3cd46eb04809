import type { BrowserWindow, WebContents } from "electron";
import { isModalOverlayBlockingInput } from "../../rootWindow/overlay/overlayView.ts";
import { noteFocusBeneathOverlay } from "../../workspaceContents/focusReturn.ts";
import { isActiveWorkspaceTabContents } from "../../workspaceContents/workspaceContents.ts";
import { warnOnFailure } from "../views/log.ts";

/**
 * Activating the window focuses the root page. This moves focus back to the hosted page that had it when the
 * window was blurred, unless `isCovered`. Returns a function to call whenever a hosted page gains focus.
 */
export function installWorkspaceFocusRestoreOnActivation(
  window: BrowserWindow,
  isCovered = () => false,
): (page: WebContents) => void {
  let focusedPage: WebContents | undefined;
  let focusedPageAtBlur: WebContents | undefined;
  window.webContents.on("focus", () => {
    focusedPage = undefined;
  });
  window.on("blur", () => {
    focusedPageAtBlur = focusedPage;
  });
  window.on("focus", () => {
    const page = focusedPageAtBlur;
    focusedPageAtBlur = undefined;
    if (!page || !isActiveWorkspaceTabContents(page) || isCovered()) return;
    if (isModalOverlayBlockingInput()) return noteFocusBeneathOverlay(window, page);
    warnOnFailure("[serverView] could not restore workspace focus", () => page.focus());
  });
  return (page) => {
    focusedPage = page;
  };
}
