import { nativeImage, nativeTheme, Tray } from "electron";
import { listenTo } from "../../lang/listenTo.ts";
import { sleep } from "../../lang/time.shared.ts";
import type { Undo } from "../../lang/undo.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { isWindowHidden } from "../../platform/windowPresence.ts";
import { isTrayIconAvailable, isTrayIconShown, setActiveTrayIcon } from "../../rootWindow/activeTrayIcon.ts";
import { openDialogAtom } from "../../rootWindow/overlay/openDialog.shared.ts";
import { getLiveRootWindow } from "../../rootWindow/rootWindow.ts";
import {
  getNativeScreenSharingState,
  getRecordingClipTake,
  subscribeNativeScreenSharingState,
} from "../../state/live/captureState.ts";
import { externalMeetingAtom } from "../../state/live/meetingState.shared.ts";
import { updateOperationStatusAtom } from "../../state/live/updateStatus.shared.ts";
import { currentViewAtom } from "../../state/settings/currentView.shared.ts";
import { isExternalMeetingDetectionEnabledAtom } from "../../state/settings/externalMeetingSettings.shared.ts";
import { isComputerControlEnabledAtom, isTrayIconEnabledAtom } from "../../state/settings/settings.shared.ts";
import { selectGlobalBadge } from "../../store/servers/globalBadge.shared.ts";
import { desktopStore, subscribeState, watch } from "../../store/store.shared.ts";
import { isMac, isWindows, isWorkspaceShown } from "../menus/menuItems.ts";
import { TrayAppearance } from "./trayAppearance.ts";
import { TrayMenu } from "./trayMenu.ts";
import { canRecordClipInSelectedWorkspace, createTrayMenuTemplate } from "./trayMenuTemplate.ts";
import type { TrayComputerControl } from "./trayState.ts";
import { revealRootWindowForTrayAction, TrayWindow } from "./trayWindow.ts";

const logger = createLogger("ui/trayIcon");

/** At login, a Linux desktop may start its tray some seconds after Zorbel. */
const DESKTOP_TRAY_START_MS = 10_000;

/** Creates and removes the tray icon as the setting says. */
class TrayIcon {
  #control: TrayComputerControl | undefined;
  #disposeTray: Undo | undefined;
  #unwatchSetting: Undo | undefined;

  /** Returns true if there is a tray icon. Omit `control` where computer control cannot run. */
  setUp(control?: TrayComputerControl): boolean {
    this.#control = control;
    this.#applySetting();
    this.#unwatchSetting ??= desktopStore.sub(isTrayIconEnabledAtom, () => this.#applySetting());
    return isTrayIconAvailable();
  }

  /**
   * Shows a window that started hidden if there is no tray icon to open it with. A visible one stays where it is,
   * because the user may have turned to another application. On macOS, the dock always opens the window. May wait
   * for the desktop's tray, so start-up must not wait for this.
   */
  async revealWindowWithoutTray(): Promise<void> {
    if (isMac() || (await isTrayIconShown())) return;
    if (isTrayIconAvailable()) {
      await sleep(DESKTOP_TRAY_START_MS);
      if (await isTrayIconShown()) return this.#recreateTray();
      // If the tray starts even later, the close button would hide the window, but the icon would not show.
      this.#removeTray();
    }
    const window = getLiveRootWindow();
    if (window && isWindowHidden(window)) await revealRootWindowForTrayAction();
  }

  tearDown(): void {
    this.#unwatchSetting?.();
    this.#unwatchSetting = undefined;
    this.#removeTray();
  }

  #applySetting(): void {
    if (!desktopStore.get(isTrayIconEnabledAtom)) {
      this.#removeTray();
      return;
    }
    try {
      this.#disposeTray ??= createTray(this.#control);
    } catch (error) {
      logger.warn("Failed to create tray icon", error);
    }
  }

  /** Electron never shows an icon that was created before the desktop's tray had started. */
  #recreateTray(): void {
    if (!this.#disposeTray) return;
    this.#removeTray();
    this.#applySetting();
  }

  #removeTray(): void {
    try {
      this.#disposeTray?.();
    } catch (error) {
      logger.warn("Failed to tear down tray icon", error);
    }
    this.#disposeTray = undefined;
  }
}

export const trayIcon = new TrayIcon();

function createTray(control: TrayComputerControl | undefined): Undo {
  // The constructor throws for an image that does not load, so the real one is set afterwards.
  const tray = new Tray(nativeImage.createEmpty());
  const undos: Undo[] = [];
  function dispose(): void {
    for (const undo of undos.splice(0).reverse()) {
      try {
        undo();
      } catch (error) {
        logger.warn("Failed to remove tray subscription", error);
      }
    }
    tray.removeAllListeners();
    tray.destroy();
  }
  try {
    setActiveTrayIcon(tray);
    // One at a time, so that a failure still undoes the watchers installed before it.
    for (const undo of installWatchers(tray, control)) undos.push(undo);
  } catch (error) {
    dispose();
    throw error;
  }
  return dispose;
}

function* installWatchers(tray: Tray, control: TrayComputerControl | undefined): Generator<Undo> {
  const window = new TrayWindow();
  const appearance = new TrayAppearance(tray, control);
  const menu: TrayMenu = new TrayMenu(tray, () => createTrayMenuTemplate(window, control, menu.rebuild));
  yield () => appearance.dispose();
  yield () => menu.dispose();
  menu.install();

  // On macOS a click opens the menu.
  if (!isMac()) {
    tray.on("click", () => {
      menu.markClosed();
      void window.handleIconClick();
    });
  }
  tray.on("balloon-click", () => void revealRootWindowForTrayAction());

  yield watch(selectGlobalBadge, appearance.refresh);
  const theme = listenTo(nativeTheme);
  yield theme.stop;
  theme.on("updated", appearance.refresh);

  const refreshAll = () => {
    appearance.refresh();
    menu.rebuild();
  };
  yield subscribeNativeScreenSharingState(appearance.refresh);
  yield subscribeNativeScreenSharingState(whenChanged(getCaptureMenuKey, menu.rebuild));
  yield desktopStore.sub(externalMeetingAtom, whenChanged(getMeetingKey, refreshAll));
  if (control) yield control.subscribeStatus(refreshAll);

  yield desktopStore.sub(isExternalMeetingDetectionEnabledAtom, menu.rebuild);
  yield desktopStore.sub(isComputerControlEnabledAtom, menu.rebuild);
  yield desktopStore.sub(openDialogAtom, menu.rebuild);
  yield desktopStore.sub(updateOperationStatusAtom, whenChanged(getUpdateKey, menu.rebuild));
  const followSelection = whenChanged(getSelectionKey, menu.rebuild);
  yield desktopStore.sub(currentViewAtom, followSelection);
  yield subscribeState(followSelection);
  yield window.watchInFront(menu.rebuild);
  if (isWindows()) yield window.explainFirstHide(tray);
}

/** Returns a listener that calls `action` only if `getKey` gives something else than it did last time. */
function whenChanged(getKey: () => unknown, action: () => void): () => void {
  let lastKey = JSON.stringify(getKey());
  return () => {
    const key = JSON.stringify(getKey());
    if (key === lastKey) return;
    lastKey = key;
    action();
  };
}

/** Leaves out a clip's elapsed time and upload progress, which change constantly. */
function getCaptureMenuKey(): unknown {
  const state = getNativeScreenSharingState();
  return [
    state.isSharing,
    state.purpose,
    state.clip?.status,
    state.isClipSaving,
    state.isClipStopPending,
    state.isClipRecordingWithoutGrant,
    state.areControlsHidden,
    getRecordingClipTake()?.status,
  ];
}

/** Leaves out the audio level, which changes many times a second. */
function getMeetingKey(): unknown {
  const { status, platform, startedAt, pausedAt } = desktopStore.get(externalMeetingAtom);
  return [status, platform, startedAt, pausedAt];
}

const getUpdateKey = () => desktopStore.get(updateOperationStatusAtom) === "ready";

const getSelectionKey = () => [isWorkspaceShown(), canRecordClipInSelectedWorkspace()];
