import type { Notification } from "electron";
import { createLogger } from "../../logging/logger.shared.ts";
import { revealRootWindowForUserActivation } from "../../rootWindow/visibility.ts";
import { findServerById, findServerByReference } from "../../servers/serverIdentity.shared.ts";
import { isChatTabUrl } from "../../servers/tabMatching.shared.ts";
import { getKnownServers } from "../../serverView/serverReferences.ts";
import { type EmitDirectNotificationEvent, findSourceFrame } from "../directEvents.ts";
import type { NotificationRegistry, NotificationState } from "../notificationRegistry.ts";
import { getSourceTabId } from "../notificationSource.ts";
import type { WorkspaceFocus } from "./workspaceFocus.ts";

const logger = createLogger("notifications");

/** Gives the focus time to reach the tab before the page handles the click. */
const CLICK_EVENT_DELAY_MS = 120;

/** A native notification, and the workspace that it was created for. */
export interface ListenerContext {
  readonly id: string;
  readonly notification: Notification;
  readonly serverUrl: string | undefined;
}

function isChatTab(serverReference: string, tabId: string): boolean {
  const tab = findServerByReference(getKnownServers(), serverReference)?.tabs?.find(({ id }) => id === tabId);
  return [tab?.url, tab?.originalUrl, tab?.currentUrl].some((url) => url && isChatTabUrl(url));
}

interface Dependencies {
  readonly registry: Pick<NotificationRegistry, "isNotificationUnavailable" | "notificationStates">;
  readonly focus: WorkspaceFocus;
  readonly emitDirectNotificationEvent: EmitDirectNotificationEvent;
}

export function createClickRouting({ registry, focus, emitDirectNotificationEvent }: Dependencies) {
  const pendingNotificationEventTimeouts = new Set<NodeJS.Timeout>();

  function runLater(delay: number, run: () => void): void {
    const timer = setTimeout(() => {
      pendingNotificationEventTimeouts.delete(timer);
      run();
    }, delay);
    pendingNotificationEventTimeouts.add(timer);
  }

  function routeNotificationClick(
    { source, targetUrl, isReturnRoute }: NotificationState,
    serverReference: string,
  ): void {
    const tabId = getSourceTabId(source);
    // Without a target, the page itself opens what the notification is about when it receives the click.
    const isPageThere = findSourceFrame(source) !== undefined;
    if (targetUrl && !(isReturnRoute && isPageThere)) {
      focus.focusWorkspaceTarget(serverReference, targetUrl);
    } else if (isPageThere || !tabId || isChatTab(serverReference, tabId)) {
      focus.focusNotificationSource(source, serverReference);
    } else {
      focus.focusWorkspaceChat(serverReference);
    }
  }

  return {
    handleNotificationClick(context: ListenerContext, close: () => void): void {
      const { id, notification } = context;
      const state = registry.notificationStates.get(id);
      if (state?.notification !== notification || registry.isNotificationUnavailable()) return;
      revealRootWindowForUserActivation().catch((error) =>
        logger.warn("Failed to reveal Zorbel for a notification click", error),
      );
      const { source, targetUrl } = state;
      const sourceTabId = getSourceTabId(source);
      const serverReference = state.serverReference ?? context.serverUrl;
      if (serverReference && !findServerById(getKnownServers(), serverReference)) {
        close();
        return;
      }
      logger.debug("Native notification clicked", {
        hasWorkspace: Boolean(serverReference),
        hasTarget: Boolean(targetUrl),
        hasSourceTab: Boolean(sourceTabId),
      });
      if (serverReference) routeNotificationClick(state, serverReference);
      const delay = sourceTabId ? CLICK_EVENT_DELAY_MS : 0;
      runLater(delay, () => {
        if (!registry.isNotificationUnavailable())
          void emitDirectNotificationEvent(source, id, { type: "click" });
      });
      // Windows removes a clicked toast without emitting 'close'.
      if (process.platform === "win32") {
        runLater(delay, () => {
          if (registry.notificationStates.get(id)?.notification === notification) close();
        });
      }
    },
    cancelPendingClicks(): void {
      for (const timer of pendingNotificationEventTimeouts) clearTimeout(timer);
      pendingNotificationEventTimeouts.clear();
    },
  };
}

export type ClickRouting = ReturnType<typeof createClickRouting>;
