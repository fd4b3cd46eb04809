import { tryParseUrl } from "../lang/urls.shared.ts";
import { isCredentialUrlParameterName, isSensitiveUrlParameterName } from "./sensitiveNames.shared.ts";

/**
 * Redacts credentials and personal data from a URL's user info, path, query and fragment. Run time must stay
 * linear in the input length: no pattern here may match the same characters in two ways, or rescan a run of
 * characters from each position in it.
 */

const MAX_EXAMINED_LENGTH = 8192;
const MAX_DECODING_ROUNDS = 3;

type NameTest = (name: string) => boolean;

/** Returns undefined if an escape is malformed. */
function percentDecode(text: string): string | undefined {
  if (!text.includes("%")) return text;
  // Most malformed input is prose ("50% done"), and this check is cheaper than an exception.
  if (/%(?![0-9a-f]{2})/i.test(text)) return undefined;
  try {
    return decodeURIComponent(text);
  } catch {
    return undefined;
  }
}

/** Returns the text after each round of decoding, stopping when a round fails or changes nothing. */
function decodedForms(text: string, { plusIsSpace }: { plusIsSpace: boolean }): string[] {
  const forms: string[] = [];
  let form = text;
  while (forms.length < MAX_DECODING_ROUNDS) {
    const decoded = percentDecode(plusIsSpace ? form.replaceAll("+", " ") : form);
    if (decoded === undefined || decoded === form) break;
    forms.push(decoded);
    form = decoded;
  }
  return forms;
}

function decodeParameterName(name: string): string {
  return percentDecode(name.replaceAll("+", " ")) ?? name;
}

const URL_ASSIGNMENT = /(?:^|[?&#])([^=?&#]+)=/g;

function containsRawUrlAssignment(text: string, isWanted: NameTest): boolean {
  if (!text.includes("=")) return false;
  URL_ASSIGNMENT.lastIndex = 0;
  for (let match = URL_ASSIGNMENT.exec(text); match; match = URL_ASSIGNMENT.exec(text)) {
    if (isWanted(decodeParameterName(match[1]!))) return true;
  }
  return false;
}

function containsDecodedUrlAssignment(text: string, isWanted: NameTest): boolean {
  const examined = text.slice(0, MAX_EXAMINED_LENGTH);
  return (
    containsRawUrlAssignment(examined, isWanted) ||
    decodedForms(examined, { plusIsSpace: true }).some((form) => containsRawUrlAssignment(form, isWanted))
  );
}

export function containsCredentialUrlAssignment(text: string): boolean {
  return containsDecodedUrlAssignment(text, isCredentialUrlParameterName);
}

function containsSensitiveUrlAssignment(text: string): boolean {
  return containsDecodedUrlAssignment(text, isSensitiveUrlParameterName);
}

function redactUrlUserInfo(text: string): string {
  return text.replace(/^((?:[a-z][a-z0-9+.-]*:)?\/\/)[^/?#]*@/i, "$1[redacted]@");
}

export function containsUrlUserInfo(text: string): boolean {
  if (!text.includes("@")) return false;
  const trimmed = text.trim();
  return redactUrlUserInfo(trimmed) !== trimmed;
}

const EMBEDDED_URL_USERINFO_PATTERN = /\/\/[^/?#\s"'`<>]*@/;

/** Matches the "@" first and uses a lookbehind, to avoid rescanning from every word boundary. */
export const EMAIL_LIKE_PATTERN = /@(?<=\b([a-z0-9._%+-]{1,64})@)[a-z0-9.-]{1,253}\.[a-z]{2,63}\b/i;

const JWT_PATH_SEGMENT = /(^|\/)eyJ[\w-]+\.[\w-]+\.[\w-]+(?=[/;?#]|$)/g;
const MATRIX_PARAMETER = /;([a-z][\w.-]{0,63})=[^;/]*/gi;

function redactRawSensitiveUrlPath(path: string): string {
  const withoutJwts = path.includes("eyJ") ? path.replace(JWT_PATH_SEGMENT, "$1[redacted-jwt]") : path;
  if (!withoutJwts.includes(";")) return withoutJwts;
  return withoutJwts.replace(MATRIX_PARAMETER, (parameter, name: string) =>
    isCredentialUrlParameterName(name) ? `;${name}=[redacted]` : parameter,
  );
}

/** If a credential only appears after decoding, the whole path is replaced, never partly decoded. */
export function redactSensitiveUrlPath(path: string): string {
  const redacted = redactRawSensitiveUrlPath(path);
  if (redacted !== path) return redacted;
  const hidesCredential = decodedForms(path, { plusIsSpace: false }).some(
    (form) => redactRawSensitiveUrlPath(form) !== form,
  );
  if (!hidesCredential) return path;
  return path.startsWith("/") ? "/[redacted-path]" : "[redacted-path]";
}

function hasNestedUrlValueMatching(
  value: string,
  containsAssignment: (text: string) => boolean,
  { includingEmail }: { includingEmail: boolean },
): boolean {
  if (value.length > MAX_EXAMINED_LENGTH) return /https?:|\/\/|%2f/i.test(value);
  // Fast path: every check below needs one of these, either literally or percent-encoded.
  if (!/[=@%]|eyJ/.test(value)) return false;
  return (
    containsAssignment(value) ||
    [value, ...decodedForms(value, { plusIsSpace: true })].some(
      (form) =>
        containsUrlUserInfo(form) ||
        EMBEDDED_URL_USERINFO_PATTERN.test(form) ||
        (includingEmail && EMAIL_LIKE_PATTERN.test(form)) ||
        redactSensitiveUrlPath(form) !== form,
    )
  );
}

function hasCredentialBearingNestedUrlValue(value: string): boolean {
  return hasNestedUrlValueMatching(value, containsCredentialUrlAssignment, { includingEmail: false });
}

export function hasSensitiveBearingNestedUrlValue(value: string): boolean {
  return hasNestedUrlValueMatching(value, containsSensitiveUrlAssignment, { includingEmail: true });
}

function findParameterNames(params: URLSearchParams, isWantedName: NameTest, isWantedValue: NameTest) {
  const names = new Set<string>();
  for (const [name, value] of params) {
    if (!names.has(name) && (isWantedName(name) || isWantedValue(value))) names.add(name);
  }
  return names;
}

/**
 * Replaces all values of each sensitive parameter with a single "[redacted]". Returns `params` itself if
 * there is nothing to redact.
 */
function redactSensitiveUrlSearchParams(params: URLSearchParams): URLSearchParams {
  const sensitiveNames = findParameterNames(
    params,
    isSensitiveUrlParameterName,
    hasSensitiveBearingNestedUrlValue,
  );
  if (sensitiveNames.size === 0) return params;

  // `params.set` would search the whole query once for each name.
  const redacted = new URLSearchParams();
  const written = new Set<string>();
  for (const [name, value] of params) {
    if (!sensitiveNames.has(name)) redacted.append(name, value);
    else if (!written.has(name)) redacted.append(name, "[redacted]");
    written.add(name);
  }
  return redacted;
}

/**
 * Deletes every parameter whose name or value carries a credential, and returns true if there were any. Each
 * deletion scans the whole query, so callers must limit its length.
 */
export function stripCredentialUrlSearchParams(params: URLSearchParams): boolean {
  const names = findParameterNames(params, isCredentialUrlParameterName, hasCredentialBearingNestedUrlValue);
  for (const name of names) params.delete(name);
  return names.size > 0;
}

/** A fragment may be a route with a query of its own ("#/room?token=…") or a bare query ("#state=…"). */
function splitFragment(fragment: string): { path: string; query: string } {
  const mark = fragment.indexOf("?");
  if (mark !== -1) return { path: fragment.slice(0, mark), query: fragment.slice(mark + 1) };
  return fragment.startsWith("/") ? { path: fragment, query: "" } : { path: "", query: fragment };
}

function scrubHash(hash: string): string {
  if (hash === "") return hash;
  const { path, query } = splitFragment(hash.slice(1));
  const scrubbedPath = redactSensitiveUrlPath(path);
  if (query === "") return scrubbedPath === path ? hash : `#${scrubbedPath}`;

  const params = new URLSearchParams(query);
  const scrubbedParams = redactSensitiveUrlSearchParams(params);
  if (scrubbedParams === params && scrubbedPath === path) return hash;
  const scrubbedQuery = scrubbedParams.toString();
  return `#${scrubbedPath}${scrubbedPath && scrubbedQuery ? "?" : ""}${scrubbedQuery}`;
}

/** Redacts the sensitive parts of an absolute URL. Returns `rawUrl` unchanged if there are none. */
export function scrubUrl(rawUrl: string): string {
  const url = tryParseUrl(rawUrl);
  if (!url) {
    return containsUrlUserInfo(rawUrl) || containsSensitiveUrlAssignment(rawUrl) ? "[redacted-url]" : rawUrl;
  }

  const path = redactSensitiveUrlPath(url.pathname);
  const params = redactSensitiveUrlSearchParams(url.searchParams);
  const hash = scrubHash(url.hash);
  const hasUserInfo = url.username !== "" || url.password !== "";
  if (!hasUserInfo && path === url.pathname && params === url.searchParams && hash === url.hash) {
    return rawUrl;
  }
  if (url.username) url.username = "[redacted]";
  if (url.password) url.password = "[redacted]";
  if (path !== url.pathname) url.pathname = path;
  if (params !== url.searchParams) url.search = params.toString();
  if (hash !== url.hash) url.hash = hash;
  return url.href;
}

/** `String.replace` callback for "//host/path". `lead` is the preceding character, if any. */
export function scrubSchemeRelativeUrl(match: string, lead: string): string {
  const rawUrl = match.slice(lead.length);
  if (containsUrlUserInfo(rawUrl)) return `${lead}[redacted-url]`;
  const scrubbed = scrubUrl(`https:${rawUrl}`);
  if (scrubbed === "[redacted-url]") return `${lead}[redacted-url]`;
  return scrubbed.startsWith("https:") ? lead + scrubbed.slice("https:".length) : match;
}
