import { app, type BrowserWindow } from "electron";
import type { Undo } from "../lang/undo.shared.ts";
import { isRootWindowCloseAllowed, markRootWindowQuitting } from "../lifecycle/closeGate.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { isMenuBarEnabledAtom } from "../state/settings/settings.shared.ts";
import { WORKSPACE_VIEW_FOCUS_REQUESTED } from "../store/actions.shared.ts";
import { desktopStore, listen } from "../store/store.shared.ts";
import { drawAttentionToUnread } from "./attention/unreadAttention.ts";
import { followUnreadInTaskbar, followUnreadInWindowIcon } from "./attention/windowBadge.ts";
import { guardWindowUpdate } from "./guardWindowUpdate.ts";
import { revealRootWindowForUserActivation } from "./visibility.ts";
import { rememberWindowState } from "./windowState.ts";
import { followWorkspaceTitle } from "./windowTitle.ts";

const logger = createLogger("rootWindow");

/**
 * Installs the subscriptions that keep the window up to date, and removes them on the final 'before-quit'.
 */
export function setupRootWindow(window: BrowserWindow): void {
  const undos = [
    followWorkspaceTitle(window),
    drawAttentionToUnread(window),
    rememberWindowState(window),
    revealOnFocusRequest(),
  ];
  if (process.platform === "linux")
    undos.push(followMenuBarSetting(window), followUnreadInWindowIcon(window));
  if (process.platform === "win32") undos.push(followUnreadInTaskbar(window));

  app.on("before-quit", function tearDown() {
    if (!isRootWindowCloseAllowed()) return;
    app.removeListener("before-quit", tearDown);
    markRootWindowQuitting();
    for (const undo of undos) {
      try {
        undo();
      } catch (error) {
        logger.warn("Unsubscriber error during quit:", error);
      }
    }
  });
}

function revealOnFocusRequest(): Undo {
  return listen(WORKSPACE_VIEW_FOCUS_REQUESTED, () => {
    revealRootWindowForUserActivation().catch((error) =>
      logger.warn("Could not reveal the root window for a focus request", error),
    );
  });
}

function followMenuBarSetting(window: BrowserWindow): Undo {
  const apply = guardWindowUpdate(window, () => {
    const isEnabled = desktopStore.get(isMenuBarEnabledAtom);
    window.setAutoHideMenuBar(!isEnabled);
    window.setMenuBarVisibility(isEnabled);
  });
  apply();
  return desktopStore.sub(isMenuBarEnabledAtom, apply);
}
