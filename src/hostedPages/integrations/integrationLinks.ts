/*
 * Parses and builds the links that carry an integration sign-in between the browser and the app.
 * The parsers check the fixed parts of a URL first, then require an exact set of parameters, and
 * return undefined for anything else. The bootstrap parameters go through one function, whether
 * they come from a link's fragment here or from the query of a loopback request.
 */
import { hasExactSearchParamKeys, tryParseUrl } from "../../lang/urls.shared.ts";
import { DESKTOP_APP_AUTH_HANDLER, DESKTOP_APP_AUTH_PROTOCOL } from "../../palvixProtocol/appLinks.shared.ts";
import { ZORBEL_INTEGRATION_OAUTH_HOSTNAMES } from "../../servers/serviceHosts.shared.ts";

/* The URLs of an integration sign-in. They are untrusted input, so only exact forms are accepted. */

const CALLBACK_PATH = "/api/v1/oauth/callback-binding";
const SECRET_PATTERN = /^[A-Za-z0-9_-]{48}$/;

const PROVIDERS = new Set(
  `asana calendly clickup clio github gmail google-calendar google-contacts google-drive linear mcp notion
  outlook-calendar slack square stripe zoom`.split(/\s+/),
);

export interface BootstrapHandoff {
  readonly code: string;
  readonly handoff: string;
}

export type IntegrationLink =
  | ({ readonly action: "integration-bootstrap" } & BootstrapHandoff)
  | { readonly action: "integration-complete"; readonly canonicalLink: string };

/**
 * A missing key is read as an empty string, which fails the pattern, so absent and malformed
 * values both end as undefined.
 */
function readSecret(params: URLSearchParams, key: string): string | undefined {
  const value = params.get(key) ?? "";
  return SECRET_PATTERN.test(value) ? value : undefined;
}

/** Accepts only the service's callback-binding page. Returns its normalised URL and its bootstrap code. */
export function parseIntegrationBrowserUrl(rawUrl: string): { href: string; code: string } | undefined {
  const url = tryParseUrl(rawUrl);
  if (url?.protocol !== "https:" || !ZORBEL_INTEGRATION_OAUTH_HOSTNAMES.includes(url.hostname))
    return undefined;
  // An explicit `:443` has already been dropped by URL parsing, so `port` is empty for it, while
  // `:8443` is refused here.
  if (url.username || url.password || url.port || url.hash || url.pathname !== CALLBACK_PATH)
    return undefined;
  const { searchParams } = url;
  const code = readSecret(searchParams, "code");
  // `readSecret` sees only the first `code`, so a repeated one has to be caught by the key check.
  const isValid =
    hasExactSearchParamKeys(searchParams, ["app_auth", "code"]) && searchParams.get("app_auth") === "1";
  return code && isValid ? { href: url.href, code } : undefined;
}

export function parseBootstrapHandoff(params: URLSearchParams): BootstrapHandoff | undefined {
  const code = readSecret(params, "code");
  const handoff = readSecret(params, "handoff");
  return code && handoff && hasExactSearchParamKeys(params, ["code", "handoff"])
    ? { code, handoff }
    : undefined;
}

export function buildBootstrapLink({ code, handoff }: BootstrapHandoff): string {
  return `${DESKTOP_APP_AUTH_HANDLER}integration-bootstrap#${new URLSearchParams({ code, handoff })}`;
}

function isCompletion(params: URLSearchParams): boolean {
  const provider = params.get("provider") ?? "";
  // `pending` counts as a status for github alone.
  const statuses = ["success", "error", "cancelled", ...(provider === "github" ? ["pending"] : [])];
  return (
    hasExactSearchParamKeys(params, ["provider", "status"]) &&
    PROVIDERS.has(provider) &&
    statuses.includes(params.get("status") ?? "")
  );
}

export function parseDesktopIntegrationOAuthDeepLink(link: string): IntegrationLink | undefined {
  const url = tryParseUrl(link);
  if (url?.protocol !== `${DESKTOP_APP_AUTH_PROTOCOL}:`) return undefined;
  // The path may be empty or a lone slash: `integration-bootstrap/#…` passes,
  // `integration-bootstrap/x#…` does not.
  if (url.username || url.password || url.port || url.search || url.pathname.length > 1) return undefined;
  const { hostname: action, hash } = url;
  const params = new URLSearchParams(hash.slice(1));
  if (action === "integration-bootstrap") {
    const handoff = parseBootstrapHandoff(params);
    return handoff && { action, ...handoff };
  }
  if (action !== "integration-complete" || !isCompletion(params)) return undefined;
  // Rebuilt without the optional slash, so `integration-complete/#provider=zoom&status=success`
  // loses the `/` before its `#`. The parameters keep the order in which they came.
  return { action, canonicalLink: DESKTOP_APP_AUTH_HANDLER + action + hash };
}
