/*
 * Sends a JSON request to a workspace's API with a bearer token and unwraps the answer.
 * `requestNotifierData` obtains the token and decides about the retry, `sendRequest` works inside
 * the workspace's session and turns unusable answers into `NotifierHttpError`, and `readPayload`
 * limits the size of the body. Errors of other kinds, such as a timeout, pass through to the
 * caller unchanged.
 */
import { session } from "electron";
import { isRecord } from "../../lang/values.shared.ts";
import type { Logger } from "../../logging/logger.shared.ts";
import { readApiErrors } from "../../palvix/api/apiErrors.shared.ts";
import { type PalvixFetch, withPalvixApiResponse } from "../../palvix/api/apiRequest.ts";
import { readBoundedJsonResponse } from "../../palvix/api/responseBodies.ts";
import type { NotifierTarget, TokenSource } from "./notifierTarget.ts";

const MAX_NOTIFIER_RESPONSE_BYTES = 2_097_152;
const NOTIFIER_REQUEST_TIMEOUT_MS = 10_000;

/** The log of one workspace's notifier. */
export type NotifierLog = Pick<Logger, "info" | "warn">;

/** The service refused the request, or answered with something unusable. */
class NotifierHttpError extends Error {
  readonly status: number;
  readonly key: string | undefined;

  constructor(status: number, key?: string) {
    super(`Zorbel request failed (HTTP ${status}${key === undefined ? "" : ` ${key}`})`);
    this.status = status;
    this.key = key;
  }
}

export interface NotifierRequestOptions {
  readonly method?: "GET" | "POST";
  /**
   * Adds the JSON content type when set. It does not change the method, which stays GET unless
   * `method` says otherwise.
   */
  readonly body?: Readonly<Record<string, unknown>>;
}

/** Calls the workspace's API and returns the `data` of the response. A refused token is renewed once. */
export async function requestNotifierData(
  target: NotifierTarget,
  getToken: TokenSource,
  path: string,
  options: NotifierRequestOptions = {},
): Promise<unknown> {
  const token = await getToken();
  try {
    return await sendRequest(target, token, path, options);
  } catch (error) {
    // Only a 401 points to the token. A 403, a malformed 200 or a network error would not be cured
    // by another one.
    if (!(error instanceof NotifierHttpError) || error.status !== 401) throw error;
    // The refused token is passed on so that the source knows which one to replace. This call is
    // outside the `try`, so a second 401 goes to the caller instead of starting a loop.
    return sendRequest(target, await getToken(token), path, options);
  }
}

async function sendRequest(
  { apiOrigin, partition, accountUserHash }: NotifierTarget,
  token: string,
  path: string,
  { method = "GET", body }: NotifierRequestOptions,
): Promise<unknown> {
  const workspaceSession = session.fromPartition(partition);
  // The page's web shell cache answers https requests of this session, and must not see these.
  const fetchInWorkspace: PalvixFetch = (input, init) =>
    workspaceSession.fetch(input instanceof URL ? input.href : input, {
      ...init,
      bypassCustomProtocolHandlers: true,
    });
  // The body is read inside the callback, for refusals too, because their error key is in it. Only
  // plain values leave the callback.
  const { ok, status, payload } = await withPalvixApiResponse(
    `${apiOrigin}/api/v1${path}`,
    {
      method,
      cache: "no-store",
      headers: {
        Accept: "application/json",
        Authorization: `Bearer ${token}`,
        "x-user": accountUserHash,
        ...(body && { "Content-Type": "application/json" }),
      },
      ...(body && { body: JSON.stringify(body) }),
      timeoutMs: NOTIFIER_REQUEST_TIMEOUT_MS,
    },
    "Workspace notifier request",
    fetchInWorkspace,
    async (response) => ({ ok: response.ok, status: response.status, payload: await readPayload(response) }),
  );
  // Checked before the shape of the payload, so that a 403 with an unreadable body is still
  // reported as 403 and not as malformed.
  if (!ok) throw new NotifierHttpError(status, readApiErrors(payload)[0]?.key);
  // A 200 with `{ success: false, data: 1 }` ends here, as does one whose body could not be read.
  if (!isRecord(payload) || payload.success !== true) {
    throw new NotifierHttpError(status, "MALFORMED_RESPONSE");
  }
  return payload.data;
}

/**
 * Resolves to undefined for a body that is too large or is not JSON, and leaves the verdict to the
 * caller, which looks at the status first. A 401 with such a body therefore still leads to a new
 * token.
 */
function readPayload(response: Response): Promise<unknown> {
  const createOversizeError = () => new Error("The response is too large");
  return readBoundedJsonResponse(response, MAX_NOTIFIER_RESPONSE_BYTES, createOversizeError).catch(
    () => undefined,
  );
}
