import type * as Electron from "electron";
import { connectApplication } from "./engine/application.ts";
import { ipcMain } from "./engine/ipcMain.ts";
import { net } from "./engine/net.ts";
import { protocol } from "./engine/protocol.ts";
import { session } from "./engine/session.ts";
import { webContents } from "./engine/webContents.ts";
import { WebFrameMain as webFrameMain } from "./engine/webFrameMain.ts";
import { isApplicationRun } from "./settings.ts";
import { app } from "./shell/app.ts";
import { BaseWindow } from "./shell/baseWindow.ts";
import { BrowserWindow } from "./shell/browserWindow.ts";
import { readBrowserArguments } from "./shell/commandLine.ts";
import { emitSafely, emitVetoable } from "./shell/events.ts";
import { getPath } from "./shell/paths.ts";
import { becomeReady } from "./shell/readiness.ts";
import { safeStorage } from "./shell/safeStorage.ts";
import { getDisplayMatching, screen } from "./shell/screen.ts";
import { unbuiltModule } from "./shell/unbuilt.ts";
import { View, WebContentsView } from "./shell/view.ts";

connectApplication({
  browserSwitches: readBrowserArguments,
  sessionDataPath: () => getPath("sessionData"),
  userAgent: () => app.userAgentFallback,
  getDisplaySize: (bounds) => getDisplayMatching(bounds).size,
  createWindow: (options) => new BrowserWindow(options) as never,
  webContentsCreated: (contents) => void emitVetoable(app, "web-contents-created", contents),
  sessionCreated: (created) => emitSafely(app, "session-created", created),
});

// An application's launch says when; a unit test has imported all that it needs by then.
if (!isApplicationRun()) queueMicrotask(becomeReady);

export {
  app,
  BaseWindow,
  BrowserWindow,
  ipcMain,
  net,
  protocol,
  safeStorage,
  screen,
  session,
  View,
  WebContentsView,
  webContents,
  webFrameMain,
};

// The whole class is there, or throws its name: the compiler says when a member is missing.
BaseWindow satisfies typeof Electron.BaseWindow;
BrowserWindow satisfies typeof Electron.BrowserWindow;
View satisfies typeof Electron.View;
WebContentsView satisfies typeof Electron.WebContentsView;

export const Menu = unbuiltModule<typeof Electron.Menu>("Menu");
export const MenuItem = unbuiltModule<typeof Electron.MenuItem>("MenuItem");
export const Tray = unbuiltModule<typeof Electron.Tray>("Tray");
export const Notification = unbuiltModule<typeof Electron.Notification>("Notification");
export const ClipboardItem = unbuiltModule<typeof Electron.ClipboardItem>("ClipboardItem");
export const autoUpdater = unbuiltModule<Electron.AutoUpdater>("autoUpdater");
export const clipboard = unbuiltModule<Electron.Clipboard>("clipboard");
export const desktopCapturer = unbuiltModule<Electron.DesktopCapturer>("desktopCapturer");
export const dialog = unbuiltModule<Electron.Dialog>("dialog");
export const globalShortcut = unbuiltModule<Electron.GlobalShortcut>("globalShortcut");
export const nativeImage = unbuiltModule<typeof Electron.nativeImage>("nativeImage");
export const nativeTheme = unbuiltModule<Electron.NativeTheme>("nativeTheme");
export const powerMonitor = unbuiltModule<Electron.PowerMonitor>("powerMonitor");
export const powerSaveBlocker = unbuiltModule<Electron.PowerSaveBlocker>("powerSaveBlocker");
export const shell = unbuiltModule<Electron.Shell>("shell");
export const systemPreferences = unbuiltModule<Electron.SystemPreferences>("systemPreferences");

// Electron has these, and the application has no use for them.
export const BrowserView = unbuiltModule("BrowserView");
export const ImageView = unbuiltModule("ImageView");
export const MessageChannelMain = unbuiltModule("MessageChannelMain");
export const ShareMenu = unbuiltModule("ShareMenu");
export const TouchBar = unbuiltModule("TouchBar");
export const WebSocket = unbuiltModule("WebSocket");
export const contentTracing = unbuiltModule("contentTracing");
export const crashReporter = unbuiltModule("crashReporter");
export const inAppPurchase = unbuiltModule("inAppPurchase");
export const netLog = unbuiltModule("netLog");
export const pushNotifications = unbuiltModule("pushNotifications");
export const utilityProcess = unbuiltModule("utilityProcess");
