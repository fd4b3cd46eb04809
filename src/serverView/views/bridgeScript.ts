import { existsSync } from "node:fs";
import path from "node:path";
import { app, type WebPreferences } from "electron";
import { isOnWayland } from "../../platform/displayServer.ts";
import { areOsToastsBlocked } from "../../platform/nativeHelpers/windowsNotificationState.ts";
import { HOME_TAB_ID } from "../../servers/server.shared.ts";
import { getChromeScheme } from "./chromeScheme.ts";
import { logger } from "./log.ts";

let bridgeScriptPath: string | null = null;

/** Returns null if the script is missing. Workspaces still load then, but can't report to the app. */
export function resolveBridgeScriptPath(): string | null {
  const file = path.join(app.getAppPath(), "app", "workspace.bridge.js");
  if (existsSync(file)) return file;
  logger.warn("[wcv] workspace bridge script is missing", file);
  return null;
}

export function setWebContentsViewBridgeScriptPath(file: string | null): void {
  bridgeScriptPath = file;
}

/** Returns the preload script and the arguments it needs before the page's first paint. */
export function buildBridgePreferences(tabId: string, isRailBeside: boolean): WebPreferences {
  return {
    ...(bridgeScriptPath && { preload: bridgeScriptPath }),
    additionalArguments: [
      `--zorbel-chrome-scheme=${getChromeScheme()}`,
      `--zorbel-workspace-rail=${isRailBeside ? "1" : "0"}`,
      ...(areOsToastsBlocked() ? ["--zorbel-os-notifications-blocked"] : []),
      ...(tabId === HOME_TAB_ID ? ["--zorbel-home-view"] : []),
      ...(isOnWayland() ? ["--zorbel-ozone-platform=wayland"] : []),
    ],
  };
}
