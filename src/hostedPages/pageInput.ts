import type { BrowserWindow, WebContents } from "electron";
import { focusWorkspaceOnboardingView } from "../palvix/onboarding/onboardingView.ts";
import { isModalOverlayBlockingInput, yieldInputToOverlay } from "../rootWindow/overlay/overlayView.ts";
import { handleTabShortcutInput } from "../serverView/input/shortcuts.ts";
import { hideAllServerWebContentsViews } from "../serverView/views/activation.ts";
import { currentViewAtom } from "../state/settings/currentView.shared.ts";
import { desktopStore } from "../store/store.shared.ts";
import { markWorkspaceUserGesture } from "../workspaceContents/userGestures.ts";
import {
  getActiveWorkspaceTabContents,
  isActiveWorkspaceTabContents,
} from "../workspaceContents/workspaceContents.ts";

/** Installs the keyboard, mouse and focus handling of a hosted page. */
export function installWorkspaceInput(page: WebContents, rootWindow: BrowserWindow): void {
  yieldInputToOverlay(page);
  // Before the shortcuts: one that switches tabs must forget its own key press too.
  markUserGestures(page);
  installShortcutHandler(page, page.id);
  page.on("focus", () => {
    if (!isModalOverlayBlockingInput() && !isActiveWorkspaceTabContents(page))
      moveFocusOffHiddenPage(rootWindow);
  });
}

function markUserGestures(page: WebContents): void {
  const mark = () => {
    if (!isModalOverlayBlockingInput()) markWorkspaceUserGesture(page);
  };
  page.on("before-input-event", (_event, { type, isAutoRepeat }) => {
    if (type === "keyDown" && !isAutoRepeat) mark();
  });
  page.on("before-mouse-event", (_event, { type }) => {
    if (type === "mouseDown") mark();
  });
}

/** Omit `workspacePageId` for the root page. Its shortcuts act on the selected workspace. */
export function installShortcutHandler(page: WebContents, workspacePageId?: number): void {
  page.on("before-input-event", (event, input) => {
    if (!isModalOverlayBlockingInput()) handleTabShortcutInput(event, input, workspacePageId);
  });
}

/** The user must never type into a page that is not shown. */
function moveFocusOffHiddenPage(rootWindow: BrowserWindow): void {
  if (rootWindow.isDestroyed()) return;
  hideViewsForSignIn();
  if (!focusWorkspaceOnboardingView()) (getActiveWorkspaceTabContents() ?? rootWindow.webContents).focus();
}

/** The root page renders the sign-in screen itself, so the workspace views would cover it. */
export function hideViewsForSignIn(): void {
  if (desktopStore.get(currentViewAtom) === "add-new-server") hideAllServerWebContentsViews();
}
