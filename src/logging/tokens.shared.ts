import { isPlainRecord, tryParseJson } from "../lang/values.shared.ts";

/** Redacts credentials that can be recognised by their format alone, anywhere in a string. */

const TOKEN_SEGMENT = /[\w-]*/y;
const JWT_BODY_AND_SIGNATURE = /\.[\w-]+\.[\w-]+/y;

function matchEnd(pattern: RegExp, text: string, start: number): number {
  pattern.lastIndex = start;
  return pattern.test(text) ? pattern.lastIndex : -1;
}

/**
 * Redacts JWTs that start at a word boundary, or anywhere with `withinWords` (needed for "%22eyJ…"). Scans by
 * hand, because a single regex would take quadratic time on a long run with many "eyJ".
 */
export function redactJwts(text: string, { withinWords = false } = {}): string {
  let result = "";
  let copied = 0;
  let start = text.indexOf("eyJ");
  while (start !== -1) {
    let next = start + 3;
    if (withinWords || !/\w/.test(text.charAt(start - 1))) {
      next = matchEnd(TOKEN_SEGMENT, text, start + 3);
      const end = next > start + 3 ? matchEnd(JWT_BODY_AND_SIGNATURE, text, next) : -1;
      if (end !== -1) {
        result += `${text.slice(copied, start)}[redacted-jwt]`;
        copied = next = end;
      }
    }
    start = text.indexOf("eyJ", next);
  }
  return result + text.slice(copied);
}

/** A share grant is a signed record: JSON in base64url, a dot, and a signature of 43 characters. */
const SIGNED_RECORD = /(?<![\w-])(eyJ[\w-]*)\.[\w-]{43}(?![\w-])/g;
const MAX_GRANT_LENGTH = 4096;
const GRANT_FIELD_TYPES: Readonly<Record<string, string>> = {
  host: "string",
  user_hash: "string",
  client_id: "string",
  lineage: "string",
  generation: "string",
  epoch: "string",
  user_id: "number",
  workspace_id: "number",
  issued_at: "number",
  expires_at: "number",
};

function resemblesNativeShareGrant(encodedRecord: string): boolean {
  const record = decodeBase64UrlJson(encodedRecord);
  return (
    isPlainRecord(record) &&
    Object.keys(record).length === Object.keys(GRANT_FIELD_TYPES).length &&
    Object.entries(GRANT_FIELD_TYPES).every(
      ([key, type]) => Object.hasOwn(record, key) && typeof record[key] === type,
    )
  );
}

function decodeBase64UrlJson(encoded: string): unknown {
  try {
    return tryParseJson(atob(encoded.replaceAll("-", "+").replaceAll("_", "/")));
  } catch {
    return undefined;
  }
}

export function redactNativeShareGrant(text: string): string {
  if (!text.includes("eyJ")) return text;
  return text.replace(SIGNED_RECORD, (match, encodedRecord: string) =>
    match.length <= MAX_GRANT_LENGTH && resemblesNativeShareGrant(encodedRecord) ? "[redacted]" : match,
  );
}

/** Path prefixes whose next segment is a secret: anyone who has the link can open the resource. */
const CAPABILITY_PREFIXES = [
  ["shared"],
  ["finance", "proposal-view"],
  ["finance", "pay"],
  ["tavus-training-image"],
  ["tavus-training-audio"],
];

/** Builds a pattern that matches `word` with any of its characters percent-encoded one or more times. */
function encodedPathSegment(word: string): string {
  return Array.from(word, (character) => {
    const codes = new Set(
      [character.toLowerCase(), character.toUpperCase()].map((form) => form.charCodeAt(0).toString(16)),
    );
    return `(?:${character}|%(?:25)*(?:${[...codes].join("|")}))`;
  }).join("");
}

const ENCODED_SLASH = encodedPathSegment("/");
const CAPABILITY_PATH = new RegExp(
  `(${ENCODED_SLASH}(?:${CAPABILITY_PREFIXES.map((words) =>
    words.map(encodedPathSegment).join(ENCODED_SLASH),
  ).join("|")})${ENCODED_SLASH})[^/?#\\s"'<>]+`,
  "gi",
);

export function redactSharedCapabilityPath(text: string): string {
  return text.replace(CAPABILITY_PATH, "$1[redacted]");
}
