import { isRecord } from "../lang/values.shared.ts";

/** Forwards the events of workspace views to the root window's page. */
export const WORKSPACE_VIEW_EVENT_CHANNEL = "wcv/event";

const WCV_HOST_EVENTS = [
  "dom-ready",
  "did-finish-load",
  "did-stop-loading",
  "did-fail-load",
  "did-start-navigation",
  "did-navigate",
  "did-navigate-in-page",
  "page-title-updated",
  "render-process-gone",
  "load-retry-exhausted",
  "discarded",
] as const;

export type WorkspaceViewEventName = (typeof WCV_HOST_EVENTS)[number];

export interface WorkspaceViewEvent {
  readonly key: string;
  readonly serverId: string;
  readonly tabId: string;
  readonly event: WorkspaceViewEventName;
  readonly data: Readonly<Record<string, unknown>>;
}

export function isWorkspaceViewEvent(value: unknown): value is WorkspaceViewEvent {
  return (
    isRecord(value) &&
    typeof value.key === "string" &&
    typeof value.serverId === "string" &&
    typeof value.tabId === "string" &&
    WCV_HOST_EVENTS.some((name) => name === value.event) &&
    isRecord(value.data)
  );
}

/** Chromium's `ERR_ABORTED`: the load was superseded by another one or became a download. */
export const LOAD_ABORTED = -3;
/** Chromium's `ERR_FAILED`, which names no cause. */
export const LOAD_FAILED = -2;
/** Chromium's `ERR_NETWORK_CHANGED`: it aborts all requests when an address changes or a VPN connects. */
export const NETWORK_CHANGED = -21;
