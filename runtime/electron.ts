import type * as Electron from "electron";
import { connectApplication } from "./engine/applicationHooks.ts";
import { ipcMain } from "./engine/ipcMain.ts";
import { net } from "./engine/net.ts";
import { protocol } from "./engine/protocol.ts";
import { session } from "./engine/session.ts";
import { isForeignPage, webContents } from "./engine/webContents.ts";
import { WebFrameMain as webFrameMain } from "./engine/webFrameMain.ts";
import { WebSocket } from "./engine/webSocket.ts";
import { isApplicationRun } from "./settings.ts";
import { app } from "./shell/app.ts";
import { autoUpdater } from "./shell/autoUpdater.ts";
import { BaseWindow } from "./shell/baseWindow.ts";
import { BrowserWindow } from "./shell/browserWindow.ts";
import { ClipboardItem, clipboard } from "./shell/clipboard.ts";
import { readBrowserArguments } from "./shell/commandLine.ts";
import { crashReporter } from "./shell/crashReporter.ts";
import { desktopCapturer, drawSourceById } from "./shell/desktopCapturer.ts";
import { dialog, showDownloadDialog, showPageDialog } from "./shell/dialog.ts";
import { getDisplayMatching, screen } from "./shell/displays.ts";
import { globalShortcut } from "./shell/globalShortcut.ts";
import { Menu, MenuItem } from "./shell/menu.ts";
import { hasAccelerator, pressAccelerator } from "./shell/menuControls.ts";
import { nativeImage } from "./shell/nativeImage.ts";
import { nativeTheme } from "./shell/nativeTheme.ts";
import { Notification } from "./shell/notification.ts";
import { getPath } from "./shell/paths.ts";
import { powerMonitor, powerSaveBlocker } from "./shell/power.ts";
import { becomeReady } from "./shell/readiness.ts";
import { safeStorage } from "./shell/safeStorage.ts";
import { emitSafely, emitVetoable } from "./shell/shellEvents.ts";
import { systemPreferences } from "./shell/systemPreferences.ts";
import { shell } from "./shell/systemShell.ts";
import { Tray } from "./shell/tray.ts";
import { unbuiltModule } from "./shell/unbuilt.ts";
import { View, WebContentsView } from "./shell/view.ts";

const findWindow = (contents: unknown) => BrowserWindow.fromWebContents(contents as Electron.WebContents);

connectApplication({
  browserSwitches: readBrowserArguments,
  sessionDataPath: () => getPath("sessionData"),
  userAgent: () => app.userAgentFallback,
  getDisplay: getDisplayMatching,
  getTheme: () => nativeTheme,
  hasAccelerator: (contents, input) =>
    !isForeignPage(contents) && hasAccelerator(findWindow(contents), input),
  pressAccelerator: (contents, input) =>
    !isForeignPage(contents) && pressAccelerator(findWindow(contents), input),
  showPageDialog: (contents, shown) => showPageDialog(findWindow(contents), shown),
  chooseSavePath: (contents, name, signal) =>
    showDownloadDialog(contents && findWindow(contents), name, signal),
  drawCaptureSource: drawSourceById,
  // Fire and forget: the permission was already granted, and the page gets no result.
  openExternal: (url) => void shell.openExternal(url).catch(() => {}),
  createWindow: (options) => new BrowserWindow(options) as never,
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
nativeImage satisfies Omit<typeof Electron.nativeImage, "prototype">;

// Electron modules that the application does not use.
export const BrowserView = unbuiltModule("BrowserView");
export const ImageView = unbuiltModule("ImageView");
export const MessageChannelMain = unbuiltModule("MessageChannelMain");
export const ShareMenu = unbuiltModule("ShareMenu");
export const TouchBar = unbuiltModule("TouchBar");
export const contentTracing = unbuiltModule("contentTracing");
export const inAppPurchase = unbuiltModule("inAppPurchase");
export const netLog = unbuiltModule("netLog");
export const pushNotifications = unbuiltModule("pushNotifications");
export const utilityProcess = unbuiltModule("utilityProcess");
