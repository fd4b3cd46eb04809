import { isRecord } from "../../../lang/values.shared.ts";
import { scrubString } from "../../../logging/textScrubbing.shared.ts";

const PERMANENT_WORKSPACE_HANDOFF_STATUSES = [401, 403];
const RETRYABLE_WORKSPACE_HANDOFF_ERROR_KEYS = ["ACCESS_TOKEN_EXPIRED"];
const RETRYABLE_TRANSPORT_MESSAGE =
  /ERR_CONNECTION_CLOSED|ERR_CONNECTION_RESET|ERR_NETWORK_CHANGED|ERR_TIMED_OUT|fetch failed/i;
const MAX_DETAIL_LENGTH = 256;

/** Scrubs the service's message before it is cut, because a secret that is cut in two is not recognized. */
function toDetail(message: unknown): string {
  if (typeof message !== "string") return "";
  return scrubString(message)
    .replaceAll(/[\r\n\t]+/g, " ")
    .trim()
    .slice(0, MAX_DETAIL_LENGTH);
}

export class WorkspaceHandoffResponseError extends Error {
  override readonly name = "WorkspaceHandoffResponseError";
  readonly status: number;
  readonly isPermanent: boolean;

  constructor(status: number, { key, message }: { key?: unknown; message?: unknown } = {}) {
    const reason = typeof key === "string" ? ` (${key})` : "";
    const detail = toDetail(message);
    super(`Workspace handoff failed with status ${status}${reason}${detail && `: ${detail}`}`);
    this.status = status;
    this.isPermanent =
      PERMANENT_WORKSPACE_HANDOFF_STATUSES.includes(status) &&
      !RETRYABLE_WORKSPACE_HANDOFF_ERROR_KEYS.some((retryable) => retryable === key);
  }
}

export class WorkspaceHandoffCancelledError extends Error {
  override readonly name = "WorkspaceHandoffCancelledError";

  constructor() {
    super("Workspace handoff was cancelled by sign-out");
  }
}

export function isPermanentWorkspaceHandoffError(error: unknown): boolean {
  return error instanceof WorkspaceHandoffResponseError && error.isPermanent;
}

/** True if the access token has expired, so that the handoff may succeed after a refresh. */
export function isStaleWorkspaceHandoffSourceError(error: unknown): boolean {
  return error instanceof WorkspaceHandoffResponseError && error.status === 401 && !error.isPermanent;
}

/** True for a timeout or a dropped connection. */
export function isRetryableWorkspaceHandoffTransportError(error: unknown): boolean {
  // The message of a response error quotes the service, which may itself mention a network error.
  if (!isRecord(error) || error instanceof WorkspaceHandoffResponseError) return false;
  return error.name === "AbortError" || RETRYABLE_TRANSPORT_MESSAGE.test(String(error.message));
}
