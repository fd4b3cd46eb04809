import { ipcRenderer } from "electron";
import { createLogger } from "../../../logging/logger.shared.ts";
import { ACTION_BUS_FORWARD_CHANNEL } from "../../../store/actionBusProtocol.shared.ts";
import {
  WORKSPACE_VIEW_UNREAD_CHANGED,
  WORKSPACE_VIEW_USER_LOGGED_IN,
} from "../../../store/actions.shared.ts";
import { getWorkspaceServerUrl } from "../serverUrl.bridge.ts";

const logger = createLogger("serverView/bridgeActions");

const MAX_WORKSPACE_BADGE_COUNT = 9999;
/** The web app reports "logged out" for a moment while it renews its session. */
const USER_LOGGED_OUT_DEBOUNCE_MS = 2000;

/** The main process applies the action to the sender's own workspace, whatever `url` says. */
function forwardWorkspaceAction(
  type: typeof WORKSPACE_VIEW_UNREAD_CHANGED | typeof WORKSPACE_VIEW_USER_LOGGED_IN,
  payload: object,
): void {
  try {
    ipcRenderer.send(ACTION_BUS_FORWARD_CHANNEL, {
      type,
      payload: { url: getWorkspaceServerUrl(), ...payload },
    });
  } catch (error) {
    logger.warn("[Zorbel] Failed to forward a workspace action", error);
  }
}

function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}

export function createSideBarMembers() {
  let loggedOutTimer: ReturnType<typeof setTimeout> | undefined;

  function forwardLoggedIn(userLoggedIn: boolean): void {
    clearTimeout(loggedOutTimer);
    loggedOutTimer = undefined;
    forwardWorkspaceAction(WORKSPACE_VIEW_USER_LOGGED_IN, { userLoggedIn });
  }

  return {
    setBadge(badge?: unknown): void {
      if (badge !== undefined && badge !== "•" && !isCount(badge)) return;
      forwardWorkspaceAction(WORKSPACE_VIEW_UNREAD_CHANGED, {
        badge: isCount(badge) ? Math.min(badge, MAX_WORKSPACE_BADGE_COUNT) : badge,
      });
    },
    setUserLoggedIn(userLoggedIn: unknown, options?: { immediate?: unknown }): void {
      if (typeof userLoggedIn !== "boolean") return;
      if (userLoggedIn || options?.immediate === true) forwardLoggedIn(userLoggedIn);
      else loggedOutTimer ??= setTimeout(() => forwardLoggedIn(false), USER_LOGGED_OUT_DEBOUNCE_MS);
    },
  };
}
