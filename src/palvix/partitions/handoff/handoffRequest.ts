import type { Session } from "electron";
import * as z from "zod/mini";
import { MS_PER_SECOND, sleep } from "../../../lang/time.shared.ts";
import { tryParseJson } from "../../../lang/values.shared.ts";
import { JSON_REQUEST_HEADERS } from "../../api/apiRequest.ts";
import { readBoundedTextResponse } from "../../api/responseBodies.ts";
import { WorkspaceHandoffCancelledError, WorkspaceHandoffResponseError } from "./handoffErrors.ts";

/** The service is busy or down for the moment. */
const RETRYABLE_WORKSPACE_HANDOFF_STATUSES = [408, 409, 425, 429, 500, 502, 503, 504];
const WORKSPACE_HANDOFF_TIMEOUT_MS = 8000;
const MAX_WORKSPACE_HANDOFF_RESPONSE_BYTES = 65_536;
const MAX_WORKSPACE_HANDOFF_RETRY_AFTER_MS = 5000;
/** The waits before the second and third attempt, both of one request and of a whole handoff. */
export const WORKSPACE_HANDOFF_TRANSPORT_RETRY_DELAYS_MS: readonly number[] = [250, 750];

const workspaceHandoffEnvelopeSchema = z.object({
  success: z.optional(z.boolean()),
  data: z.nullish(z.object({ code: z.optional(z.unknown()) })),
  errors: z.nullish(z.array(z.object({ key: z.optional(z.unknown()), message: z.optional(z.unknown()) }))),
});

export interface HandoffRequest {
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly body: object;
  /** Whether the partition's cookies are sent. The response's are never stored. */
  readonly sendsCookies: boolean;
  /** The account whose sign-out cancels the request. */
  readonly userHash: string;
}

export interface HandoffAnswer {
  readonly payload: z.infer<typeof workspaceHandoffEnvelopeSchema>;
  readonly response: Response;
}

function createHandoffCancellation() {
  const inFlightHandoffs = new Map<AbortController, string>();
  const handoffCancelEpochs = new Map<string, number>();
  let allHandoffsCancelEpoch = 0;

  const readHandoffCancelEpoch = (userHash: string) =>
    `${allHandoffsCancelEpoch}:${handoffCancelEpochs.get(userHash) ?? 0}`;

  /** Returns a check that throws once the account's handoffs have been cancelled. */
  function captureCancellation(userHash: string): () => void {
    const epoch = readHandoffCancelEpoch(userHash);
    return () => {
      if (readHandoffCancelEpoch(userHash) !== epoch) throw new WorkspaceHandoffCancelledError();
    };
  }

  function abortWorkspaceHandoffs(userHash?: string): void {
    if (userHash === undefined) allHandoffsCancelEpoch += 1;
    else handoffCancelEpochs.set(userHash, (handoffCancelEpochs.get(userHash) ?? 0) + 1);
    for (const [controller, owner] of inFlightHandoffs) {
      if (userHash === undefined || owner === userHash) controller.abort();
    }
  }

  return { inFlightHandoffs, captureCancellation, abortWorkspaceHandoffs };
}

const cancellation = createHandoffCancellation();

/** Cancels the running requests of one account, or of all. Requests that start later are not affected. */
export const abortWorkspaceHandoffs = cancellation.abortWorkspaceHandoffs;

/** Sends the request until `readSuccess` returns a value. Only the service's answers are retried here. */
export async function requestWorkspaceHandoffWithRetry<Result>(
  session: Session,
  request: HandoffRequest,
  readSuccess: (answer: HandoffAnswer) => Result | undefined,
): Promise<Result> {
  const throwIfCancelled = cancellation.captureCancellation(request.userHash);
  for (let attempt = 0; ; attempt += 1) {
    throwIfCancelled();
    const { payload, response } = await fetchWorkspaceHandoff(session, request);
    const result = response.ok && payload.success ? readSuccess({ payload, response }) : undefined;
    if (result !== undefined) return result;

    const delayMs = WORKSPACE_HANDOFF_TRANSPORT_RETRY_DELAYS_MS[attempt];
    const retryAfterMs = readRetryAfterMs(response) ?? 0;
    if (
      delayMs === undefined ||
      !RETRYABLE_WORKSPACE_HANDOFF_STATUSES.includes(response.status) ||
      retryAfterMs > MAX_WORKSPACE_HANDOFF_RETRY_AFTER_MS
    ) {
      throw new WorkspaceHandoffResponseError(response.status, payload.errors?.[0]);
    }
    await sleep(Math.max(delayMs, retryAfterMs));
  }
}

/**
 * Returns the `Cookie` header that Electron would send to `url` with `credentials: "include"`. Leaves out cookies
 * that are not ASCII, because `fetch` throws for most of them.
 */
async function readCookieHeader(session: Session, url: string): Promise<Record<string, string>> {
  const pairs = (await session.cookies.get({ url })).map(({ name, value }) => `${name}=${value}`);
  const sendable = pairs.filter((pair) => /^[ -~]*$/.test(pair));
  return sendable.length > 0 ? { Cookie: sendable.join("; ") } : {};
}

async function fetchWorkspaceHandoff(session: Session, request: HandoffRequest): Promise<HandoffAnswer> {
  const { url, headers, body, sendsCookies, userHash } = request;
  const controller = new AbortController();
  const timer = setTimeout(() => controller.abort(), WORKSPACE_HANDOFF_TIMEOUT_MS);
  const throwIfCancelled = cancellation.captureCancellation(userHash);
  cancellation.inFlightHandoffs.set(controller, userHash);
  try {
    const cookieHeader = sendsCookies ? await readCookieHeader(session, url) : {};
    const response = await session.fetch(url, {
      method: "POST",
      headers: { ...JSON_REQUEST_HEADERS, ...headers, ...cookieHeader },
      body: JSON.stringify(body),
      // "include" would also store the response's cookies. An `onHeadersReceived` listener may be called too late
      // to prevent that for a request of the main process.
      credentials: "omit",
      redirect: "error",
      // While the shell cache handles the session's https requests, it would drop the two options above.
      bypassCustomProtocolHandlers: true,
      signal: controller.signal,
    });
    return { payload: await readEnvelope(response), response };
  } catch (error) {
    throwIfCancelled();
    throw error;
  } finally {
    cancellation.inFlightHandoffs.delete(controller);
    clearTimeout(timer);
    // Releases the connection if the body was not read to its end.
    controller.abort();
  }
}

async function readEnvelope(response: Response): Promise<HandoffAnswer["payload"]> {
  const text = await readBoundedTextResponse(
    response,
    MAX_WORKSPACE_HANDOFF_RESPONSE_BYTES,
    () => new Error("Workspace handoff returned an oversized response"),
  );
  const envelope = workspaceHandoffEnvelopeSchema.safeParse(tryParseJson(text));
  if (!envelope.success) throw new Error("Workspace handoff returned an invalid response");
  return envelope.data;
}

function readRetryAfterMs(response: Response): number | undefined {
  const value = response.headers.get("retry-after")?.trim() ?? "";
  if (/^\d+$/.test(value)) return Number(value) * MS_PER_SECOND;
  const date = Date.parse(value);
  return Number.isNaN(date) ? undefined : Math.max(0, date - Date.now());
}
