import { tryParseUrl } from "../lang/urls.shared.ts";
import { isBoundedString } from "../lang/values.shared.ts";
import {
  containsCredentialUrlAssignment,
  containsUrlUserInfo,
  redactSensitiveUrlPath,
  stripCredentialUrlSearchParams,
} from "../logging/redaction.shared.ts";
import { isHttpsOrLoopbackUrl } from "./serviceHosts.shared.ts";

export const MAX_PERSISTED_WORKSPACE_URL_LENGTH = 8192;

/** Placeholder origin for parsing relative URLs. */
const RELATIVE_URL_BASE = "https://relative.invalid";

const MAX_REMEMBERED_URLS = 20_000;

/** URLs that needed no change. Start-up sanitises every saved URL several times. */
const storableUrls = new Set<string>();

/** Strips credentials from a workspace URL for storage. Returns "" if it can't be stored safely. */
export function sanitizeWorkspaceUrlForPersistence(rawUrl: unknown): string {
  if (!isBoundedString(rawUrl, MAX_PERSISTED_WORKSPACE_URL_LENGTH, false)) return "";
  if (storableUrls.has(rawUrl)) return rawUrl;
  const url = sanitizeUrl(rawUrl);
  if (storableUrls.size >= MAX_REMEMBERED_URLS) storableUrls.clear();
  if (url === rawUrl) storableUrls.add(url);
  return url;
}

function sanitizeUrl(rawUrl: string): string {
  if (rawUrl.startsWith("/")) return sanitizeRelativeWorkspaceUrl(rawUrl);
  const url = tryParseUrl(rawUrl);
  if (!url || !isHttpsOrLoopbackUrl(url)) return "";

  url.username = "";
  url.password = "";
  url.pathname = redactSensitiveUrlPath(url.pathname);
  stripCredentialUrlSearchParams(url.searchParams);
  const hash = resolveSanitizedHash(url.hash.slice(1));
  if (hash !== undefined) url.hash = hash;

  // Percent-encoding can lengthen a URL, and one over the limit would be rejected when read back.
  const isStorable = url.href.length <= MAX_PERSISTED_WORKSPACE_URL_LENGTH;
  return isStorable && !containsCredentialUrlAssignment(url.href) ? url.href : "";
}

function sanitizeRelativeWorkspaceUrl(rawUrl: string): string {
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
 * Sanitises a fragment, which may contain its own route and query. Returns undefined if no change is needed,
 * so that a harmless fragment isn't re-encoded.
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

/**
 * Removes the parameters with which a page acts at once: a meeting's page joins, with camera and microphone on, and
 * the workspace's start page opens the clip recorder.
 */
export function withoutActions(rawUrl: string): string {
  const url = /[?&](?:autojoin=|prejoin=|record=clip\b)/.test(rawUrl) && tryParseUrl(rawUrl);
  if (!url) return rawUrl;
  url.searchParams.delete("autojoin");
  url.searchParams.delete("prejoin");
  url.searchParams.delete("record", "clip");
  return url.href;
}

/** Returns a link for the clipboard. It neither identifies the user who copied it, nor joins a meeting at once. */
export function toShareableWorkspaceUrl(rawUrl: string): string {
  const url = tryParseUrl(withoutActions(sanitizeWorkspaceUrlForPersistence(rawUrl)));
  // `delete` re-encodes the whole query even if the parameter is absent.
  if (url?.searchParams.has("userhash")) url.searchParams.delete("userhash");
  return url?.href ?? "";
}

/** Sanitises a name or title: URLs are cleaned, and other text becomes "" if it contains a credential. */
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
