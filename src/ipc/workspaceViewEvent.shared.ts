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

/** Chromium's name and number for a failed load. */
export interface LoadError {
  readonly code?: string;
  readonly errno?: number;
}

export const ABORTED_LOAD = { code: "ERR_ABORTED", errno: LOAD_ABORTED } satisfies LoadError;
/** Names no cause. */
export const FAILED_LOAD = { code: "ERR_FAILED", errno: -2 } satisfies LoadError;

const TRANSIENT_LOAD_ERRORS: readonly LoadError[] = [
  ABORTED_LOAD,
  FAILED_LOAD,
  // Chromium aborts all requests when an IP address changes or a VPN connects.
  { code: "ERR_NETWORK_CHANGED", errno: -21 },
  // On macOS and Windows, Chromium closes all connections when the computer goes to sleep.
  { code: "ERR_NETWORK_IO_SUSPENDED", errno: -331 },
];

/** Returns undefined unless the same load may succeed a moment later. */
export function findTransientLoadError(errno: unknown): LoadError | undefined {
  return TRANSIENT_LOAD_ERRORS.find((error) => error.errno === errno);
}
