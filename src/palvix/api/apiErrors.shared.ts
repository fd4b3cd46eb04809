import * as z from "zod/mini";
import { getErrorMessage } from "../../lang/errors.shared.ts";
import { getErrorCode, isRecord, tryParseJson } from "../../lang/values.shared.ts";

export interface PalvixApiError extends Error {
  /** The HTTP status, or 0 for a failure that the client found itself. */
  readonly status: number;
  readonly code?: string;
}

export function createPalvixApiError(message: string, status: number, code?: string): PalvixApiError {
  return Object.assign(new Error(message), { status }, code === undefined ? {} : { code });
}

export function getPalvixApiErrorStatus(error: unknown): number | undefined {
  return isRecord(error) && typeof error.status === "number" ? error.status : undefined;
}

export const getPalvixApiErrorCode = getErrorCode;

const DEFINITIVE_REFRESH_REJECTION_CODES: ReadonlySet<string> = new Set([
  "REFRESH_TOKEN_REVOKED",
  "REFRESH_TOKEN_EXPIRED",
  "REFRESH_TOKEN_INVALID",
  "REFRESH_TOKEN_NOT_DEFINED",
]);

/** True for the statuses 401 and 403. Without a known code, these may come from a proxy or a firewall. */
export function hasAuthRejectionStatus(error: unknown): boolean {
  const status = getPalvixApiErrorStatus(error);
  return status === 401 || status === 403;
}

/** True if the service will never accept this refresh token or any successor of it again. */
export function isDefinitiveRefreshRejection(error: unknown): boolean {
  return (
    hasAuthRejectionStatus(error) &&
    DEFINITIVE_REFRESH_REJECTION_CODES.has(getPalvixApiErrorCode(error) ?? "")
  );
}

/** True if the account's session has ended for good, so that retrying cannot help. */
export function isDefinitiveAccountRejection(error: unknown): boolean {
  return (
    isDefinitiveRefreshRejection(error) ||
    (getPalvixApiErrorStatus(error) === 409 &&
      getPalvixApiErrorCode(error) === "REFRESH_ACCOUNT_NOT_IN_SESSION")
  );
}

export interface ApiErrorEntry {
  readonly key?: string;
  readonly message?: string;
  readonly extra?: unknown;
}

const apiErrorEntries = z.array(
  z.object({ key: z.optional(z.string()), message: z.optional(z.string()), extra: z.optional(z.unknown()) }),
);

/** Reads the service's error list from a response body, or from an error whose message is such a body. */
export function readApiErrors(value: unknown): readonly ApiErrorEntry[] {
  if (value instanceof Error) {
    const message = value.message.trim();
    return /^[[{]/.test(message) ? readApiErrors(tryParseJson(message)) : [];
  }
  const errors = isRecord(value) && "errors" in value ? value.errors : value;
  return apiErrorEntries.safeParse(Array.isArray(errors) ? errors : [errors]).data ?? [];
}

/** The outcome of an API call as a page receives it. An error thrown over IPC keeps only its message. */
export type PalvixApiResult<Value> =
  | { readonly ok: true; readonly value: Value }
  | {
      readonly ok: false;
      readonly error: { readonly message: string; readonly status: number; readonly code?: string };
    };

export async function runPalvixApiCall<Value>(
  operation: () => Value | Promise<Value>,
): Promise<PalvixApiResult<Value>> {
  try {
    return { ok: true, value: await operation() };
  } catch (error) {
    const code = getPalvixApiErrorCode(error);
    const failure = { message: getErrorMessage(error), status: getPalvixApiErrorStatus(error) ?? 0 };
    return { ok: false, error: code === undefined ? failure : { ...failure, code } };
  }
}
