import { contextBridge, ipcRenderer } from "electron";
import type { DesktopIpcArgs, DesktopIpcChannel } from "../../ipc/contracts.shared.ts";
import { MAX_PAGE_LEAVING_URL_LENGTH, PAGE_LEAVING_CHANNEL } from "../../ipc/pageLeaving.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { ACTION_BUS_FORWARD_CHANNEL } from "../../store/actionBusProtocol.shared.ts";
import { WORKSPACE_VIEW_UNREAD_CHANGED, WORKSPACE_VIEW_USER_LOGGED_IN } from "../../store/actions.shared.ts";

const logger = createLogger("serverView/bridge");

const MAX_BADGE = 9999;

/** Type-checked only: importing the contracts would bundle their schemas into every hosted page. */
function report<Channel extends DesktopIpcChannel>(channel: Channel, ...args: DesktopIpcArgs<Channel>): void {
  ipcRenderer.send(channel, ...args);
}

/** The main process applies the action to the sender's own workspace, whatever `url` says. */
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

/** The API exposed to hosted pages as `window.Zorbel`. */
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
  setMeetingActive(isActive: unknown): void {
    report("workspace-media/state-changed", { state: isActive ? "meeting-active" : "meeting-inactive" });
  },
  setColorScheme(scheme: unknown): void {
    if (scheme === "light" || scheme === "dark") report("workspace:color-scheme-report", scheme);
  },
  isHomeView: process.argv.includes("--zorbel-home-view"),
  setClipUnsavedState(isUnsaved: unknown): Promise<boolean> {
    return ipcRenderer.invoke("clip/set-unsaved-state" satisfies DesktopIpcChannel, isUnsaved);
  },
};

if (process.isMainFrame) contextBridge.exposeInMainWorld("Zorbel", workspaceBridge);

navigation.addEventListener("navigate", ({ destination, formData }) => {
  if (destination.sameDocument) return;
  // Form data can't be replayed later. An overlong URL would make the main process drop the whole report.
  const isRepeatable = !formData && destination.url.length <= MAX_PAGE_LEAVING_URL_LENGTH;
  report(PAGE_LEAVING_CHANNEL, isRepeatable ? destination.url : null);
});
