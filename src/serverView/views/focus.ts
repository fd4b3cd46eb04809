import type { BrowserWindow } from "electron";
import { listenTo } from "../../lang/listenTo.ts";
import { combineUndos, type Undo } from "../../lang/undo.shared.ts";
import { getHostWindow } from "../../rootWindow/hostWindow.ts";
import { isModalOverlayBlockingInput } from "../../rootWindow/overlay/overlayView.ts";
import type { ViewIdentity } from "../../servers/viewKey.shared.ts";
import { noteFocusBeneathOverlay } from "../../workspaceContents/focusReturn.ts";
import { subscribeActiveWorkspaceChange } from "../../workspaceContents/workspaceContents.ts";
import { warnOnFailure } from "./log.ts";
import { getLiveEntry, isActiveEntry, isLiveEntry, type WorkspaceViewEntry } from "./registry.ts";

let dropDeferredFocus: Undo | undefined;

/**
 * Focusing a page also activates its window, so this is deferred while the window is not focused. While a dialog
 * is open, it is deferred until that closes.
 */
export function focusServerWebContentsView(identity: ViewIdentity): void {
  const entry = getLiveEntry(identity);
  if (!entry) return;
  if (!deferFocusIfHostIsUnfocused(entry)) {
    // The window may lose the focus before this runs.
    setImmediate(() => deferFocusIfHostIsUnfocused(entry) || focusIfShown(entry));
  }
}

/** Called when no view is shown. Key presses would otherwise go to a hidden view, or nowhere. */
export function focusHostPage(): void {
  const host = getHostWindow();
  if (!host?.isFocused() || isModalOverlayBlockingInput()) return;
  warnOnFailure("[wcv] failed to focus the root window's page", () => host.webContents.focus());
}

function deferFocusIfHostIsUnfocused(entry: WorkspaceViewEntry): boolean {
  const host = getHostWindow();
  if (!host || host.isFocused()) return false;
  deferFocusUntilHostFocus(host, entry);
  return true;
}

function deferFocusUntilHostFocus(host: BrowserWindow, entry: WorkspaceViewEntry): void {
  if (!isActiveEntry(entry)) return;
  dropDeferredFocus?.();
  const window = listenTo(host);
  const drop: Undo = combineUndos(
    window.stop,
    subscribeActiveWorkspaceChange(() => drop()),
  );
  dropDeferredFocus = drop;
  window.once("closed", drop);
  window.once("focus", () => {
    drop();
    if (getHostWindow()?.isFocused()) focusIfShown(entry);
  });
}

function focusIfShown(entry: WorkspaceViewEntry): void {
  const host = getHostWindow();
  if (!host || !isLiveEntry(entry) || !isActiveEntry(entry)) return;
  if (isModalOverlayBlockingInput()) noteFocusBeneathOverlay(host, entry.webContents);
  else warnOnFailure("[wcv] failed to restore workspace focus", () => entry.webContents.focus());
}
