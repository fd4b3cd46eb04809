/*
 * Turns the current store state, platform and command-line switches into the template of the whole
 * application menu. Each call builds every top-level menu anew, so checked, enabled and visible
 * flags are snapshots that change only with the next rebuild. `MenuBar` compares templates as
 * JSON, which drops functions: if only a click handler's captured values differ, the old menu
 * stays installed. Handlers must therefore read state when they run, as those here do. A new atom
 * read while building must also be added to `MENU_ATOMS`, or its changes won't reach the menu.
 */
import { app, type BrowserWindow, type Point, shell } from "electron";
import { isMainErrorReportingRestartRequired } from "../../errorReporting/errorReporting.ts";
import { t } from "../../i18n/translate.shared.ts";
import { SUPPORT_EMAIL_URL } from "../../palvix/supportMail.ts";
import { CHROME_BAR_HEIGHT } from "../../rootWindow/chromeBar.shared.ts";
import { focusNextPart } from "../../rootWindow/pageFocus.ts";
import { openWorkspaceFindBar } from "../../serverView/findBar/findInPage.ts";
import { isUpdateCheckAvailableAtom } from "../../state/live/updateStatus.shared.ts";
import { openExternal } from "../../state/settings/externalProtocols.ts";
import {
  isDeveloperModeEnabledAtom,
  isReportEnabledAtom,
  setIsDeveloperModeEnabled,
} from "../../state/settings/settings.shared.ts";
import {
  doCheckForUpdatesOnStartupAtom,
  isEachUpdatesSettingConfigurableAtom,
  setDoCheckForUpdatesOnStartup,
} from "../../state/settings/updateSettings.shared.ts";
import { desktopStore } from "../../store/store.shared.ts";
import { createAboutItems, createAppMenu } from "./appMenu.ts";
import {
  actionItem,
  createPreferenceCheckbox,
  isMac,
  type MenuEntry,
  onFocusedPage,
  onlyIf,
  revealing,
  runMenuAction,
  SEPARATOR,
} from "./menuItems.ts";
import { closeTabOrWindow, getSelectedWorkspacePage, openAllDevTools } from "./pageCommands.ts";
import { resetAppData, restartWithoutGpu, shareErrorReports } from "./restartCommands.ts";
import { createViewMenu } from "./viewMenu.ts";
import { createWorkspacesMenu } from "./workspacesMenu.ts";

/**
 * Opens the F10 popup 8 pixels from the window's left edge and one chrome bar's height down, so
 * that it doesn't cover the bar.
 */
const POPUP_POINT = { x: 8, y: CHROME_BAR_HEIGHT };

/** The application menu's functions that its items call. */
interface MenuHost {
  /**
   * Pops up the menu that was built last, which is also the one that holds the F10 item calling
   * this.
   */
  popupApplicationMenu(window: BrowserWindow, point: Point): void;
  /**
   * Needed when a click has toggled a checkbox but no atom has changed: the JSON would be the same
   * as before, and an ordinary rebuild would keep the wrong check mark.
   */
  refreshApplicationMenu(): void;
}

/** Builds the application menu from the current state. */
export function createMenuTemplate(host: MenuHost): MenuEntry[] {
  // The order here is the order on screen. The app menu must stay first, because macOS uses the
  // first entry as the application's own menu.
  return [
    createAppMenu(),
    createEditMenu(),
    createViewMenu(() => host.refreshApplicationMenu()),
    createWorkspacesMenu(),
    createToolsMenu(),
    createWindowMenu(host),
    createHelpMenu(),
  ];
}

/**
 * Each name serves as the Electron role, the item's id and the end of its text key, so a new role
 * also needs a text under `menus`.
 */
type EditRole = "undo" | "redo" | "cut" | "copy" | "paste" | "pasteAndMatchStyle" | "delete" | "selectAll";

function createEditMenu(): MenuEntry {
  // The role supplies both the action and the usual shortcut, so these items need no click
  // handler. For example, "undo" gives the id "undo", the label from `menus.undo` and the role
  // "undo".
  const item = (role: EditRole): MenuEntry => ({ id: role, label: t(`menus.${role}`), role });
  // Find passes no popup action to `onFocusedPage`, so with a popup in focus it does nothing
  // instead of opening the find bar in the workspace behind.
  return {
    id: "editMenu",
    label: t("menus.editMenu"),
    submenu: [
      item("undo"),
      item("redo"),
      SEPARATOR,
      item("cut"),
      item("copy"),
      item("paste"),
      ...onlyIf(isMac(), item("pasteAndMatchStyle"), item("delete")),
      item("selectAll"),
      SEPARATOR,
      {
        id: "find",
        label: t("menus.find"),
        accelerator: "CommandOrControl+F",
        click: onFocusedPage(findInPage),
      },
    ],
  };
}

/**
 * Looks up the page at the click, not when the menu is built. Returning the result lets
 * `runMenuAction` await it and log a rejection.
 */
function findInPage(): unknown {
  const page = getSelectedWorkspacePage();
  return page && openWorkspaceFindBar(page);
}

function createToolsMenu(): MenuEntry {
  // `onlyIf` receives finished items, so the builders inside it run even when its condition is
  // false and must cope with that. `visible: false`, in contrast, keeps an item in the template
  // but hides it.
  return {
    id: "toolsMenu",
    label: t("menus.toolsMenu"),
    submenu: [
      actionItem({
        id: "openAllDevTools",
        label: t("menus.openAllDevTools"),
        visible: desktopStore.get(isDeveloperModeEnabledAtom),
        click: openAllDevTools,
      }),
      createPreferenceCheckbox({
        id: "developerMode",
        label: t("menus.developerMode"),
        key: "isDeveloperModeEnabled",
        atom: isDeveloperModeEnabledAtom,
        set: revealing((_window, checked: boolean) => setIsDeveloperModeEnabled(checked)),
      }),
      ...onlyIf(
        desktopStore.get(isUpdateCheckAvailableAtom),
        createPreferenceCheckbox({
          id: "checkForUpdatesOnStartup",
          label: t("menus.checkForUpdatesAutomatically"),
          enabled: desktopStore.get(isEachUpdatesSettingConfigurableAtom),
          key: "doCheckForUpdatesOnStartup",
          atom: doCheckForUpdatesOnStartupAtom,
          set: setDoCheckForUpdatesOnStartup,
        }),
      ),
      actionItem({
        id: "openConfigFolder",
        label: t("menus.openConfigFolder"),
        // The second argument appears only in the logged warning, here "Could not open the
        // configuration folder".
        click: () => openFolder("userData", "configuration"),
      }),
      actionItem({
        id: "openDownloadsFolder",
        label: t("menus.openDownloadsFolder"),
        click: () => openFolder("downloads", "Downloads"),
      }),
      SEPARATOR,
      ...onlyIf(
        !process.mas,
        actionItem({
          id: "disableGpu",
          label: t("menus.disableGpu"),
          enabled: !app.commandLine.hasSwitch("disable-gpu"),
          click: restartWithoutGpu,
        }),
        actionItem({ id: "resetAppData", label: t("menus.resetAppData"), click: resetAppData }),
      ),
    ],
  };
}

function openFolder(folder: "userData" | "downloads", name: string): Promise<void> {
  return runMenuAction(async () => {
    // `openPath` reports a failure by resolving with a message, not by rejecting, so the message
    // is thrown to reach the log in `runMenuAction`.
    const failure = await shell.openPath(app.getPath(folder));
    if (failure) throw new Error(failure);
  }, `Could not open the ${name} folder`);
}

function createWindowMenu(host: MenuHost): MenuEntry {
  // The items with `visible: false` exist for their shortcuts, which Electron keeps active while
  // an item is hidden. F6 goes through `actionItem` and is therefore off while a dialog is open.
  return {
    id: "windowMenu",
    label: t("menus.windowMenu"),
    role: "windowMenu",
    submenu: [
      { id: "minimize", label: t("menus.minimize"), accelerator: "CommandOrControl+M", role: "minimize" },
      ...onlyIf(isMac(), { id: "zoom", label: t("menus.zoom"), role: "zoom" }),
      actionItem({
        id: "close",
        label: t("menus.close"),
        accelerator: "CommandOrControl+W",
        // The event is passed on because closing depends on whether a shortcut or a click started
        // the command.
        click: (_item, focusedWindow, event) => runMenuAction(() => closeTabOrWindow(focusedWindow, event)),
      }),
      // A menu item, because a page that uses F6 itself then gets it first.
      actionItem({
        id: "focusNextPart",
        label: t("menus.focusNextPart"),
        accelerator: "F6",
        visible: false,
        click: () => runMenuAction(focusNextPart),
      }),
      ...onlyIf(isMac(), SEPARATOR, { id: "front", label: t("menus.bringAllToFront"), role: "front" }),
      ...onlyIf(!isMac(), {
        id: "showApplicationMenu",
        label: t("menus.applicationMenu"),
        accelerator: "F10",
        visible: false,
        click: revealing((window) => host.popupApplicationMenu(window, POPUP_POINT)),
      }),
    ],
  };
}

function createHelpMenu(): MenuEntry {
  // This is not an atom, so a change to it doesn't rebuild the menu by itself. The label catches
  // up at the next rebuild, which is why `shareErrorReports` dispatches before it changes the
  // setting.
  const needsRestart = isMainErrorReportingRestartRequired();
  return {
    id: "helpMenu",
    label: t("menus.helpMenu"),
    ...(isMac() && { role: "help" }),
    submenu: [
      {
        id: "contactSupport",
        label: t("menus.contactSupport"),
        click: () => runMenuAction(() => openExternal(SUPPORT_EMAIL_URL), "Could not open the support email"),
      },
      ...onlyIf(
        !process.mas,
        createPreferenceCheckbox({
          id: "shareErrorReports",
          label: t(needsRestart ? "menus.shareErrorReportsRestartRequired" : "menus.shareErrorReports"),
          key: "isReportEnabled",
          atom: isReportEnabledAtom,
          set: shareErrorReports,
        }),
      ),
      ...onlyIf(!isMac(), SEPARATOR, ...createAboutItems()),
    ],
  };
}
