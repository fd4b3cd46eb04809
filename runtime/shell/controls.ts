import { applicationControls } from "./application/applicationControls.ts";
import { updateControls } from "./application/autoUpdater.ts";
import { messageBoxControls } from "./dialogs/messageBoxRegistry.ts";
import { menuControls } from "./menus/menuControls.ts";
import { trayControls } from "./menus/tray.ts";
import { notificationControls } from "./notifications/notification.ts";
import { clipboardControls } from "./system/clipboard.ts";
import { shortcutControls } from "./system/globalShortcut.ts";
import { themeControls } from "./system/nativeTheme.ts";
import { powerControls } from "./system/power.ts";
import { credentialStoreControls } from "./system/safeStorage.ts";
import { systemBrowserControls } from "./system/systemBrowser.ts";
import { systemIntegrationControls } from "./system/systemIntegration.ts";
import { preferenceControls } from "./system/systemPreferences.ts";
import { systemShellControls } from "./system/systemShell.ts";
import { displayControls } from "./windows/displays.ts";
import { windowControls } from "./windows/windowControls.ts";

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
