import type { BrowserWindow, WebContents } from "electron";
import { isModalOverlayBlockingInput } from "../../rootWindow/overlay/overlayView.ts";
import { isActiveWorkspaceTabContents } from "../../workspaceContents/workspaceContents.ts";
import { warnOnFailure } from "../views/log.ts";

/**
 * A window that comes to the front gives the keyboard to its own page. Whoever wrote in a workspace before goes on
 * writing there. Returns what notes that a workspace's page has the keyboard.
 */
export function installWorkspaceFocusRestoreOnActivation(window: BrowserWindow): (page: WebContents) => void {
  let holder: WebContents | undefined;
  let holderWhenLeft: WebContents | undefined;
  window.webContents.on("focus", () => {
    holder = undefined;
  });
  window.on("blur", () => {
    holderWhenLeft = holder;
  });
  window.on("focus", () => {
    const page = holderWhenLeft;
    holderWhenLeft = undefined;
    if (!page || !isActiveWorkspaceTabContents(page) || isModalOverlayBlockingInput()) return;
    warnOnFailure("[serverView] could not restore workspace focus", () => page.focus());
  });
  return (page) => {
    holder = page;
  };
}
