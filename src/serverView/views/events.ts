import {
  LOAD_ABORTED,
  WORKSPACE_VIEW_EVENT_CHANNEL,
  type WorkspaceViewEvent,
  type WorkspaceViewEventName,
} from "../../ipc/workspaceViewEvent.shared.ts";
import { listenTo } from "../../lang/listenTo.ts";
import type { Undo } from "../../lang/undo.shared.ts";
import { getLiveRootWindow } from "../../rootWindow/rootWindow.ts";
import { buildViewKey, type ViewIdentity } from "../../servers/viewKey.shared.ts";
import { getPageFailure, isFormAnswer } from "../../workspaceContents/pageState.ts";
import { handleChatUrlNavigation } from "../routing/chatNavigation.ts";
import { logger } from "./log.ts";
import { rememberPageUrl, type WorkspaceViewEntry } from "./registry.ts";

/* Forwards the views' load, navigation, title and crash events to the root page. */

const heldEventsByViewKey = new Map<string, WorkspaceViewEvent[]>();

export function sendToHost(
  { serverId, tabId }: ViewIdentity,
  event: WorkspaceViewEventName,
  data: WorkspaceViewEvent["data"] = {},
): void {
  const record = { key: buildViewKey({ serverId, tabId }), serverId, tabId, event, data };
  const held = heldEventsByViewKey.get(record.key);
  if (held) held.push(record);
  else sendNowToHost(record);
}

function sendNowToHost(record: WorkspaceViewEvent): void {
  const page = getLiveRootWindow()?.webContents;
  if (page && !page.isDestroyed()) page.send(WORKSPACE_VIEW_EVENT_CHANNEL, record);
}

/** Sends a synthetic 'did-fail-load' for an aborted load that Electron emitted none for. */
export function reportNavigationRejectedToHost(view: ViewIdentity, url: string): void {
  sendToHost(view, "did-fail-load", {
    errorCode: LOAD_ABORTED,
    errorDescription: "ERR_ABORTED",
    validatedURL: url,
    isMainFrame: true,
    loadRecoveryPending: false,
  });
}

/**
 * Called when a reloaded root page adopts the view. It would otherwise wait for a load that has already
 * ended.
 */
export function repeatLastOutcome(entry: WorkspaceViewEntry): void {
  const { key, webContents, stopLoadRecovery } = entry;
  if (stopLoadRecovery || hasHeldEvents(key)) return;
  const failure = getPageFailure(webContents);
  if (failure) sendToHost(entry, failure.event, failure.data);
  else if (!webContents.isLoadingMainFrame()) sendToHost(entry, "did-stop-loading");
}

/** Buffers the events of a view that is mounted before the root page is listening. */
export function holdEventsUntilShellMount(key: string): void {
  heldEventsByViewKey.set(key, []);
}

export function hasHeldEvents(key: string): boolean {
  return heldEventsByViewKey.has(key);
}

export function releaseHeldEvents(key: string): void {
  const held = heldEventsByViewKey.get(key) ?? [];
  dropHeldEvents(key);
  for (const record of held) sendNowToHost(record);
}

export function dropHeldEvents(key: string): void {
  heldEventsByViewKey.delete(key);
}

/**
 * Must be called before `startInitialLoad`, so that 'did-fail-load' is forwarded before the retry logic
 * changes the view's recovery state.
 */
export function attachForwarders(entry: WorkspaceViewEntry): Undo {
  const { webContents } = entry;
  const isRecovering = () => entry.stopLoadRecovery !== undefined;
  // An error page also emits 'dom-ready' and 'did-finish-load', and a crash emits 'did-stop-loading'.
  const sendSuccess = (event: WorkspaceViewEventName) => {
    if (!getPageFailure(webContents)) sendToHost(entry, event);
  };

  const page = listenTo(webContents);
  page.on("dom-ready", () => sendSuccess("dom-ready"));
  page.on("did-finish-load", () => sendSuccess("did-finish-load"));
  page.on("did-stop-loading", () => {
    if (!isRecovering() && !webContents.isLoading()) sendSuccess("did-stop-loading");
  });
  page.on("did-fail-load", (_event, errorCode, errorDescription, validatedURL, isMainFrame) => {
    if (!isMainFrame) return;
    const failure = { errorCode, errorDescription, validatedURL, isMainFrame };
    const retries = { loadRecoveryPending: isRecovering(), isFormAnswer: isFormAnswer(webContents) };
    sendToHost(entry, "did-fail-load", { ...failure, ...retries });
  });
  page.on("did-start-navigation", ({ url, isMainFrame, isSameDocument }) => {
    if (!isMainFrame) return;
    sendToHost(entry, "did-start-navigation", { url, isMainFrame, isSameDocument });
  });
  page.on("did-navigate", (_event, url) => {
    try {
      handleChatUrlNavigation(entry, url);
    } catch (error) {
      logger.warn("chat-url nav handler threw", error);
    }
    sendToHost(entry, "did-navigate", { url });
  });
  page.on("did-navigate-in-page", (_event, url, isMainFrame) => {
    if (!isMainFrame) return;
    rememberPageUrl(entry, url);
    sendToHost(entry, "did-navigate-in-page", { url, isMainFrame });
  });
  page.on("page-title-updated", (_event, title, explicitSet) => {
    // Electron reports the URL as the title of a document that has none.
    sendToHost(entry, "page-title-updated", { title: explicitSet ? title : "" });
  });
  page.on("render-process-gone", (_event, { reason, exitCode }) => {
    const data = { reason, exitCode, isFormAnswer: isFormAnswer(webContents) };
    sendToHost(entry, "render-process-gone", data);
  });
  return page.stop;
}
