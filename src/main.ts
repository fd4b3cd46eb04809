// First of all: the system may be about to hand over a link.
import "./app/launch/earlyLaunchCapture.ts";
import { app, ipcMain, webContents } from "electron";
import { prepareEarlyStartup } from "./app/launch/prepareEarlyStartup.ts";
import { installMainRuntime } from "./platform/mainRuntime.ts";

installMainRuntime({ channels: ipcMain, listPages: () => webContents.getAllWebContents() });

if (prepareEarlyStartup()) {
  if (app.requestSingleInstanceLock()) {
    // Everything else loads now and not before: a second launch only hands over its arguments.
    void import("./app/start.ts").then(({ start }) => start());
  } else {
    app.exit(0);
  }
}
