import { contextBridge, ipcRenderer } from "electron";
import type { DesktopIpcChannel } from "../ipc/contracts.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { ACTION_BUS_FORWARD_CHANNEL } from "../store/actionBusProtocol.shared.ts";
import { WORKSPACE_VIEW_UNREAD_CHANGED, WORKSPACE_VIEW_USER_LOGGED_IN } from "../store/actions.shared.ts";
import { PAGE_LEAVING_CHANNEL } from "./pageLeaving.shared.ts";

const logger = createLogger("serverView/bridge");

const MAX_BADGE = 9999;
/** Not imported: the schemas would come with it, into every workspace's page. */
const COLOR_SCHEME_REPORT_CHANNEL: DesktopIpcChannel = "workspace:color-scheme-report";

/** Whatever address is named here, the main process takes the report for the workspace that the page is shown in. */
function forwardWorkspaceAction(type: string, payload: object): void {
  try {
    const url = new URL("/", location.href).href;
    ipcRenderer.send(ACTION_BUS_FORWARD_CHANNEL, { type, payload: { url, ...payload } });
  } catch (error) {
    logger.warn("[Zorbel] Failed to forward a workspace action", error);
  }
}

function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}

/** What a hosted workspace page may tell the application. */
const workspaceBridge = {
  setBadge(badge?: unknown): void {
    if (badge !== undefined && badge !== "•" && !isCount(badge)) return;
    forwardWorkspaceAction(WORKSPACE_VIEW_UNREAD_CHANGED, {
      badge: isCount(badge) ? Math.min(badge, MAX_BADGE) : badge,
    });
  },
  setUserLoggedIn(userLoggedIn: unknown): void {
    if (typeof userLoggedIn !== "boolean") return;
    forwardWorkspaceAction(WORKSPACE_VIEW_USER_LOGGED_IN, { userLoggedIn });
  },
  setColorScheme(scheme: unknown): void {
    if (scheme === "light" || scheme === "dark") ipcRenderer.send(COLOR_SCHEME_REPORT_CHANNEL, scheme);
  },
  isHomeView: process.argv.includes("--zorbel-home-view"),
};

if (process.isMainFrame) contextBridge.exposeInMainWorld("Zorbel", workspaceBridge);

navigation.addEventListener("navigate", ({ destination, formData }) => {
  // What a form sends along cannot be sent again later.
  if (!destination.sameDocument) ipcRenderer.send(PAGE_LEAVING_CHANNEL, formData ? null : destination.url);
});
