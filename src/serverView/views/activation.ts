/*
 * Decides which workspace view is visible, on top and able to take the focus. Showing a view first
 * settles the stacking order, then sets the active key and updates the visibility and paint policy
 * of all live views. Focus requests are checked against that active key, so a view has to be
 * activated before it can be focused.
 */
import { noteActiveWorkspaceContents } from "../../rootWindow/launchSplash/launchSplashView.ts";
import { requestPageFocus, returnPageFocus } from "../../rootWindow/pageFocus.ts";
import { getLiveRootWindow } from "../../rootWindow/rootWindow.ts";
import { buildViewKey, type ViewIdentity } from "../../servers/viewKey.shared.ts";
import { setActiveKey } from "../../workspaceContents/workspaceContents.ts";
import {
  closeWorkspaceFindBarUnlessFor,
  getLastFocusedPage,
  raiseWorkspaceFindBarFor,
} from "../findBar/findInPage.ts";
import { noteWantedRecovery } from "./loading/recoveryState.ts";
import { warnOnFailure } from "./log.ts";
import { applyViewPaintPolicy } from "./paintPolicy.ts";
import { isTopmostWorkspaceView, raiseCoversAboveWorkspaces } from "./placement/stacking.ts";
import { getLiveEntries, getLiveEntry, isActiveEntry, type WorkspaceViewEntry } from "./registry.ts";

/** Shows this view and hides all others. A view awaiting recovery is shown once it is recreated. */
export function setActiveServerWebContentsView(identity: ViewIdentity): void {
  const host = getLiveRootWindow();
  if (!host) return;
  // Noted before the lookup, because a view that awaits recovery has no live entry and the
  // function ends below.
  noteWantedRecovery(buildViewKey(identity));
  const entry = getLiveEntry(identity);
  if (!entry) return;

  entry.discardGeneration += 1;
  // Has to be read before `showOnly` sets the new active key. Activating the view that is already
  // shown leaves `replacedView` as it was.
  const shown = getLiveEntries().find(isActiveEntry);
  if (shown && shown !== entry) entry.replacedView = { serverId: shown.serverId, tabId: shown.tabId };
  if (!isTopmostWorkspaceView(host, entry.view)) {
    // `addChildView` moves an existing child to the top.
    warnOnFailure("Failed to bring webContents view to top", () => host.contentView.addChildView(entry.view));
    raiseWorkspaceFindBarFor(entry.webContents);
  }
  // A view just moved to the top would otherwise lie over the covers.
  raiseCoversAboveWorkspaces();
  showOnly(entry);
}

export function hideAllServerWebContentsViews(): void {
  noteWantedRecovery(null);
  showOnly(undefined);
  // Key presses would otherwise go to a hidden view, or nowhere.
  returnPageFocus();
}

export function focusServerWebContentsView(identity: ViewIdentity): void {
  const entry = getLiveEntry(identity);
  // A request for a view that is no longer active is dropped, so a late one can't take the focus
  // from the shown page.
  if (entry && isActiveEntry(entry)) requestPageFocus(getLastFocusedPage(entry.webContents));
}

function showOnly(shown: WorkspaceViewEntry | undefined): void {
  setActiveKey(shown?.key ?? null);
  noteActiveWorkspaceContents(shown?.webContents ?? null);
  closeWorkspaceFindBarUnlessFor(shown?.webContents);
  // With `shown` undefined no entry matches, so every view is hidden.
  for (const entry of getLiveEntries()) {
    entry.view.setVisible(entry === shown);
    applyViewPaintPolicy(entry, entry === shown);
  }
}
