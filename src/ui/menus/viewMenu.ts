/*
 * Builds the View menu as a tree of plain entries: page commands, checkboxes for settings, the
 * full-screen item and the zoom items. createViewMenu and its helpers read the store and the
 * platform while they run, so the full-screen state and the enabled states are those of the moment
 * of building, and a later change shows only after another build. Clicks lead the other way, into
 * setting setters, page commands or zoom functions. Helpers whose items depend on the platform
 * return arrays, which the caller spreads in display order.
 */
import { atom } from "jotai/vanilla";
import { t } from "../../i18n/translate.shared.ts";
import { zoomPage } from "../../serverView/input/zoom.ts";
import * as settings from "../../state/settings/settings.shared.ts";
import {
  chooseWorkspaceLifecycle,
  workspaceLifecycleAtom,
} from "../../state/settings/workspaceSettings.shared.ts";
import { desktopStore } from "../../store/store.shared.ts";
import {
  actionItem,
  createPreferenceCheckbox,
  isMac,
  isWindows,
  isWorkspaceSelected,
  type MenuEntry,
  onFocusedPage,
  onlyIf,
  revealing,
  SEPARATOR,
} from "./menuItems.ts";
import { adjustActiveSurfaceZoom } from "./menuZoom.ts";
import {
  closeAllTabs,
  offerForceReload,
  openNewTab,
  reloadActivePage,
  stepActiveHistory,
} from "./pageCommands.ts";
import { applyTransparentWindowAndRelaunch } from "./restartCommands.ts";

/** Derived, so that moving or resizing the window does not notify the menu. */
export const isFullScreenAtom = atom((get) => get(settings.rootWindowStateAtom).fullscreen);

/**
 * The checkbox needs a boolean, while the setting is a named lifecycle. Every value except
 * "always-live" counts as ticked, so "lazy" gives true.
 */
const isLoadedOnDemandAtom = atom((get) => get(workspaceLifecycleAtom) !== "always-live");

/**
 * Only the transparent-window item uses `refreshMenu`, which reaches it through
 * createBehaviorItems.
 */
export function createViewMenu(refreshMenu: () => void): MenuEntry {
  // The id doubles as the translation key: "back" is labelled by `menus.back`, so a new id needs a
  // text of the same name. These items are disabled if no workspace is selected when the menu is
  // built.
  const pageItem = (
    id: "reload" | "reloadClearingCache" | "back" | "forward" | "newTab" | "closeAllTabs",
    accelerator: string,
    click: MenuEntry["click"],
  ) =>
    actionItem({
      id,
      label: t(`menus.${id}`),
      accelerator,
      enabled: isWorkspaceSelected(),
      click,
    });
  // The first callback gets the window and steps the history of its active surface; the second
  // gets a page and calls its own history. The capital in the direction matters, because "Back" is
  // joined to `go` to form the method name `goBack`.
  const stepHistory = (direction: "Back" | "Forward") =>
    onFocusedPage(
      (window) => stepActiveHistory(window, direction),
      ({ navigationHistory }) => navigationHistory[`go${direction}`](),
    );
  return {
    id: "viewMenu",
    label: t("menus.viewMenu"),
    submenu: [
      pageItem(
        "reload",
        "CommandOrControl+R",
        onFocusedPage(reloadActivePage, (page) => page.reload()),
      ),
      pageItem("reloadClearingCache", "CommandOrControl+Shift+R", onFocusedPage(offerForceReload)),
      pageItem("back", isMac() ? "Command+[" : "Alt+Left", stepHistory("Back")),
      pageItem("forward", isMac() ? "Command+]" : "Alt+Right", stepHistory("Forward")),
      SEPARATOR,
      createPreferenceCheckbox({
        id: "showTrayIcon",
        label: t("menus.showTrayIcon"),
        key: "isTrayIconEnabled",
        atom: settings.isTrayIconEnabledAtom,
        set: settings.setIsTrayIconEnabled,
      }),
      createFullScreenItem(),
      ...createBarItems(),
      ...createBehaviorItems(refreshMenu),
      SEPARATOR,
      ...createZoomItems(),
      SEPARATOR,
      pageItem("newTab", "CommandOrControl+T", revealing(openNewTab)),
      pageItem(
        "closeAllTabs",
        isWindows() ? "Ctrl+Shift+W" : "CommandOrControl+Alt+W",
        onFocusedPage(closeAllTabs),
      ),
    ],
  };
}

/**
 * macOS gets a command whose label names the next action, other platforms a checkbox with a fixed
 * label. Both use the same id, so code that looks the item up need not know the platform.
 */
function createFullScreenItem(): MenuEntry {
  const id = "showFullScreen";
  const isFullScreen = desktopStore.get(isFullScreenAtom);
  if (isMac()) {
    const label = t(isFullScreen ? "menus.exitFullScreen" : "menus.enterFullScreen");
    // The Electron role brings its own action, so this branch passes no click handler.
    return actionItem({ id, label, role: "togglefullscreen" });
  }
  // Electron flips `checked` before it calls the click handler, so `item.checked` is already the
  // wanted state: clicking an unticked item passes true to `setFullScreen`.
  return actionItem({
    id,
    label: t("menus.showFullScreen"),
    accelerator: "F11",
    type: "checkbox",
    checked: isFullScreen,
    click: revealing((window, item: Electron.MenuItem) => window.setFullScreen(item.checked)),
  });
}

/** One of the two bars must stay on, or the user would have no way to switch workspaces or undo this. */
function createBarItems(): MenuEntry[] {
  const hasMenuBar = desktopStore.get(settings.isMenuBarEnabledAtom);
  const hasSideBar = desktopStore.get(settings.isSideBarEnabledAtom);
  // An item is disabled only when unticking it would remove the last bar. With the menu bar on and
  // the side bar off, the first expression is false || false, so the menu bar item is locked,
  // while the side bar item stays enabled because its bar is off. On Windows the side bar item is
  // enabled in every case.
  return [
    ...onlyIf(
      process.platform === "linux",
      createPreferenceCheckbox({
        id: "showMenuBar",
        label: t("menus.showMenuBar"),
        accelerator: "Ctrl+Shift+M",
        enabled: !hasMenuBar || hasSideBar,
        key: "isMenuBarEnabled",
        atom: settings.isMenuBarEnabledAtom,
        set: revealing((_window, checked: boolean) => settings.setIsMenuBarEnabled(checked)),
      }),
    ),
    createPreferenceCheckbox({
      id: "showServerList",
      label: t("menus.showServerList"),
      accelerator: isMac() ? "Shift+Command+S" : "Ctrl+Shift+S",
      enabled: !hasSideBar || hasMenuBar || isWindows(),
      key: "isSideBarEnabled",
      atom: settings.isSideBarEnabledAtom,
      set: revealing((_window, checked: boolean) => settings.setIsSideBarEnabled(checked)),
    }),
  ];
}

function createBehaviorItems(refreshMenu: () => void): MenuEntry[] {
  // The arguments of `onlyIf` are evaluated before it is called, so each checkbox is built on
  // every platform and then perhaps dropped; building one must therefore work everywhere.
  // `process.windowsStore` is undefined outside a Windows Store package, which makes its negation
  // true there.
  return [
    ...onlyIf(
      isWindows(),
      createPreferenceCheckbox({
        id: "minimizeOnClose",
        label: t("menus.minimizeOnClose"),
        key: "isMinimizeOnCloseEnabled",
        atom: settings.isMinimizeOnCloseEnabledAtom,
        set: settings.setIsMinimizeOnCloseEnabled,
      }),
    ),
    createPreferenceCheckbox({
      id: "showWindowOnUnread",
      label: t("menus.showWindowOnUnread"),
      key: "isShowWindowOnUnreadChangedEnabled",
      atom: settings.isShowWindowOnUnreadChangedEnabledAtom,
      set: settings.setIsShowWindowOnUnreadChangedEnabled,
    }),
    createPreferenceCheckbox({
      id: "flashFrameOnUnread",
      label: t("menus.flashFrameOnUnread"),
      key: "isFlashFrameEnabled",
      atom: settings.isFlashFrameEnabledAtom,
      set: settings.setIsFlashFrameEnabled,
    }),
    createPreferenceCheckbox({
      id: "loadWorkspacesOnDemand",
      label: t("menus.loadWorkspacesOnDemand"),
      key: "workspaceLifecycle",
      atom: isLoadedOnDemandAtom,
      // This is the reverse of isLoadedOnDemandAtom: ticking stores "lazy" and unticking stores
      // "always-live", so the atom reads back the state that was just chosen.
      set: (checked) => chooseWorkspaceLifecycle(checked ? "lazy" : "always-live"),
    }),
    ...onlyIf(
      isMac(),
      createPreferenceCheckbox({
        id: "transparentWindow",
        label: t("menus.transparentWindow"),
        key: "isTransparentWindowEnabled",
        atom: settings.isTransparentWindowEnabledAtom,
        // The setter does not wait for the promise. `refreshMenu` goes along so that the command
        // can bring the menu up to date itself.
        set: (checked) => void applyTransparentWindowAndRelaunch(checked, refreshMenu),
      }),
    ),
    ...onlyIf(
      !process.windowsStore,
      createPreferenceCheckbox({
        id: "launchAtLogin",
        label: t(isWindows() ? "menus.launchAtLoginWindows" : "menus.launchAtLogin"),
        key: "isLaunchAtLoginEnabled",
        atom: settings.isLaunchAtLoginEnabledAtom,
        set: settings.setIsLaunchAtLoginEnabled,
      }),
    ),
  ];
}

/**
 * The keys serve as item ids and translation keys, the values as the argument of both zoom
 * functions. `as const` keeps the values as literal types instead of plain strings.
 */
const ZOOM_CHANGES = { resetZoom: "reset", zoomIn: "in", zoomOut: "out" } as const;

function createZoomItems(): MenuEntry[] {
  // The click handler looks up the change by the `id` given here, not by the id of the finished
  // item. This lets a copy take another id and still zoom the same way.
  const item = (id: keyof typeof ZOOM_CHANGES, key: string) =>
    actionItem({
      id,
      label: t(`menus.${id}`),
      accelerator: `CommandOrControl+${key}`,
      click: onFocusedPage(
        (window) => adjustActiveSurfaceZoom(window, ZOOM_CHANGES[id]),
        (page) => zoomPage(page, ZOOM_CHANGES[id]),
      ),
    });
  // An item has one accelerator, so each further key gets a hidden copy.
  const alias = (id: string, original: MenuEntry) => ({
    ...original,
    id,
    visible: false,
    acceleratorWorksWhenHidden: true,
  });
  // Electron uses "+" to separate the keys of an accelerator, so that key is written as "Plus". As
  // an example of an alias, item("zoomIn", "=") gets CommandOrControl+= and a handler for "in";
  // the copy then changes the id to "zoomInPlusAlias" and hides it, keeping both.
  return [
    item("resetZoom", "0"),
    item("zoomIn", "Plus"),
    alias("zoomInPlusAlias", item("zoomIn", "=")),
    item("zoomOut", "-"),
    alias("zoomInNumpadAlias", item("zoomIn", "numadd")),
    alias("zoomOutNumpadAlias", item("zoomOut", "numsub")),
    alias("resetZoomNumpadAlias", item("resetZoom", "num0")),
  ];
}
