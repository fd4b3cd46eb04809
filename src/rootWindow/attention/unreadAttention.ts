import { app, type BrowserWindow } from "electron";
import { listenTo } from "../../lang/listenTo.ts";
import { combineUndos, type Undo } from "../../lang/undo.shared.ts";
import { isWindowHidden } from "../../platform/windowPresence.ts";
import {
  isFlashFrameEnabledAtom,
  isShowWindowOnUnreadChangedEnabledAtom,
} from "../../state/settings/settings.shared.ts";
import { selectGlobalBadge } from "../../store/servers/globalBadge.shared.ts";
import { watchNewActivity } from "../../store/servers/newActivity.shared.ts";
import { desktopStore, watch } from "../../store/store.shared.ts";
import { guardWindowUpdate } from "../guardWindowUpdate.ts";
import { showInPlace } from "../placeWindow.ts";
import { bringOnScreen } from "../rootWindowBounds.ts";
import { isRootWindowMaximized } from "../windowState.ts";

/** Shows or flashes the window, depending on the user's settings, when the unread count increases. */
export function drawAttentionToUnread(window: BrowserWindow): Undo {
  const stopFlashing = guardWindowUpdate(window, () => flash(window, false));
  const drawAttention = guardWindowUpdate(window, () => {
    if (window.isFocused()) return;
    if (desktopStore.get(isShowWindowOnUnreadChangedEnabledAtom) && isWindowHidden(window))
      showQuietly(window);
    else if (desktopStore.get(isFlashFrameEnabledAtom)) flash(window, true);
  });

  const events = listenTo(window);
  events.on("focus", stopFlashing);
  return combineUndos(
    watchNewActivity(drawAttention),
    watch(selectGlobalBadge, (badge) => badge || stopFlashing()),
    events.stop,
  );
}

/** Skipped on macOS, where `flashFrame` bounces the dock icon. */
function flash(window: BrowserWindow, isFlashing: boolean): void {
  if (process.platform !== "darwin") window.flashFrame(isFlashing);
}

/** Shows the window without focusing it. `maximize` would take focus, so it is deferred until 'focus'. */
function showQuietly(window: BrowserWindow): void {
  const wasMinimized = window.isMinimized();
  const wasMaximized = isRootWindowMaximized(window);
  bringOnScreen(window);
  // After Command+H, `showInactive` alone would leave the whole application hidden.
  if (process.platform === "darwin") app.show();
  showInPlace(window, () => window.showInactive());
  if (wasMinimized) window.minimize();
  if (wasMaximized && !window.isMaximized()) {
    window.once("focus", () => {
      if (window.isNormal()) window.maximize();
    });
  }
}
