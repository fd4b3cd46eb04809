// Must be the first import: it listens for deep links, which the OS may deliver at any moment.
import "./app/launch/earlyLaunchCapture.ts";
import { ipcMain, webContents } from "electron";
import {
  exitWithoutInstanceLock,
  handleLoadFailure,
  prepareEarlyStartup,
} from "./app/launch/prepareEarlyStartup.ts";
import { requestInstanceLock } from "./platform/instanceLock.ts";
import { installMainRuntime } from "./platform/mainRuntime.ts";

installMainRuntime({ channels: ipcMain, listPages: () => webContents.getAllWebContents() });

if (prepareEarlyStartup()) {
  if (requestInstanceLock()) {
    // Imported lazily so that a second instance, which only forwards its arguments, exits quickly.
    void import("./app/start.ts").then(({ start }) => start(), handleLoadFailure);
  } else {
    exitWithoutInstanceLock();
  }
}
