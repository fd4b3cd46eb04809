import {
  EMAIL_LIKE_PATTERN,
  hasSensitiveBearingNestedUrlValue,
  redactSensitiveUrlPath,
  scrubSchemeRelativeUrl,
  scrubUrl,
} from "./redaction.shared.ts";
import {
  isSensitiveObjectFieldName,
  isSensitiveUrlParameterName,
  normalizeFieldName,
} from "./sensitiveNames.shared.ts";
import { replaceSpans } from "./spans.shared.ts";
import { redactJwts, redactNativeShareGrant, redactSharedCapabilityPath } from "./tokens.shared.ts";

const MAX_STRING_LENGTH = 8192;

/** Fast path: every rule below needs one of these, and most log lines contain none. */
const MAY_NEED_SCRUBBING = /[=:@%/\\]|eyJ|bearer|user[_-]?hash|request scoped to/i;

/** Makes any string safe to log: truncates it to `MAX_STRING_LENGTH` and redacts secrets. */
export function scrubString(text: string): string {
  const wasCut = text.length > MAX_STRING_LENGTH;
  const kept = wasCut ? truncate(text) : text;
  if (!MAY_NEED_SCRUBBING.test(kept)) return kept;

  let scrubbed = redactNativeShareGrant(kept);
  scrubbed = redactSensitiveUrlPath(scrubbed);
  scrubbed = redactSharedCapabilityPath(scrubbed);
  scrubbed = redactUserDirectories(scrubbed);
  scrubbed = redactQuotedFields(scrubbed, wasCut);
  scrubbed = redactHeadersAndProse(scrubbed);
  scrubbed = redactNestedUrlAssignments(scrubbed);
  scrubbed = redactAssignments(scrubbed);
  scrubbed = scrubUrls(scrubbed);
  scrubbed = scrubEmailAddresses(scrubbed);
  if (stillContainsSecrets(scrubbed)) return "[redacted]";
  return redactSwallowedAssignments(redactJwts(scrubbed, { withinWords: true }));
}

/** Also redacts a JWT, URL user info or e-mail address that the cut splits, which no pattern would match. */
function truncate(whole: string): string {
  const text = whole.slice(0, MAX_STRING_LENGTH);
  if (/^[\w.%+-]{0,64}@/.test(whole.slice(MAX_STRING_LENGTH, MAX_STRING_LENGTH + 65))) {
    return text.replace(/(?<!\S)\S+$/, "[redacted]");
  }
  const lastRun = /(?<![\w.-])[\w.-]+$/.exec(text);
  const start = lastRun ? text.indexOf("eyJ", lastRun.index) : -1;
  if (start !== -1) return `${text.slice(0, start)}[redacted-jwt]`;
  return text.replace(/(?<!\S)\S*(?:\/\/[^/?#\s]*|@[\w.-]*)$/, "[redacted]");
}

const POSIX_USER_PATH_PATTERN = /\/Users\/[^/\s"'`\\)]+/g;
const LINUX_USER_PATH_PATTERN = /\/home\/[^/\s"'`\\)]+/g;
// Backslashes are doubled in JSON and in `util.inspect` output.
const WINDOWS_USER_PATH_PATTERN = /([a-z]:)(\\{1,2})Users\\{1,2}[^\\\r\n"'`/)]+/gi;
const WINDOWS_UNC_USER_PATH_PATTERN =
  /(\\\\[^\\\s"'`/)]+\\{1,2}(?:Users|Profiles\$?)\\{1,2})[^\\\r\n"'`/)]+/gi;
const WINDOWS_REDIRECTED_PROFILE_PATH_PATTERN =
  /([a-z]:\\{1,2}(?:Profiles|Documents and Settings)\\{1,2})[^\\\r\n"'`/)]+/gi;

function redactUserDirectories(text: string): string {
  let redacted = text;
  if (text.includes("/")) {
    redacted = redacted
      .replace(POSIX_USER_PATH_PATTERN, "/Users/[redacted]")
      .replace(LINUX_USER_PATH_PATTERN, "/home/[redacted]");
  }
  if (text.includes("\\")) {
    redacted = redacted
      .replace(WINDOWS_USER_PATH_PATTERN, "$1$2Users$2[redacted]")
      .replace(WINDOWS_UNC_USER_PATH_PATTERN, "$1[redacted]")
      .replace(WINDOWS_REDIRECTED_PROFILE_PATH_PATTERN, "$1[redacted]");
  }
  return redacted;
}

/** The quotes are escaped when the JSON is nested in a JSON string. */
const QUOTED_JSON_FIELD_PATTERN = /"([A-Za-z][\w.-]{0,127})\\*"\s*:\s*/g;
const QUOTED_JSON_VALUE = /"[^"\\]*(?:\\.[^"\\]*)*"|[^,}\]\r\n]{1,512}/suy;
const CUT_QUOTED_JSON_VALUE = /"[^"\\]*(?:\\.[^"\\]*)*(?:"|\\?$)|[^,}\]\r\n]{1,512}/suy;

/** Matches `util.inspect` output: `{ token: 'abc', 'x-api-key': 'def' }`. */
const PRINTED_FIELD_PATTERN = /: (?<=\b([A-Za-z][\w.-]{0,127})'?: )(?=["'`])/g;
const PRINTED_VALUE = /(["'`])(?:\\.|(?!\1)[^\\])*(?:\1|\\?$)/sy;

/**
 * Redacts sensitive fields of serialised objects. If the text was truncated, an unterminated string is
 * redacted up to the end.
 */
function redactQuotedFields(text: string, wasCut: boolean): string {
  if (!/["'`]/.test(text)) return text;
  const withoutJson = redactFields(
    text,
    QUOTED_JSON_FIELD_PATTERN,
    wasCut ? CUT_QUOTED_JSON_VALUE : QUOTED_JSON_VALUE,
  );
  return redactFields(withoutJson, PRINTED_FIELD_PATTERN, PRINTED_VALUE);
}

function redactFields(text: string, pattern: RegExp, value: RegExp): string {
  return replaceSpans(text, pattern, (field) => {
    const start = field.index + field[0].length;
    if (!isSensitiveObjectFieldName(field[1]!)) return undefined;
    value.lastIndex = start;
    return value.test(text) ? { start, end: value.lastIndex, replacement: '"[redacted]"' } : undefined;
  });
}

const HEADER_OR_PROSE_KEYWORD = /authorization|bearer|cookie|user[_-]?hash|request scoped to/i;
const AUTHORIZATION_HEADER_PATTERN = /\b(authorization\s*[:=]\s*)[^\r\n]+/gi;
const BEARER_TOKEN_PATTERN = /\b(bearer\s+)[a-z0-9._~+/-]+=*/gi;
const COOKIE_HEADER_PATTERN = /\b(set-cookie|cookie)\s*[:=]\s*[^\r\n]+/gi;
const PROSE_ACCOUNT_IDENTIFIER_PATTERN = /\b(user[_-]?hash\s+)[^\s,;"'`<>]{1,512}/giu;
const PROSE_SCOPED_ACCOUNT_PATTERN = /\b(request scoped to\s+)[^\s,;"'`<>]{1,512}/giu;

function redactHeadersAndProse(text: string): string {
  if (!HEADER_OR_PROSE_KEYWORD.test(text)) return redactJwts(text);
  const withoutHeaders = text
    .replace(AUTHORIZATION_HEADER_PATTERN, "$1[redacted]")
    .replace(BEARER_TOKEN_PATTERN, "$1[redacted]")
    .replace(COOKIE_HEADER_PATTERN, "$1: [redacted]");
  return redactJwts(withoutHeaders)
    .replace(PROSE_ACCOUNT_IDENTIFIER_PATTERN, "$1[redacted]")
    .replace(PROSE_SCOPED_ACCOUNT_PATTERN, "$1[redacted]");
}

const NESTED_URL_ASSIGNMENT_PATTERN = /=(?<=[?&#][^=&#\s]{1,128}=)([^&#\s"'`<>]{1,8192})/gu;

/** Redacts the value of a harmless parameter if it is itself a URL with sensitive parts. */
function redactNestedUrlAssignments(text: string): string {
  if (!text.includes("=")) return text;
  return text.replace(NESTED_URL_ASSIGNMENT_PATTERN, (assignment, value: string) =>
    hasSensitiveBearingNestedUrlValue(value) ? "=[redacted]" : assignment,
  );
}

const SENSITIVE_URL_ASSIGNMENT_PATTERN = /\b([a-z][\w.-]{0,63})(\s*[:=]\s*)([^&\s"'`<>]+)/gi;

function isSensitiveAssignment(key: string, separator: string, value: string): boolean {
  return isSensitiveUrlParameterName(key) && !isProseAssignment(key, separator, value);
}

/** True for prose such as "token: expired." or "state: 2", but never for "password: swordfish". */
function isProseAssignment(key: string, separator: string, value: string): boolean {
  return (
    !separator.includes("=") &&
    /^(?:[A-Z]?[a-z]{1,15}|\d{1,3})[.,;:!?)]*$/.test(value) &&
    !/^(?:email|t|user|userhash|secretkey)$|(?:password|passwd|passcode|secret|otp)$/.test(
      normalizeFieldName(key),
    )
  );
}

function redactAssignments(text: string): string {
  return text.replace(
    SENSITIVE_URL_ASSIGNMENT_PATTERN,
    (assignment, key: string, separator: string, value: string) =>
      isSensitiveAssignment(key, separator, value) ? `${key}${separator}[redacted]` : assignment,
  );
}

const ASSIGNMENT_START = /\b([a-z][\w.-]{0,63})(\s*[:=]\s*)(?=[^&\s"'`<>])/gi;
const ASSIGNED_VALUE = /[^&\s"'`<>]+/y;
const REDACTION_MARKER = "(?:\\[|%5B)redacted(?:-[a-z]+)?(?:\\]|%5D)";
const STARTS_WITH_MARKER = new RegExp(`^${REDACTION_MARKER}`, "i");
/** "ECONNREFUSED", "net::ERR_FAILED", "SQLITE_BUSY", "-105", "1006", "0x80070005" and the like. */
const ERROR_CODE =
  /^(?:E[A-Z2]{2,20}|(?:net::)?[A-Z]+(?:_[A-Z\d]+)+|-\d+|\d{1,5}|0x[\dA-Fa-f]{1,8})[.,;:!?)]*$/;

/**
 * Catches secrets that `redactAssignments` misses. In "attempt=2 failed: token=…" it reads "token=…" as the
 * value of the harmless key "failed". URLs are skipped because they are already scrubbed.
 */
function redactSwallowedAssignments(text: string): string {
  if (!/[:=].*[:=]/s.test(text)) return text;
  let valueEnd = 0;
  return replaceSpans(text, ASSIGNMENT_START, (assignment) => {
    const [match, key, separator] = assignment as unknown as [string, string, string];
    const start = assignment.index + match.length;
    if (start >= valueEnd) {
      ASSIGNED_VALUE.lastIndex = start;
      ASSIGNED_VALUE.test(text);
      valueEnd = ASSIGNED_VALUE.lastIndex;
    }
    const value = text.slice(start, valueEnd);
    if (value.startsWith("//")) return { start, end: valueEnd, replacement: value };
    if (key.toLowerCase() === "code" && ERROR_CODE.test(value)) return undefined;
    if (STARTS_WITH_MARKER.test(value) || !isSensitiveAssignment(key, separator, value)) return undefined;
    return { start, end: valueEnd, replacement: "[redacted]" };
  });
}

/** Matches the "://" first and uses a lookbehind, to avoid rescanning from every word boundary. */
const ABSOLUTE_URL_PATTERN = /:(?<=\b([a-z][a-z0-9+.-]*):)\/\/[^\s"'`<>]+/gi;
const SCHEME_RELATIVE_URL_PATTERN = /(^|[\s"'`(<])\/\/[^\s"'`<>]+/g;

function scrubUrls(text: string): string {
  if (!text.includes("//")) return text;
  return replaceSpans(text, ABSOLUTE_URL_PATTERN, ({ 0: rest, 1: scheme, index }) => ({
    start: index - scheme!.length,
    end: index + rest.length,
    replacement: scrubUrl(scheme + rest),
  })).replace(SCHEME_RELATIVE_URL_PATTERN, scrubSchemeRelativeUrl);
}

const EMAIL_ADDRESS_PATTERN = new RegExp(EMAIL_LIKE_PATTERN, "gi");
const REDACTED_USER_INFO_END = new RegExp(`${REDACTION_MARKER}@`, "i");

function scrubEmailAddresses(text: string): string {
  if (!text.includes("@")) return text;
  return replaceSpans(text, EMAIL_ADDRESS_PATTERN, ({ 0: host, 1: name, index }, copied) => {
    const start = Math.max(copied, index - name!.length);
    const end = index + host.length;
    const isHostOfRedactedUrl = REDACTED_USER_INFO_END.test(text.slice(Math.max(0, start - 64), end));
    return start === index || isHostOfRedactedUrl
      ? undefined
      : { start, end, replacement: "[redacted-email]" };
  });
}

const MAX_RESIDUAL_ROUNDS = 16;
const PLAIN_MARKER = "(?:\\[redacted\\]|%5Bredacted%5D)";
const REDACTED_USER_INFO = new RegExp(`//${PLAIN_MARKER}(?::${PLAIN_MARKER})?@`, "gi");
const REDACTED_URL_ASSIGNMENT = new RegExp(`=(?<=(?:^|[?&#])([^=&#\\s]{1,128})=)${REDACTION_MARKER}`, "giu");

/** Removes parameters that are already redacted, so that the final check does not flag them again. */
function removeRedactedUrlAssignmentsForResidualCheck(text: string): string {
  let remaining = text;
  for (let round = 0; round < MAX_RESIDUAL_ROUNDS; round += 1) {
    const shorter = replaceSpans(remaining, REDACTED_URL_ASSIGNMENT, ({ 0: value, 1: name, index }) => ({
      start: index - name!.length,
      end: index + value.length,
      replacement: "",
    }));
    if (shorter === remaining) break;
    remaining = shorter;
  }
  return remaining;
}

/** Final check for secrets that every rule missed. If it finds one, the whole string is redacted. */
function stillContainsSecrets(text: string): boolean {
  return hasSensitiveBearingNestedUrlValue(
    /redacted/i.test(text)
      ? removeRedactedUrlAssignmentsForResidualCheck(text.replace(REDACTED_USER_INFO, "//"))
      : text,
  );
}
