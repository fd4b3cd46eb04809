/*
 * Receives activate, reload and close requests over IPC and hands them to the handlers registered
 * for the target workspace. An activation that finds no pane waits in a queue and is replayed by
 * `registerPane`, whereas a reload or close request without a pane is dropped. The listeners are
 * attached once, either by an early call to `installPaneDispatcher` or by the first registration.
 */
import {
  ACTIVATE_TAB_BY_URL_CHANNEL,
  type ActivateTabOptions,
  CLOSE_TAB_CHANNEL,
  RELOAD_TAB_CHANNEL,
} from "../../../ipc/paneMessages.shared.ts";
import { omitUndefined } from "../../../lang/records.shared.ts";
import { setWithLimit } from "../../../lang/setWithLimit.shared.ts";
import type { Undo } from "../../../lang/undo.shared.ts";
import { isRecord } from "../../../lang/values.shared.ts";

/**
 * Counts workspaces rather than links, because a newer link replaces the queued one of the same
 * workspace.
 */
const PANE_QUEUE_LIMIT = 32;
const PANE_QUEUE_MAX_AGE_MS = 10_000;

export interface PaneHandlers {
  onActivateTabByUrl(tabUrl: string, options?: ActivateTabOptions): void;
  onReloadTab(tabId: string): void;
  onCloseTab(tabId: string): void;
}

interface QueuedActivation {
  readonly tabUrl: string;
  readonly options: ActivateTabOptions | undefined;
  readonly queuedAt: number;
}

/**
 * The key type is `unknown` so that an unchecked server ID from IPC can be looked up directly. A
 * value of the wrong type simply finds no pane.
 */
const panes = new Map<unknown, PaneHandlers>();
/** Activations that arrived before their workspace had a pane. The latest per workspace, oldest first. */
const queue = new Map<string, QueuedActivation>();
let isInstalled = false;

/** Routes tab requests from the main process to the pane of the target workspace. */
export function installPaneDispatcher(): void {
  if (isInstalled) return;
  isInstalled = true;
  desktopIpc.on(ACTIVATE_TAB_BY_URL_CHANNEL, (serverId, tabUrl, options) => {
    if (isText(serverId) && isText(tabUrl)) activate(serverId, tabUrl, sanitizeActivateTabOptions(options));
  });
  desktopIpc.on(RELOAD_TAB_CHANNEL, (serverId, tabId) => {
    if (isText(tabId)) panes.get(serverId)?.onReloadTab(tabId);
  });
  desktopIpc.on(CLOSE_TAB_CHANNEL, (serverId, tabId) => {
    if (isText(tabId)) panes.get(serverId)?.onCloseTab(tabId);
  });
}

export function registerPane(serverId: string, handlers: PaneHandlers): Undo {
  installPaneDispatcher();
  panes.set(serverId, handlers);
  const queued = queue.get(serverId);
  queue.delete(serverId);
  // The entry has already left the queue, so one that is too old is dropped for good. An age of
  // exactly 10,000 ms still counts. The handler runs before `registerPane` returns its undo
  // function.
  if (queued && Date.now() - queued.queuedAt <= PANE_QUEUE_MAX_AGE_MS) {
    handlers.onActivateTabByUrl(queued.tabUrl, queued.options);
  }
  return () => {
    // If another pane has registered for the same workspace since, a late undo must not remove its
    // handlers.
    if (panes.get(serverId) === handlers) panes.delete(serverId);
  };
}

function activate(serverId: string, tabUrl: string, options: ActivateTabOptions | undefined): void {
  const pane = panes.get(serverId);
  if (pane) {
    pane.onActivateTabByUrl(tabUrl, options);
    return;
  }
  setWithLimit(queue, serverId, { tabUrl, options, queuedAt: Date.now() }, PANE_QUEUE_LIMIT);
}

function isText(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}

/**
 * Checks each field separately, so one bad value does not spoil the rest: `background: "yes"` is
 * treated as not set, while a valid `targetUrl` beside it is kept.
 */
function sanitizeActivateTabOptions(value: unknown): ActivateTabOptions | undefined {
  if (!isRecord(value)) return undefined;
  const { matchingMode, targetUrl, skipStateDispatch, existingTabId, background } = value;
  return omitUndefined({
    matchingMode: matchingMode === "workspace-chat" ? matchingMode : undefined,
    targetUrl: isText(targetUrl) ? targetUrl : undefined,
    skipStateDispatch: skipStateDispatch === true ? skipStateDispatch : undefined,
    existingTabId: isText(existingTabId) ? existingTabId : undefined,
    background: background === true ? background : undefined,
  } as const);
}
