/*
 * Reads response bodies under a byte limit and turns them into text, JSON or a short error
 * summary. The JSON readers build on the text reader, which uses `readBodyBytes` when the response
 * has a stream. Callers of the general readers supply the limit and the error for exceeding it.
 * The summary reader sits on top and treats a body that it cannot read as an empty summary.
 */
import { discardBody } from "../../lang/discardBody.ts";
import { omitUndefined } from "../../lang/records.shared.ts";
import { truncateByCodePoint } from "../../lang/text.shared.ts";
import { isRecord } from "../../lang/values.shared.ts";
import { createPalvixApiError, readApiErrors } from "./apiErrors.shared.ts";

export const MAX_AUTH_RESPONSE_LENGTH = 65_536;
export const MAX_BOOTSTRAP_RESPONSE_LENGTH = 1_048_576;
const MAX_API_ERROR_MESSAGE_LENGTH = 200;

/** The parts of a `Response` that the bounded readers use. */
type ReadableResponse = Pick<Response, "headers"> & Partial<Pick<Response, "body" | "text">>;

interface DecodingOptions {
  /** Fail on malformed UTF-8 instead of replacing it. */
  readonly fatalDecoding?: boolean;
}

/** Reads a stream to its end, but cancels it at the first chunk that exceeds `limit` bytes. */
export async function readBodyBytes(
  body: ReadableStream<Uint8Array>,
  limit: number,
  createOversizeError: () => Error,
): Promise<Buffer> {
  const reader = body.getReader();
  const chunks: Uint8Array[] = [];
  let length = 0;
  try {
    for (let chunk = await reader.read(); !chunk.done; chunk = await reader.read()) {
      length += chunk.value.byteLength;
      // The check precedes the push, so no more than `limit` bytes are kept. With a limit of 10,
      // chunks of 6 and 5 bytes make 11, and the second is dropped. A body of exactly 10 bytes
      // passes.
      if (length > limit) throw createOversizeError();
      chunks.push(chunk.value);
    }
    return Buffer.concat(chunks, length);
  } catch (error) {
    // This must run before `releaseLock`, since a released reader can no longer cancel its stream.
    // It is not awaited, and its own failure is swallowed, so the caller gets the original error
    // without delay.
    reader.cancel(error).catch(() => {});
    throw error;
  } finally {
    reader.releaseLock();
  }
}

export async function readBoundedTextResponse(
  response: ReadableResponse,
  limit: number,
  createOversizeError: () => Error,
  { fatalDecoding = false }: DecodingOptions = {},
): Promise<string> {
  // A missing header becomes 0 and a malformed one NaN, so neither is refused here. The bytes are
  // still counted later; the header merely spares reading a body that declares itself too long.
  const declaredLength = Number(response.headers.get("content-length"));
  if (Number.isFinite(declaredLength) && declaredLength > limit) {
    discardBody(response);
    throw createOversizeError();
  }
  if (response.body) {
    const bytes = await readBodyBytes(response.body, limit, createOversizeError);
    // Decoding waits until the chunks are joined, because a character of several bytes may be
    // split between two of them.
    return new TextDecoder("utf-8", { fatal: fatalDecoding }).decode(bytes);
  }
  if (!response.text) throw new TypeError("Fetch response does not expose a readable body.");
  const text = await response.text();
  // Without a stream, the size is known only after the whole text has been read. It is counted in
  // UTF-8 bytes, so "é" counts as 2.
  if (Buffer.byteLength(text) > limit) throw createOversizeError();
  return text;
}

export async function readBoundedJsonResponse(
  response: ReadableResponse,
  limit: number,
  createOversizeError: () => Error,
  options?: DecodingOptions,
): Promise<unknown> {
  return JSON.parse(await readBoundedTextResponse(response, limit, createOversizeError, options));
}

export function readBoundedPalvixJson(response: ReadableResponse, limit: number): Promise<unknown> {
  return readBoundedJsonResponse(response, limit, () =>
    createPalvixApiError(
      "Zorbel returned an oversized authentication response.",
      0,
      "AUTH_RESPONSE_CAPACITY_EXCEEDED",
    ),
  );
}

/** Returns a message from the service as one short line, or undefined if `value` holds no text. */
function toApiErrorMessage(value: unknown): string | undefined {
  if (typeof value !== "string") return undefined;
  // Whitespace is collapsed before the cut, so padding does not use up the limit. Blank text
  // becomes undefined, which lets the caller move on to its next candidate.
  return truncateByCodePoint(value.replace(/\s+/g, " ").trim(), MAX_API_ERROR_MESSAGE_LENGTH) || undefined;
}

export interface ApiErrorSummary {
  readonly code?: string;
  readonly message?: string;
  readonly oauthError?: string;
}

/** Never fails, so that an unreadable error body cannot hide the response's status. */
export async function readPalvixApiErrorResponse(response: ReadableResponse): Promise<ApiErrorSummary> {
  const body = await readBoundedPalvixJson(response, MAX_AUTH_RESPONSE_LENGTH).catch(() => undefined);
  if (!isRecord(body)) return {};
  const [entry] = Array.isArray(body.errors) ? readApiErrors(body.errors) : [];
  // The first message with text wins. A body with `error` "invalid_grant" and `error_description`
  // "Token  expired" gives that `oauthError` and the message "Token expired", but no code.
  return omitUndefined({
    code: entry?.key,
    message: [entry?.message, body.message, body.error_description].map(toApiErrorMessage).find(Boolean),
    oauthError: typeof body.error === "string" ? body.error : undefined,
  });
}
