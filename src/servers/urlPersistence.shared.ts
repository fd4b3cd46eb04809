import { tryParseUrl } from "../lang/urls.shared.ts";
import { isBoundedString } from "../lang/values.shared.ts";
import {
  containsCredentialUrlAssignment,
  containsUrlUserInfo,
  redactSensitiveUrlPath,
  stripCredentialUrlSearchParams,
} from "../logging/redaction.shared.ts";
import { isPlainUrl } from "./plainUrls.shared.ts";
import { isHttpsOrLoopbackUrl } from "./serviceHosts.shared.ts";

export const MAX_PERSISTED_WORKSPACE_URL_LENGTH = 8192;

/** Only lends relative URLs an origin while they are cleaned. */
const RELATIVE_URL_BASE = "https://relative.invalid";

/** The form of a workspace URL that may be stored: without credentials, or empty when that can't be had. */
export function sanitizeWorkspaceUrlForPersistence(rawUrl: unknown): string {
  if (!isBoundedString(rawUrl, MAX_PERSISTED_WORKSPACE_URL_LENGTH, false)) return "";
  if (isPlainUrl(rawUrl)) return rawUrl;
  if (rawUrl.startsWith("/")) return sanitizeRelativeWorkspaceUrl(rawUrl);
  const url = tryParseUrl(rawUrl);
  if (!url || !isHttpsOrLoopbackUrl(url)) return "";

  url.username = "";
  url.password = "";
  url.pathname = redactSensitiveUrlPath(url.pathname);
  stripCredentialUrlSearchParams(url.searchParams);
  const hash = resolveSanitizedHash(url.hash.slice(1));
  if (hash !== undefined) url.hash = hash;

  // Escapes make a URL grow, and one over the limit would be refused when it is read back.
  const isStorable = url.href.length <= MAX_PERSISTED_WORKSPACE_URL_LENGTH;
  return isStorable && !containsCredentialUrlAssignment(url.href) ? url.href : "";
}

export function sanitizeRelativeWorkspaceUrl(rawUrl: string): string {
  const isSchemeRelative = rawUrl.startsWith("//");
  const absolute = tryParseUrl(rawUrl, RELATIVE_URL_BASE);
  const url = absolute && tryParseUrl(sanitizeWorkspaceUrlForPersistence(absolute.href));
  if (!url) return "";
  const path = url.pathname + url.search + url.hash;
  return isSchemeRelative ? `//${url.host}${path}` : path;
}

function extractHashQuery(fragment: string): string {
  const queryStart = fragment.indexOf("?");
  if (queryStart >= 0) return fragment.slice(queryStart + 1);
  return fragment.includes("=") ? fragment : "";
}

/**
 * Fragments may carry a route and a query of their own. Gives the cleaned fragment, or nothing when it can
 * stay as it is, so that a harmless one isn't escaped anew.
 */
export function resolveSanitizedHash(fragment: string): string | undefined {
  const hasQueryMark = fragment.includes("?");
  const path = hasQueryMark ? fragment.slice(0, fragment.indexOf("?")) : fragment;
  const cleanPath = redactSensitiveUrlPath(path);
  const query = new URLSearchParams(extractHashQuery(fragment));
  const hadCredentials = stripCredentialUrlSearchParams(query);

  if (cleanPath === path && !hadCredentials) return undefined;
  if (hasQueryMark) return [cleanPath, query.toString()].filter(Boolean).join("?");
  return cleanPath === path ? query.toString() : cleanPath;
}

/** For the clipboard: a link that says nothing of who copied it. */
export function toShareableWorkspaceUrl(rawUrl: string): string {
  const url = tryParseUrl(sanitizeWorkspaceUrlForPersistence(rawUrl));
  // Deleting writes the whole query anew, even when there is nothing to delete.
  if (url?.searchParams.has("userhash")) url.searchParams.delete("userhash");
  return url?.href ?? "";
}

/** Names and titles stay as they are, URLs among them are cleaned, and whatever holds a credential is emptied. */
export function sanitizeWorkspaceMetadataForPersistence(value: string): string {
  const trimmed = value.trim();
  if (/^(?:https?:|[a-z][a-z0-9+.-]*:\/\/|\/)/i.test(trimmed)) {
    return sanitizeWorkspaceUrlForPersistence(trimmed);
  }
  const holdsCredential =
    containsCredentialUrlAssignment(value) ||
    containsUrlUserInfo(value) ||
    redactSensitiveUrlPath(value) !== value;
  return holdsCredential ? "" : value;
}
