/*
 * Starts existing meetings and sends the requests that pause, leave or close them. Starting takes
 * two steps, a status lookup and then a start request, both through the caller's `WorkspaceApi`.
 * The other requests are constants that `runMeetingLifecycleRequest` combines with a context, from
 * which it finds the session by partition. Both routes build their paths with `getMeetingPath`,
 * and both throw on an error status.
 */
import { session } from "electron";
import { withPromiseTimeout } from "../../lang/time.shared.ts";
import { isHttpUrl } from "../../lang/urls.shared.ts";
import { isRecord } from "../../lang/values.shared.ts";
import { withAbortDeadline } from "../../lang/withAbortDeadline.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import type { WorkspaceIdentity } from "./workspaceIdentity.ts";
import { AUTHORIZED_REQUEST, requestWorkspaceJson, type WorkspaceApi } from "./workspaceRequests.ts";

const logger = createLogger("external-meeting");

const MEETING_LOOKUP_TIMEOUT_MS = 5000;
const BACKEND_LIFECYCLE_FETCH_TIMEOUT_MS = 8000;
/**
 * Longer than the fetch timeout, so that the abort at 8000 ms can end the request first. This
 * limit ends the wait at 8500 ms if the fetch does not react to the abort.
 */
const BACKEND_LIFECYCLE_EXECUTION_TIMEOUT_MS = 8500;

/**
 * Typed as `unknown` so that `includes` accepts the unchecked status from the response.
 */
const STARTABLE_MEETING_STATES: readonly unknown[] = [
  "SCHEDULED",
  "START",
  "STARTING_SOON",
  "DELAYED",
  "NOT_STARTED",
];

/**
 * Only the hash is encoded: "a/b" becomes "a%2Fb". The suffix is appended as it is, so it may
 * carry a query, but its values must already be encoded.
 */
export function getMeetingPath(meetingHash: string, suffix: string): string {
  return `/api/v1/meeting/${encodeURIComponent(meetingHash)}${suffix}`;
}

/**
 * Starts a meeting that has not begun. Returns true if this call started it, so that the caller must close it.
 */
export async function startExistingMeetingForTake(api: WorkspaceApi, meetingHash: string): Promise<boolean> {
  const detail = await requestWorkspaceJson(api, getMeetingPath(meetingHash, "/detail"), {
    timeoutMs: MEETING_LOOKUP_TIMEOUT_MS,
  });
  if (!detail.ok) throw new Error(`Meeting lookup failed (HTTP ${detail.status})`);
  const { meeting } = readData(detail.payload);
  const state = isRecord(meeting) ? meeting.status : undefined;
  // A missing or malformed status is undefined here, so the meeting is left alone and no start
  // request is sent.
  if (!STARTABLE_MEETING_STATES.includes(state)) {
    logger.debug(`Meeting is ${state}; leaving its lifecycle alone`);
    return false;
  }

  const started = await requestWorkspaceJson(
    api,
    getMeetingPath(meetingHash, "/start?include_start_outcome=true"),
    { method: "POST", timeoutMs: MEETING_LOOKUP_TIMEOUT_MS },
  );
  if (!started.ok) throw new Error(`Meeting start failed (HTTP ${started.status})`);
  // Someone else may start the meeting after the lookup, so the response decides and not the
  // earlier status. Anything but the boolean true, even the string "true", counts as not started
  // by this call.
  const didStart = readData(started.payload).did_start === true;
  logger.info("Existing meeting start resolved", { didStart });
  return didStart;
}

/**
 * Malformed payloads become an empty object, so callers see missing fields instead of an
 * exception.
 */
function readData(payload: unknown): Record<string, unknown> {
  return isRecord(payload) && isRecord(payload.data) ? payload.data : {};
}

/** The meeting that a lifecycle request is for. */
export interface MeetingLifecycleContext {
  readonly accessToken: string;
  readonly meetingHash: string;
  /** The workspace's API origin. */
  readonly workspaceOrigin: string;
  /**
   * Only the partition is used for the request; it selects the session.
   */
  readonly workspaceIdentity: WorkspaceIdentity;
}

export interface MeetingLifecycleRequest {
  /** Names the request in logs and error messages. */
  readonly operation: string;
  readonly pathSuffix: string;
  readonly method: "PATCH" | "POST";
  /**
   * Without it the request has no body, though the JSON content type is still sent.
   */
  readonly body?: object;
}

export const PAUSE_MEETING_TIMER: MeetingLifecycleRequest = {
  operation: "Pause meeting timer",
  pathSuffix: "/control",
  method: "PATCH",
  body: { action: "pause" },
};

export const LEAVE_MEETING: MeetingLifecycleRequest = {
  operation: "Leave meeting",
  pathSuffix: "/left",
  method: "PATCH",
};

export const CLOSE_MEETING: MeetingLifecycleRequest = {
  operation: "Close meeting",
  pathSuffix: "/close",
  method: "POST",
  body: { delayed: false },
};

/**
 * Carries the status so that a caller can tell an answer from the service apart from a timeout or
 * an invalid origin, which are plain errors.
 */
export class MeetingLifecycleHttpError extends Error {
  override readonly name = "MeetingLifecycleHttpError";
  readonly status: number;

  constructor(operation: string, status: number) {
    super(`${operation} failed (HTTP ${status})`);
    this.status = status;
  }
}

/** Resolves if the service accepted the request. */
export async function runMeetingLifecycleRequest(
  { accessToken, meetingHash, workspaceOrigin, workspaceIdentity }: MeetingLifecycleContext,
  { operation, pathSuffix, method, body }: MeetingLifecycleRequest,
): Promise<void> {
  if (!isHttpUrl(workspaceOrigin)) throw new Error(`${operation} has an invalid workspace origin`);
  // The path starts with a slash, so it replaces any path that `workspaceOrigin` may have.
  const url = new URL(getMeetingPath(meetingHash, pathSuffix), workspaceOrigin).href;
  await withAbortDeadline(BACKEND_LIFECYCLE_FETCH_TIMEOUT_MS, async (signal) => {
    // Not awaited here, because the promise itself is needed for the second time limit below.
    const request = session.fromPartition(workspaceIdentity.partition).fetch(url, {
      ...AUTHORIZED_REQUEST,
      method,
      headers: { "Content-Type": "application/json", Authorization: `Bearer ${accessToken}` },
      body: body && JSON.stringify(body),
      signal,
    });
    const { ok, status } = await withPromiseTimeout(
      request,
      BACKEND_LIFECYCLE_EXECUTION_TIMEOUT_MS,
      `${operation} timed out`,
    );
    // The response body is never read, so an empty 204 answer counts as success.
    if (!ok) throw new MeetingLifecycleHttpError(operation, status);
  });
}
