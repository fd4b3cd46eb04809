import { net } from "electron";
import { tryParseUrl } from "../../lang/urls.shared.ts";
import { withAbortDeadline } from "../../lang/withAbortDeadline.ts";
import { getRootDomain, getZorbelAuthRootDomainForProductRoot } from "../../servers/serviceHosts.shared.ts";
import { createPalvixApiError, type PalvixApiError } from "./apiErrors.shared.ts";
import type { ApiErrorSummary } from "./responseBodies.ts";

const PALVIX_API_REQUEST_TIMEOUT_MS = 30_000;

export const JSON_REQUEST_HEADERS = { Accept: "application/json", "Content-Type": "application/json" };

export type PalvixFetch = (input: string | URL | Request, init?: RequestInit) => Promise<Response>;

/** The main process's HTTP client. Unlike Node's `fetch`, `net.fetch` uses the OS proxy and certificates. */
export const palvixMainFetch: PalvixFetch = (input, init) =>
  net.fetch(input instanceof URL ? input.href : input, init);

/** Returns the URL of `path` at the sign-in authority of `rootDomain`, by default the selected one. */
export function getPalvixAuthEndpoint(path: string, rootDomain = getRootDomain()): string {
  return `https://${getZorbelAuthRootDomainForProductRoot(rootDomain)}${path}`;
}

/** A second check after `redirect: "error"`. Electron's `net.fetch` may leave `response.url` empty. */
export function isRedirectedResponse(response: Response, requestedUrl: string): boolean {
  if (response.redirected) return true;
  return Boolean(response.url) && tryParseUrl(response.url)?.origin !== new URL(requestedUrl).origin;
}

export interface PalvixRequestInit extends RequestInit {
  readonly timeoutMs?: number;
}

/**
 * Sends a request without cookies and without following redirects. The deadline also covers `consume`, and
 * the request is aborted when that returns, so the response cannot be read afterwards.
 */
export async function withPalvixApiResponse<Result>(
  input: string | URL | Request,
  { timeoutMs = PALVIX_API_REQUEST_TIMEOUT_MS, ...init }: PalvixRequestInit,
  operation: string,
  fetchImpl: PalvixFetch,
  consume: (response: Response) => Result | Promise<Result>,
): Promise<Result> {
  return withAbortDeadline(timeoutMs, async (signal) => {
    try {
      const response = await fetchImpl(input, { ...init, credentials: "omit", redirect: "error", signal });
      if (isRedirectedResponse(response, input instanceof Request ? input.url : String(input))) {
        throw createPalvixApiError(
          `${operation} was blocked because the server redirected authentication data.`,
          0,
          "AUTH_REDIRECT_BLOCKED",
        );
      }
      return await consume(response);
    } catch (error) {
      if (!signal.aborted && !(error instanceof Error && error.name === "AbortError")) throw error;
      throw createPalvixApiError(
        `${operation} timed out. Check your connection and try again.`,
        0,
        "REQUEST_TIMEOUT",
      );
    }
  });
}

/** Builds the error for a failed response: "<failure>: <the service's message>" or "<failure> (<status>)". */
export function createResponseError(
  failure: string,
  status: number,
  { message, code }: ApiErrorSummary,
): PalvixApiError {
  return createPalvixApiError(message ? `${failure}: ${message}` : `${failure} (${status})`, status, code);
}
