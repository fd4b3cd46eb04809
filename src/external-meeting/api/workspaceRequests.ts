import type { Session } from "electron";
import { withAbortDeadline } from "../../lang/withAbortDeadline.ts";
import { JSON_REQUEST_HEADERS } from "../../palvix/api/apiRequest.ts";
import { readBoundedJsonResponse } from "../../palvix/api/responseBodies.ts";

const MAX_EXTERNAL_MEETING_RESPONSE_BYTES = 65_536;

/** Where a workspace's API is, and the credentials for it. */
export interface WorkspaceApi {
  /** The session of the workspace's partition, which has its cookies. */
  readonly session: Session;
  readonly accessToken: string;
  readonly origin: string;
}

/**
 * Sends the session's cookies, but never lets the access token follow a redirect to another host. The shell
 * cache is bypassed because it would follow one while it handles the session's https requests.
 */
export const AUTHORIZED_REQUEST = {
  credentials: "include",
  redirect: "error",
  bypassCustomProtocolHandlers: true,
} as const;

interface WorkspaceRequestOptions {
  readonly method?: "GET" | "POST";
  readonly body?: object;
  readonly timeoutMs: number;
  readonly maxResponseBytes?: number;
}

export interface WorkspaceJsonResult {
  readonly ok: boolean;
  readonly status: number;
  /** Null unless `ok`. */
  readonly payload: unknown;
}

/** Rejects if the request fails or the body is too large or is not JSON, but not for an error status. */
export async function requestWorkspaceJson(
  { session, accessToken, origin }: WorkspaceApi,
  path: string,
  {
    method = "GET",
    body,
    timeoutMs,
    maxResponseBytes = MAX_EXTERNAL_MEETING_RESPONSE_BYTES,
  }: WorkspaceRequestOptions,
): Promise<WorkspaceJsonResult> {
  return withAbortDeadline(timeoutMs, async (signal) => {
    const response = await session.fetch(new URL(path, origin).href, {
      ...AUTHORIZED_REQUEST,
      method,
      cache: "no-store",
      headers: { ...JSON_REQUEST_HEADERS, Authorization: `Bearer ${accessToken}` },
      body: body && JSON.stringify(body),
      signal,
    });
    const { ok, status } = response;
    const payload = ok
      ? await readBoundedJsonResponse(
          response,
          maxResponseBytes,
          () => new Error("Zorbel returned an oversized meeting response"),
        )
      : null;
    return { ok, status, payload };
  });
}
