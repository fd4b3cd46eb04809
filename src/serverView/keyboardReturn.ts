import type { BrowserWindow } from "electron";
import type { ViewIdentity } from "./viewKey.shared.ts";
import { focusServerWebContentsView, onWorkspaceViewAdded } from "./workspaceViews.ts";

/**
 * A window that comes to the front gives the keyboard to its own page. Whoever wrote in a workspace before goes on
 * writing there. Returns the undo.
 */
export function returnKeyboardToWorkspace(window: BrowserWindow): () => void {
  let holder: ViewIdentity | undefined;
  let holderWhenLeft: ViewIdentity | undefined;
  const remember = () => {
    holderWhenLeft = holder;
  };
  const giveBack = () => {
    if (holderWhenLeft) focusServerWebContentsView(holderWhenLeft);
  };
  window.webContents.on("focus", () => {
    holder = undefined;
  });
  window.on("blur", remember);
  window.on("focus", giveBack);
  const stopWatchingViews = onWorkspaceViewAdded((contents, view) => {
    contents.on("focus", () => {
      holder = view;
    });
  });
  return () => {
    stopWatchingViews();
    window.removeListener("blur", remember);
    window.removeListener("focus", giveBack);
  };
}
