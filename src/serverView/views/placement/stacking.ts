import type { BrowserWindow, View } from "electron";
import { raiseLaunchSplash } from "../../../rootWindow/launchSplash/launchSplashView.ts";
import { ensureOverlayOnTop } from "../../../rootWindow/overlay/overlayView.ts";
import { getLiveEntries } from "../registry.ts";

/** Call after raising any view, so that a workspace never covers the launch splash or a dialog. */
export function raiseCoversAboveWorkspaces(): void {
  raiseLaunchSplash();
  ensureOverlayOnTop();
}

export function isTopmostWorkspaceView(host: BrowserWindow, view: View): boolean {
  const workspaceViews = new Set<View>(getLiveEntries().map((entry) => entry.view));
  return host.contentView.children.findLast((child) => workspaceViews.has(child)) === view;
}
