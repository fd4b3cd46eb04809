import type { BrowserWindow, WebContents } from "electron";
import type { ActivateTabOptions } from "../../ipc/paneMessages.shared.ts";
import { isHttpUrl, tryParseUrl } from "../../lang/urls.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { sanitizeErrorForLog, sanitizeUrlForLog } from "../../logging/scrubbing.shared.ts";
import { tabNavigation } from "../../rootWindow/rootPage/tabNavigation.ts";
import { revealWindow } from "../../rootWindow/visibility.ts";
import { HOME_TAB_ID } from "../../servers/server.shared.ts";
import { areUrlsEquivalent, buildChatTabUrl, isLinkToLiveSession } from "../../servers/tabMatching.shared.ts";
import { classifyUrl, type UrlTarget } from "../../servers/tabRouting.shared.ts";
import { sanitizeWorkspaceUrlForPersistence } from "../../servers/urlPersistence.shared.ts";
import {
  getMatchingServerUrl,
  isWorkspaceNavigationUrlAllowed,
  withServerOrigin,
} from "../../servers/workspaceUrls.shared.ts";
import { openExternal } from "../../state/settings/externalProtocols.ts";
import { confirmWorkspaceDocumentDisruption } from "../../workspaceContents/disruptionGuard.ts";
import {
  isServerWebContentsInMeeting,
  isServerWebContentsOccupied,
} from "../../workspaceContents/mediaOwnership.ts";
import { leaveDocument } from "../../workspaceContents/pageConsent.ts";
import { getTargetUrl } from "../../workspaceContents/pageState.ts";
import {
  getTabIdByWebContentsId,
  getWebContentsByServerReference,
  listWebContentsByServerReference,
} from "../../workspaceContents/workspaceContents.ts";
import {
  getKnownServerUrls,
  resolveServerReferenceToActualUrl,
  resolveServerUrlToReference,
  switchToWorkspace,
} from "../serverReferences.ts";
import { discardedPages } from "../views/loading/discardedPages.ts";
import { downloadFileLink } from "./fileLinks.ts";

const logger = createLogger("serverView/openTab");

export interface WorkspaceRouteOptions {
  /** URL or id of the workspace to use when the target matches none. */
  readonly fallbackServerUrl?: string;
  /** The server id to prefer when two accounts are members of the same workspace. */
  readonly preferredServerReference?: string;
  /** Identifies the caller in the log. */
  readonly reason: string;
  /** If not set, the target loads in the workspace's home tab. */
  readonly openInTab?: boolean;
  /** With `openInTab`: opens the tab without switching to it. */
  readonly background?: boolean;
}

interface Route extends UrlTarget {
  readonly window: BrowserWindow;
  readonly serverUrl: string;
  readonly serverReference: string;
  readonly reason: string;
}

/**
 * Opens a URL in the workspace it belongs to, or downloads it there if it is a file. An http(s) URL that matches
 * no workspace opens in the system browser. Returns false if the URL was refused. The user may still decline a
 * home tab navigation after this has returned true.
 */
export function routeInternalWorkspaceUrl(
  window: BrowserWindow,
  targetUrl: string | UrlTarget,
  options: WorkspaceRouteOptions,
): boolean {
  const { preferredServerReference = "", reason, openInTab, background = false } = options;
  const target = typeof targetUrl === "string" ? classifyUrl(targetUrl, getKnownServerUrls()) : targetUrl;
  const serverUrl = target.serverUrl ?? findFallback(options);
  if (!serverUrl) return routeWithoutWorkspace(target.url, options);

  const preferred = isHttpUrl(preferredServerReference) ? undefined : preferredServerReference;
  const serverReference = resolveServerUrlToReference(serverUrl, preferred) ?? serverUrl;
  const route = { ...target, window, serverUrl, serverReference, reason };
  if (target.kind === "login" || target.kind === "download") {
    // A signed-out workspace shows the sign-in screen in place of its login page.
    showWorkspace(route);
    if (target.kind === "download") downloadFileLink(serverReference, target.url);
    return true;
  }
  return openInTab ? routeToTab(route, background) : routeToHome(route);
}

export async function openInSystemBrowser(url: string, reason: string): Promise<boolean> {
  try {
    await openExternal(url);
    return true;
  } catch (error) {
    const fields = { reason, url: sanitizeUrlForLog(url), error: sanitizeErrorForLog(error) };
    logger.warn("[serverView] Failed to open URL externally", fields);
    return false;
  }
}

function findFallback({ fallbackServerUrl = "" }: WorkspaceRouteOptions): string | undefined {
  const url = resolveServerReferenceToActualUrl(fallbackServerUrl) ?? fallbackServerUrl;
  return getMatchingServerUrl(url, getKnownServerUrls());
}

function routeWithoutWorkspace(
  targetUrl: string,
  { reason, fallbackServerUrl }: WorkspaceRouteOptions,
): boolean {
  const fields = {
    reason,
    targetUrl: sanitizeUrlForLog(targetUrl),
    ...(fallbackServerUrl && { fallbackServerUrl: sanitizeUrlForLog(fallbackServerUrl) }),
  };
  if (!isHttpUrl(targetUrl)) {
    logger.warn("[serverView] Rejected URL without a known workspace", fields);
    return false;
  }
  logger.info("[serverView] Opening URL without a known workspace externally", fields);
  void openInSystemBrowser(targetUrl, reason);
  return true;
}

/** Hands the URL to the root page, which activates a matching tab or opens a new one. */
function routeToTab(route: Route, prefersBackground: boolean): boolean {
  const { window, serverReference } = route;
  const meetingTabId = findMeetingTab(serverReference, route);
  if (meetingTabId) {
    if (!prefersBackground) showWorkspace(route, meetingTabId);
    return true;
  }
  const [tabUrl, options] = describeTab(route, prefersBackground);
  if (!options?.background) showWorkspace(route);
  if (window.isDestroyed() || window.webContents.isDestroyed()) return false;
  tabNavigation.navigateTab({ serverReference, tabUrl, options });
  return true;
}

/**
 * Chat and signed-file tabs are stored under one URL and then navigated to `targetUrl`, so they can't open in
 * the background.
 */
function describeTab(route: Route, background: boolean): [string, ActivateTabOptions?] {
  const { kind, url, serverUrl } = route;
  if (kind === "chat")
    return [buildChatTabUrl(serverUrl), { matchingMode: "workspace-chat", targetUrl: url }];
  if (kind === "signed-file") return [sanitizeWorkspaceUrlForPersistence(url), { targetUrl: url }];
  const existingTabId = findTabShowing(route);
  if (existingTabId) return [url, { existingTabId, ...(background && { background }) }];
  return background ? [url, { background }] : [url];
}

/**
 * Returns the tab, which may be Home, in which the user is in the meeting that the link leads to. Show it without
 * loading the link, which would end the meeting there or join it a second time.
 */
export function findMeetingTab(serverReference: string, { kind, url }: UrlTarget): string | undefined {
  if (kind !== "meeting") return undefined;
  const page = listWebContentsByServerReference(serverReference).find(
    (page) => isServerWebContentsInMeeting(page) && isLinkToLiveSession(url, page.getURL()),
  );
  return page && getTabIdByWebContentsId(page.id);
}

/** The root page can't find a tab whose URL has a parameter such as `token`, because tabs are stored without these. */
function findTabShowing({ url, serverUrl, serverReference }: Route): string | undefined {
  const loaded = listWebContentsByServerReference(serverReference).map((page) => ({
    tabId: getTabIdByWebContentsId(page.id),
    url: getTargetUrl(page),
  }));
  const discarded = [...discardedPages.values()].filter(({ serverId }) => serverId === serverReference);
  return [...loaded, ...discarded].find(
    (page) => page.tabId !== HOME_TAB_ID && areUrlsEquivalent(withServerOrigin(serverUrl, page.url), url),
  )?.tabId;
}

function routeToHome(route: Route): boolean {
  const { url, serverUrl } = route;
  if (!isWorkspaceNavigationUrlAllowed(url, serverUrl)) {
    const error = tryParseUrl(url) ? "Target URL is outside the selected workspace" : "Invalid URL";
    logger.warn("[serverView] Invalid home navigation target", { ...logFields(route), error });
    return false;
  }
  const home = findHome(route);
  if (!home) {
    logger.warn("[serverView] Workspace home is unavailable for navigation", logFields(route));
    return false;
  }
  if (isServerWebContentsOccupied(home)) {
    logger.info("[serverView] Workspace home is occupied; opening in a tab", logFields(route));
    return routeToTab(route, false);
  }
  showWorkspace(route, HOME_TAB_ID);
  loadInHome(route, home).catch((error) => logHomeFailure(route, error));
  return true;
}

function findHome({ serverReference }: Route): WebContents | undefined {
  const page = getWebContentsByServerReference(serverReference);
  return page && getTabIdByWebContentsId(page.id) === HOME_TAB_ID ? page : undefined;
}

async function loadInHome(route: Route, home: WebContents): Promise<void> {
  const { window, url } = route;
  if (!(await confirmWorkspaceDocumentDisruption("navigate", home, window))) return;
  leaveDocument(home, "navigate", () => {
    home.loadURL(url).catch((error) => logHomeFailure(route, error));
  });
}

function logHomeFailure(route: Route, error: unknown): void {
  const fields = { ...logFields(route), error: sanitizeErrorForLog(error) };
  logger.warn("[serverView] Failed to navigate workspace home", fields);
}

function showWorkspace({ window, serverReference }: Route, tabId?: string): void {
  switchToWorkspace(serverReference, tabId);
  revealWindow(window);
}

function logFields({ reason, url, serverUrl }: Route) {
  return {
    reason,
    targetUrl: sanitizeUrlForLog(url),
    normalizedServerUrl: sanitizeUrlForLog(serverUrl),
  };
}
