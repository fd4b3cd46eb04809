import { randomUUID } from "node:crypto";
import { createLogger } from "../../logging/logger.shared.ts";
import { tabNavigation } from "../../rootWindow/rootPage/tabNavigation.ts";
import { revealRootWindowForUserActivation } from "../../rootWindow/visibility.ts";
import {
  findServerById,
  findServerByReference,
  getServerId,
  tryNormalizeHttpUrl,
} from "../../servers/serverIdentity.shared.ts";
import {
  buildChatTabUrl,
  findMatchingTab,
  findPreferredWorkspaceChatTab,
} from "../../servers/tabMatching.shared.ts";
import { classifyUrl } from "../../servers/tabRouting.shared.ts";
import type { ViewIdentity } from "../../servers/viewKey.shared.ts";
import { downloadFileLink } from "../../serverView/routing/fileLinks.ts";
import { findMeetingTab } from "../../serverView/routing/workspaceRouting.ts";
import {
  getKnownServers,
  getWorkspaceReference,
  selectWorkspaceTab,
  switchToWorkspace,
} from "../../serverView/serverReferences.ts";
import { SERVER_TAB_ADDED, WORKSPACE_VIEW_FOCUS_REQUESTED } from "../../store/actions.shared.ts";
import { dispatch } from "../../store/store.shared.ts";
import { type NotificationRegistry, notificationRegistry } from "../notificationRegistry.ts";
import { getSourceTabId, type NotificationSource } from "../notificationSource.ts";

const logger = createLogger("notifications");

interface ChatFocusOptions {
  readonly targetUrl?: string;
  /** The tab that must not be used, even if it shows a chat. */
  readonly excludeTabId?: string;
}

/**
 * Returns the server id that selects the workspace. If two accounts are members of it, the selected account
 * wins.
 */
function resolveServerSelectionReference(server: string): string {
  const servers = getKnownServers();
  const url = tryNormalizeHttpUrl(server);
  const selected = getWorkspaceReference();
  const selectedUrl = selected && findServerById(servers, selected)?.url;
  if (selected && url && tryNormalizeHttpUrl(selectedUrl) === url) return selected;
  const known = findServerByReference(servers, server);
  return known ? getServerId(known) : (url ?? server);
}

function resolveServerUrl(serverReference: string): string {
  const known = findServerByReference(getKnownServers(), serverReference);
  return known?.url ?? tryNormalizeHttpUrl(serverReference) ?? serverReference;
}

/** Moves a target on another host of the workspace to `workspaceUrl`. Returns undefined for a foreign target. */
function resolveSameOriginNotificationTarget(targetUrl: string, workspaceUrl: string): string | undefined {
  const { serverUrl, url } = classifyUrl(targetUrl, [workspaceUrl]);
  return serverUrl && url;
}

function reveal(failureMessage: string): void {
  revealRootWindowForUserActivation().catch((error) => logger.error(failureMessage, error));
}

function requestFocus(reference: string): void {
  dispatch({ type: WORKSPACE_VIEW_FOCUS_REQUESTED, payload: { url: reference, view: "server" } });
}

/** Selects the tab, or a new one for the URL if `existingTabId` is undefined. Returns its id. */
function selectTab(reference: string, existingTabId: string | undefined, tabUrl: string): string {
  const tabId = existingTabId ?? randomUUID();
  selectWorkspaceTab(reference, existingTabId);
  if (!existingTabId) dispatch({ type: SERVER_TAB_ADDED, payload: { serverUrl: reference, tabUrl, tabId } });
  return tabId;
}

function loadInTab(serverReference: string, existingTabId: string, tabUrl: string): void {
  tabNavigation.navigateTab({
    serverReference,
    tabUrl,
    options: { existingTabId, skipStateDispatch: true },
  });
}

/**
 * Brings a workspace forward, and in it a tab or a chat. A `server` argument is a server id or a workspace
 * URL. During a shutdown nothing happens.
 */
export function createWorkspaceFocus(registry: Pick<NotificationRegistry, "isNotificationUnavailable">) {
  function focusWorkspace(server: string): void {
    if (registry.isNotificationUnavailable()) return;
    switchToWorkspace(resolveServerSelectionReference(server));
    reveal("Failed to focus workspace for notification click:");
  }

  /** Shows the page, chat or meeting, or downloads the file. Returns the tab of a page or meeting. */
  function focusWorkspaceTarget(server: string, targetUrl: string): ViewIdentity | undefined {
    if (registry.isNotificationUnavailable()) return undefined;
    const reference = resolveServerSelectionReference(server);
    const target = classifyUrl(targetUrl, [resolveServerUrl(reference)]);
    const known = findServerByReference(getKnownServers(), reference);
    if (target.kind === "chat") {
      focusWorkspaceChat(server, { targetUrl });
      return undefined;
    }
    if (!target.serverUrl || !known) {
      focusWorkspace(server);
      return undefined;
    }
    if (target.kind === "download") {
      focusWorkspace(server);
      downloadFileLink(getServerId(known), target.url);
      return undefined;
    }
    const meetingTabId = findMeetingTab(getServerId(known), target);
    const existingTabId = meetingTabId ?? findMatchingTab(known.tabs ?? [], target.url)?.id;
    const tabId = selectTab(reference, existingTabId, target.url);
    if (!meetingTabId) loadInTab(reference, tabId, target.url);
    requestFocus(reference);
    reveal("Failed to route notification click to workspace target:");
    return { serverId: getServerId(known), tabId };
  }

  function focusWorkspaceChat(server: string, { targetUrl, excludeTabId }: ChatFocusOptions = {}): void {
    if (registry.isNotificationUnavailable()) return;
    const reference = resolveServerSelectionReference(server);
    const known = findServerByReference(getKnownServers(), reference);
    if (!known) {
      requestFocus(reference);
      reveal("Failed to reveal Zorbel for an unknown workspace:");
      return;
    }
    const chatUrl = buildChatTabUrl(known.url);
    const destination = (targetUrl && resolveSameOriginNotificationTarget(targetUrl, known.url)) || chatUrl;
    const candidates = (known.tabs ?? []).filter(({ id }) => id !== excludeTabId);
    const existing = findPreferredWorkspaceChatTab(candidates, chatUrl, destination);
    const tabId = selectTab(reference, existing?.id, destination);
    if (destination !== chatUrl) loadInTab(reference, tabId, destination);
    reveal("Failed to route notification click to chat tab:");
    requestFocus(reference);
  }

  /** Shows the tab that created the notification, or only the workspace if no tab did or the tab is closed. */
  function focusNotificationSource(source: NotificationSource, server: string): void {
    if (registry.isNotificationUnavailable()) return;
    switchToWorkspace(resolveServerSelectionReference(server), getSourceTabId(source));
    reveal("Failed to focus notification source:");
  }

  return { focusWorkspace, focusWorkspaceTarget, focusWorkspaceChat, focusNotificationSource };
}

export type WorkspaceFocus = ReturnType<typeof createWorkspaceFocus>;

export const workspaceFocus = createWorkspaceFocus(notificationRegistry);
export const { focusWorkspace, focusWorkspaceTarget, focusWorkspaceChat } = workspaceFocus;
