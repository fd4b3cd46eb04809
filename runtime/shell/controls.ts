import { applicationControls } from "./applicationControls.ts";
import { updateControls } from "./autoUpdater.ts";
import { clipboardControls } from "./clipboard.ts";
import { displayControls } from "./displays.ts";
import { shortcutControls } from "./globalShortcut.ts";
import { menuControls } from "./menuControls.ts";
import { messageBoxControls } from "./messageBoxRegistry.ts";
import { themeControls } from "./nativeTheme.ts";
import { notificationControls } from "./notification.ts";
import { powerControls } from "./power.ts";
import { credentialStoreControls } from "./safeStorage.ts";
import { systemBrowserControls } from "./systemBrowser.ts";
import { systemIntegrationControls } from "./systemIntegration.ts";
import { preferenceControls } from "./systemPreferences.ts";
import { systemShellControls } from "./systemShell.ts";
import { trayControls } from "./tray.ts";
import { windowControls } from "./windowControls.ts";

/** The automation controls: they simulate user and OS actions, and inspect the resulting state. */
export const controls = {
  application: applicationControls,
  clipboard: clipboardControls,
  credentialStore: credentialStoreControls,
  displays: displayControls,
  menus: menuControls,
  messageBoxes: messageBoxControls,
  notifications: notificationControls,
  power: powerControls,
  preferences: preferenceControls,
  shortcuts: shortcutControls,
  system: systemIntegrationControls,
  systemBrowser: systemBrowserControls,
  systemShell: systemShellControls,
  theme: themeControls,
  tray: trayControls,
  updates: updateControls,
  windows: windowControls,
};
