import { app, type Tray } from "electron";
import { t } from "../../i18n/translate.shared.ts";
import { listenTo } from "../../lang/listenTo.ts";
import { combineUndos, type Undo } from "../../lang/undo.shared.ts";
import { isTerminalActionActive } from "../../lifecycle/terminalAction.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { getAppIconPath } from "../../rootWindow/attention/iconImages.ts";
import { getLiveRootWindow } from "../../rootWindow/rootWindow.ts";
import {
  hideRootWindowForUserActivation,
  isWindowInForeground,
  revealRootWindowForUserActivation,
} from "../../rootWindow/visibility.ts";
import {
  hasHideOnTrayNotificationShownAtom,
  rootWindowStateAtom,
  setHasHideOnTrayNotificationShown,
} from "../../state/settings/settings.shared.ts";
import { desktopStore } from "../../store/store.shared.ts";

const logger = createLogger("ui/trayIcon");

const TRAY_HIDE_BALLOON_SUPPRESSION_MS = 2000;

/** The root window as one tray icon sees it: whether it is in front, and showing and hiding it. */
export class TrayWindow {
  #isFocused = getLiveRootWindow()?.isFocused() ?? true;
  #lastTrayHideAt = Number.NEGATIVE_INFINITY;

  get isInFront(): boolean {
    const { visible, minimized } = desktopStore.get(rootWindowStateAtom);
    // On Windows, the click that opens the tray menu has already taken the focus from the window.
    return visible && !minimized && (this.#isFocused || process.platform === "win32");
  }

  /** Calls `listener` whenever `isInFront` changes. */
  watchInFront(listener: () => void): Undo {
    let wasInFront = this.isInFront;
    const check = () => {
      if (wasInFront === this.isInFront) return;
      wasInFront = !wasInFront;
      listener();
    };
    const unsubscribe = desktopStore.sub(rootWindowStateAtom, check);
    const window = getLiveRootWindow();
    if (!window) {
      logger.warn("Could not follow root window focus for the tray menu");
      return unsubscribe;
    }
    const tracking = (isFocused: boolean) => () => {
      this.#isFocused = isFocused;
      check();
    };
    const events = listenTo(window);
    events.on("focus", tracking(true));
    events.on("blur", tracking(false));
    return combineUndos(unsubscribe, events.stop);
  }

  /** Windows: tells the user, once, where the window went, unless they hid it from the tray themselves. */
  explainFirstHide(tray: Tray): Undo {
    const isHidden = () => {
      // Windows also reports a minimised window as not visible.
      const { visible, minimized } = desktopStore.get(rootWindowStateAtom);
      return !visible && !minimized;
    };
    let wasHidden = isHidden();
    return desktopStore.sub(rootWindowStateAtom, () => {
      const hasJustHidden = !wasHidden && isHidden();
      wasHidden = isHidden();
      if (hasJustHidden && performance.now() - this.#lastTrayHideAt > TRAY_HIDE_BALLOON_SUPPRESSION_MS) {
        showStillRunningBalloon(tray);
      }
    });
  }

  async setRootWindowVisibleFromTray(isVisible: boolean): Promise<void> {
    if (isTerminalActionActive()) return;
    try {
      if (!isVisible) this.#lastTrayHideAt = performance.now();
      await (isVisible ? revealRootWindowForUserActivation() : hideRootWindowForUserActivation());
    } catch (error) {
      logger.warn("Failed to toggle root window from tray", error);
    }
  }

  /** On Windows the click has already taken the focus from the window, so it can only reveal. */
  handleIconClick(): Promise<void> {
    const window = getLiveRootWindow();
    const hides = process.platform === "linux" && window !== undefined && isWindowInForeground(window);
    return this.setRootWindowVisibleFromTray(!hides);
  }
}

/** Resolves to true if the window was revealed and the app is not shutting down. */
export async function revealRootWindowForTrayAction(): Promise<boolean> {
  if (isTerminalActionActive()) return false;
  try {
    await revealRootWindowForUserActivation();
    return !isTerminalActionActive();
  } catch (error) {
    logger.warn("Failed to focus root window from tray", error);
    return false;
  }
}

function showStillRunningBalloon(tray: Tray): void {
  if (desktopStore.get(hasHideOnTrayNotificationShownAtom)) return;
  const appName = app.getName();
  try {
    tray.displayBalloon({
      icon: getAppIconPath(),
      title: t("tray.balloon.stillRunning.title", { appName }),
      content: t("tray.balloon.stillRunning.content", { appName }),
    });
    setHasHideOnTrayNotificationShown(true);
  } catch (error) {
    logger.warn("Could not show the tray balloon", error);
  }
}
