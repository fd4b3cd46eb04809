/*
 * Builds the module that offers Electron's API on top of the engine and the shell. Loading it
 * first hands the engine its hooks into the shell, through which pages reach windows, menus,
 * dialogs and application events without the engine importing those classes here. The exports then
 * combine objects from both sides, and type checks compare many of them with Electron's own
 * declarations. In a unit test, readiness follows in a microtask, after the hooks are connected.
 */
import type * as Electron from "electron";
import { connectApplication } from "./engine/applicationHooks.ts";
import { ipcMain } from "./engine/ipc/ipcMain.ts";
import { net } from "./engine/network/net.ts";
import { protocol } from "./engine/network/protocol.ts";
import { WebSocket } from "./engine/network/webSocket.ts";
import { isForeignPage, webContents } from "./engine/pages/webContents.ts";
import { WebFrameMain as webFrameMain } from "./engine/pages/webFrameMain.ts";
import { session } from "./engine/session/session.ts";
import { isApplicationRun } from "./settings.ts";
import { app } from "./shell/application/app.ts";
import { autoUpdater } from "./shell/application/autoUpdater.ts";
import { readBrowserArguments } from "./shell/application/commandLine.ts";
import { crashReporter } from "./shell/application/crashReporter.ts";
import { getPath } from "./shell/application/paths.ts";
import { becomeReady } from "./shell/application/readiness.ts";
import { dialog, showDownloadDialog, showPageDialog } from "./shell/dialogs/dialog.ts";
import { nativeImage } from "./shell/images/nativeImage.ts";
import { Menu, MenuItem } from "./shell/menus/menu.ts";
import { hasAccelerator, pressAccelerator } from "./shell/menus/menuControls.ts";
import { Tray } from "./shell/menus/tray.ts";
import { Notification } from "./shell/notifications/notification.ts";
import { desktopCapturer, drawSourceById } from "./shell/screenCapture/desktopCapturer.ts";
import { emitSafely, emitVetoable } from "./shell/shellEvents.ts";
import { ClipboardItem, clipboard } from "./shell/system/clipboard.ts";
import { globalShortcut } from "./shell/system/globalShortcut.ts";
import { nativeTheme } from "./shell/system/nativeTheme.ts";
import { powerMonitor, powerSaveBlocker } from "./shell/system/power.ts";
import { safeStorage } from "./shell/system/safeStorage.ts";
import { systemPreferences } from "./shell/system/systemPreferences.ts";
import { shell } from "./shell/system/systemShell.ts";
import { unbuiltModule } from "./shell/unbuilt.ts";
import { BaseWindow } from "./shell/windows/baseWindow.ts";
import { BrowserWindow } from "./shell/windows/browserWindow.ts";
import { getDisplayMatching, screen } from "./shell/windows/displays.ts";
import { View, WebContentsView } from "./shell/windows/view.ts";

/**
 * The engine's contents class is not Electron's declared type, so the parameter is `unknown` and
 * the cast happens in this one place.
 */
const findWindow = (contents: unknown) => BrowserWindow.fromWebContents(contents as Electron.WebContents);

// These entries are merged over the engine's defaults, so a hook that is left out here silently
// keeps its default, such as a menu lookup that always answers false.
connectApplication({
  browserSwitches: readBrowserArguments,
  sessionDataPath: () => getPath("sessionData"),
  // Read on each call, so a value that the application assigns later is still seen.
  userAgent: () => app.userAgentFallback,
  getDisplay: getDisplayMatching,
  // Returns the live object rather than a copy, so the engine reads the current theme values
  // whenever it asks.
  getTheme: () => nativeTheme,
  // The foreign page check comes first: for such a page the answer is false and the window's menu
  // is not consulted. The next hook must keep the same condition, or a key could be reported as an
  // accelerator and then not pressed.
  hasAccelerator: (contents, input) =>
    !isForeignPage(contents) && hasAccelerator(findWindow(contents), input),
  pressAccelerator: (contents, input) =>
    !isForeignPage(contents) && pressAccelerator(findWindow(contents), input),
  showPageDialog: (contents, shown) => showPageDialog(findWindow(contents), shown),
  // A download may have no contents. Then `contents &&` passes undefined on as the window instead
  // of looking one up.
  chooseSavePath: (contents, shown, signal) =>
    showDownloadDialog(contents && findWindow(contents), shown, signal),
  drawCaptureSource: drawSourceById,
  // Fire and forget: the permission was already granted, and the page gets no result.
  openExternal: (url) => void shell.openExternal(url).catch(() => {}),
  // `options` may carry a `webContents` that Electron's types do not declare, so it must be passed
  // on whole. The `never` cast switches off the compiler's check of the returned window against
  // Electron's type.
  createWindow: (options) => new BrowserWindow(options) as never,
  // The hook must emit before it returns, so the call stays synchronous, and `void` discards its
  // result because the engine expects none.
  webContentsCreated: (contents) => void emitVetoable(app, "web-contents-created", contents),
  sessionCreated: (created) => emitSafely(app, "session-created", created),
});

// launch.ts emits 'ready' in an application run. In a unit test, it follows the initial imports.
if (!isApplicationRun()) queueMicrotask(becomeReady);

export {
  app,
  autoUpdater,
  BaseWindow,
  BrowserWindow,
  ClipboardItem,
  clipboard,
  crashReporter,
  desktopCapturer,
  dialog,
  globalShortcut,
  ipcMain,
  Menu,
  MenuItem,
  Notification,
  nativeImage,
  nativeTheme,
  net,
  powerMonitor,
  powerSaveBlocker,
  protocol,
  safeStorage,
  screen,
  session,
  shell,
  systemPreferences,
  Tray,
  View,
  WebContentsView,
  WebSocket,
  webContents,
  webFrameMain,
};

// Compile-time check that every member of these classes is either implemented or listed as unbuilt.
BaseWindow satisfies typeof Electron.BaseWindow;
BrowserWindow satisfies typeof Electron.BrowserWindow;
View satisfies typeof Electron.View;
WebContentsView satisfies typeof Electron.WebContentsView;
Menu satisfies typeof Electron.Menu;
MenuItem satisfies typeof Electron.MenuItem;
Notification satisfies typeof Electron.Notification;
Tray satisfies typeof Electron.Tray;
ClipboardItem satisfies typeof Electron.ClipboardItem;
// Electron declares `nativeImage` as a class, whose type includes `prototype`. That property is
// left out of the comparison, so a plain object can pass.
nativeImage satisfies Omit<typeof Electron.nativeImage, "prototype">;

// Electron modules that the application does not use.
export const BrowserView = unbuiltModule("BrowserView");
/**
 * A named import of an export that does not exist fails while modules are linked, before any code
 * runs. These names must therefore stay exported even though they have no implementation.
 */
export const ImageView = unbuiltModule("ImageView");
export const MessageChannelMain = unbuiltModule("MessageChannelMain");
export const ShareMenu = unbuiltModule("ShareMenu");
export const TouchBar = unbuiltModule("TouchBar");
export const contentTracing = unbuiltModule("contentTracing");
export const inAppPurchase = unbuiltModule("inAppPurchase");
export const netLog = unbuiltModule("netLog");
export const pushNotifications = unbuiltModule("pushNotifications");
export const utilityProcess = unbuiltModule("utilityProcess");
