import { type BrowserWindow, Menu, type Point } from "electron";
import type { Atom } from "jotai/vanilla";
import type { Undo } from "../../lang/undo.shared.ts";
import { openDialogAtom } from "../../rootWindow/overlay/openDialog.shared.ts";
import { getLiveRootWindow } from "../../rootWindow/rootWindow.ts";
import {
  externalMeetingPausedAtAtom,
  externalMeetingStatusAtom,
} from "../../state/live/meetingState.shared.ts";
import {
  isUpdateCheckAvailableAtom,
  updateOperationStatusAtom,
} from "../../state/live/updateStatus.shared.ts";
import { currentViewAtom } from "../../state/settings/currentView.shared.ts";
import * as settings from "../../state/settings/settings.shared.ts";
import {
  doCheckForUpdatesOnStartupAtom,
  isEachUpdatesSettingConfigurableAtom,
} from "../../state/settings/updateSettings.shared.ts";
import { workspaceLifecycleAtom } from "../../state/settings/workspaceSettings.shared.ts";
import { desktopStore, watch } from "../../store/store.shared.ts";
import { getActiveWorkspaceTabContents } from "../../workspaceContents/workspaceContents.ts";
import { isMac, logger } from "./menuItems.ts";
import { createMenuTemplate } from "./menuTemplate.ts";
import { syncRootWindowZoomForCurrentView } from "./menuZoom.ts";
import { isFullScreenAtom } from "./viewMenu.ts";
import { selectWorkspacesMenuInputs } from "./workspacesMenu.ts";

/** Every atom that the template reads. */
const MENU_ATOMS: readonly Atom<unknown>[] = [
  currentViewAtom,
  doCheckForUpdatesOnStartupAtom,
  externalMeetingPausedAtAtom,
  externalMeetingStatusAtom,
  isEachUpdatesSettingConfigurableAtom,
  isFullScreenAtom,
  isUpdateCheckAvailableAtom,
  openDialogAtom,
  settings.isDeveloperModeEnabledAtom,
  settings.isFlashFrameEnabledAtom,
  settings.isLaunchAtLoginEnabledAtom,
  settings.isMenuBarEnabledAtom,
  settings.isMinimizeOnCloseEnabledAtom,
  settings.isReportEnabledAtom,
  settings.isShowWindowOnUnreadChangedEnabledAtom,
  settings.isSideBarEnabledAtom,
  settings.isTransparentWindowEnabledAtom,
  settings.isTrayIconEnabledAtom,
  updateOperationStatusAtom,
  workspaceLifecycleAtom,
];

/** The application menu: the system menu bar on macOS, and the root window's own menu elsewhere. */
class MenuBar {
  #menu: Menu | undefined;
  #lastMenuTemplateJson: string | undefined;
  #subscriptions: Undo[] = [];

  setUp(): void {
    const rebuild = () => this.#onAtomRebuild();
    this.#subscriptions.push(
      syncRootWindowZoomForCurrentView(),
      watch(selectWorkspacesMenuInputs, rebuild),
      ...MENU_ATOMS.map((atom) => desktopStore.sub(atom, rebuild)),
    );
  }

  tearDown(): void {
    for (const unsubscribe of this.#subscriptions.splice(0)) unsubscribe();
    this.#menu = undefined;
    this.#lastMenuTemplateJson = undefined;
  }

  /** Shows all menus as one popup. On Windows, which has no menu bar, this is the only way to see them. */
  popupApplicationMenu(window: BrowserWindow, { x, y }: Point): void {
    // The Edit menu's roles act on the focused page, and a click on the button for this menu focuses the root page.
    if (window.webContents.isFocused()) getActiveWorkspaceTabContents()?.focus();
    this.#menu?.popup({ window, x: Math.max(0, Math.round(x)), y: Math.max(0, Math.round(y)) });
  }

  /** Rebuilds even if the template is unchanged. Does nothing after `tearDown`. */
  refreshApplicationMenu(): void {
    if (this.#subscriptions.length === 0) return;
    this.#lastMenuTemplateJson = undefined;
    this.#onAtomRebuild();
  }

  #onAtomRebuild(): void {
    try {
      const template = createMenuTemplate(this);
      const json = JSON.stringify(template);
      if (json === this.#lastMenuTemplateJson) return;
      this.#lastMenuTemplateJson = json;
      this.#menu = Menu.buildFromTemplate(template);
      installMenu(this.#menu);
    } catch (error) {
      logger.warn("Could not rebuild the application menu", error);
      this.#lastMenuTemplateJson = undefined;
    }
  }
}

function installMenu(menu: Menu): void {
  if (isMac()) {
    Menu.setApplicationMenu(menu);
    return;
  }
  // An application-wide menu would also appear in popups. Clearing it removes every window's menu bar, which
  // makes the root window's content jump, so do that only if there is one.
  if (Menu.getApplicationMenu()) Menu.setApplicationMenu(null);
  getLiveRootWindow()?.setMenu(menu);
}

export const menuBar = new MenuBar();
