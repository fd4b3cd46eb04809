/*
 * Answers the HTTP requests that reach the sign-in loopback server. Each request passes a chain of
 * checks on method, port, host, origin, path and state, and the first that fails decides the
 * answer. A callback that passes them goes to the installed handler, whose result selects the
 * status and the page. If the handler took the callback, the answer also carries a signature over
 * its state, made with the listener's proof key. The checks return a plain description of the
 * answer, and one place writes it out, so the common headers cover refusals too.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import { tryParseUrl } from "../../../lang/urls.shared.ts";
import { createLogger, errorLogFields } from "../../../logging/logger.shared.ts";
import { isCurrentDesktopAppAuthCallbackParams } from "../../../palvixProtocol/appAuthCallback.shared.ts";
import {
  getRootDomain,
  getZorbelAuthRootDomainForHostname,
  getZorbelAuthRootDomainForProductRoot,
  isZorbelAuthAuthorityHostname,
} from "../../../servers/serviceHosts.shared.ts";
import { isSentToLoopback, LOOPBACK_HOST } from "../../loopbackListener.ts";
import { type LoopbackPage, renderPage } from "./loopbackPages.ts";
import { type LoopbackProofKey, parseWindowsAppAuthLoopbackState } from "./loopbackState.ts";

const logger = createLogger("palvix/oauth");

const WINDOWS_APP_AUTH_LOOPBACK_PATH = "/zorbel-app-auth-callback";
const WINDOWS_APP_AUTH_ACCEPTED_HEADER = "X-Zorbel-App-Auth-Accepted";
const WINDOWS_APP_AUTH_IN_FLIGHT_HEADER = "X-Zorbel-App-Auth-In-Flight";
const WINDOWS_APP_AUTH_PUBLIC_KEY_HEADER = "X-Zorbel-App-Auth-Public-Key";
const WINDOWS_APP_AUTH_SIGNATURE_HEADER = "X-Zorbel-App-Auth-Signature";

const SECURITY_HEADERS = {
  "Cache-Control": "no-store",
  "Content-Security-Policy": "default-src 'none'; style-src 'unsafe-inline'",
  "Referrer-Policy": "no-referrer",
  "X-Content-Type-Options": "nosniff",
};

/** True if the exchange has started, "failed" for a callback with an error, false if it was not taken. */
export type LoopbackCallbackResult = boolean | "in-flight" | "failed";
/**
 * Called synchronously while the request is being answered, so the result can say that an exchange
 * has started but not how it ends.
 */
export type LoopbackCallbackHandler = (params: URLSearchParams) => LoopbackCallbackResult;

/**
 * What a request needs to know about its server. The port and handler are read afresh for each
 * request, since both can change while the server runs.
 */
interface Listener {
  /** Undefined once the server has been released. */
  readonly port: number | undefined;
  readonly proofKey: LoopbackProofKey;
  readonly handler: LoopbackCallbackHandler | undefined;
}

interface Answer {
  readonly status: number;
  readonly page?: LoopbackPage;
  readonly text?: string;
  readonly headers?: Readonly<Record<string, string>>;
}

/** Only the sign-in pages of the selected environment may call the server from a script. */
function isAllowedWindowsAppAuthLoopbackOrigin(origin: string): boolean {
  // Comparing the parsed origin with the raw header accepts only the canonical spelling. An
  // explicit ":443" parses to an empty port, so the port check passes, but the origin then lacks
  // the suffix and the comparison fails. The opaque origin "null" does not pass either.
  const url = tryParseUrl(origin);
  return (
    url?.protocol === "https:" &&
    !url.port &&
    url.origin === origin &&
    isZorbelAuthAuthorityHostname(url.hostname) &&
    getZorbelAuthRootDomainForHostname(url.hostname) ===
      getZorbelAuthRootDomainForProductRoot(getRootDomain())
  );
}

/**
 * Without the exposed names, a script on the sign-in page could read the status but not these
 * custom headers, and so could not verify the proof.
 */
function buildCrossOriginHeaders(origin: string) {
  return {
    "Access-Control-Allow-Origin": origin,
    "Access-Control-Allow-Private-Network": "true",
    "Access-Control-Expose-Headers": [
      WINDOWS_APP_AUTH_ACCEPTED_HEADER,
      WINDOWS_APP_AUTH_IN_FLIGHT_HEADER,
      WINDOWS_APP_AUTH_PUBLIC_KEY_HEADER,
      WINDOWS_APP_AUTH_SIGNATURE_HEADER,
    ].join(", "),
    Vary: "Origin",
  };
}

export function handleLoopbackRequest(
  request: IncomingMessage,
  response: ServerResponse,
  listener: Listener,
): void {
  const { origin } = request.headers;
  const isOriginAllowed = origin !== undefined && isAllowedWindowsAppAuthLoopbackOrigin(origin);
  // The origin's verdict is passed in and used again below, so an allowed page can also read a
  // refusal such as 405, while other origins get no cross-origin headers.
  const { status, page, text = "", headers } = answerRequest(request, isOriginAllowed, listener);
  response.writeHead(status, {
    ...SECURITY_HEADERS,
    "Content-Type": page ? "text/html; charset=utf-8" : "text/plain; charset=utf-8",
    ...(isOriginAllowed && buildCrossOriginHeaders(origin)),
    ...headers,
  });
  response.end(page ? renderPage(page) : text);
}

/**
 * The order matters: the handler has effects, so it is reached only after every check.
 */
function answerRequest(request: IncomingMessage, isOriginAllowed: boolean, listener: Listener): Answer {
  const { method, url: target, headers } = request;
  // A preflight is decided by its origin alone. It has none of the callback's effects, and without
  // an origin it gets 403.
  if (method === "OPTIONS") return { status: isOriginAllowed ? 204 : 403 };
  if (method !== "GET" || !target) return { status: 405, text: "Method not allowed." };

  // A connection can outlive the release of the server. Its port is then undefined, and the
  // request is refused before any state is compared.
  if (listener.port === undefined || !isSentToLoopback(request)) return { status: 400, page: "invalid" };
  // A browser that navigates to the URL sends no `Origin`.
  if (headers.origin !== undefined && !isOriginAllowed) return { status: 403, page: "invalid" };

  const params = parseCallback(target, listener);
  return params ? answerCallback(params, listener) : { status: 400, page: "invalid" };
}

/** Returns the parameters of a well-formed callback whose state was made for this server. */
function parseCallback(target: string, { port, proofKey }: Listener): URLSearchParams | undefined {
  // `URL.parse` returns null for a target such as "//" instead of throwing, and the path
  // comparison then fails as for any wrong path.
  const url = URL.parse(target, `http://${LOOPBACK_HOST}`);
  if (url?.pathname !== WINDOWS_APP_AUTH_LOOPBACK_PATH) return undefined;
  const params = url.searchParams;
  const state = parseWindowsAppAuthLoopbackState(params.get("state") ?? "");
  // The fingerprint ties the state to this process's key and the port to this listener. An
  // unparsable state yields undefined, which never equals the fingerprint, so the port is not read
  // from it.
  const isOwnState = state?.keyFingerprint === proofKey.keyFingerprint && state.port === port;
  return isOwnState && isCurrentDesktopAppAuthCallbackParams(params) ? params : undefined;
}

function answerCallback(params: URLSearchParams, { handler, proofKey }: Listener): Answer {
  // A refused or failed callback returns before the proof is built, so a signature always means
  // that the handler took the callback.
  const result = runHandler(handler, params);
  if (result === false) return { status: 409, page: "expired" };
  if (result === "failed") return { status: 409, page: "failed" };
  const proof = {
    [WINDOWS_APP_AUTH_PUBLIC_KEY_HEADER]: proofKey.publicKeyBase64Url,
    [WINDOWS_APP_AUTH_SIGNATURE_HEADER]: proofKey.signState(params.get("state")!),
  };
  // The marker header lets a script tell the two outcomes apart. The state is present here because
  // `parseCallback` has already parsed it.
  return result === "in-flight"
    ? { status: 202, page: "inProgress", headers: { [WINDOWS_APP_AUTH_IN_FLIGHT_HEADER]: "1", ...proof } }
    : { status: 200, page: "finishing", headers: { [WINDOWS_APP_AUTH_ACCEPTED_HEADER]: "1", ...proof } };
}

function runHandler(handler: Listener["handler"], params: URLSearchParams): LoopbackCallbackResult {
  try {
    // With no handler installed the callback counts as not taken. A handler that throws has the
    // same result, so the browser still gets an answer, the "expired" page.
    return handler?.(params) ?? false;
  } catch (error) {
    logger.error("Loopback callback handler failed", errorLogFields(error));
    return false;
  }
}
