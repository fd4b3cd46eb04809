import { isCredentialUrlParameterName } from "../logging/sensitiveNames.shared.ts";

/*
 * Fast path for URL sanitising. Start-up loads thousands of saved URLs, nearly all of them simple, and one
 * regular expression recognises those. Callers parse and sanitise the rest, which is about 50 times slower.
 */

const MAX_LENGTH = 8192;

/** Matches only URLs that the URL parser would leave unchanged and that have nothing left to decode. */
const PLAIN_URL =
  /^(https:\/\/[a-z0-9]+(?:[.-][a-z0-9]+)*\.[a-z]+)\/[\w~:,./-]*(\?[\w~.-]+(?:=[\w~:,./-]*)?(?:&[\w~.-]+(?:=[\w~:,./-]*)?)*)?(?:#[\w~:,./-]+)?$/;

/** The parser resolves segments such as "..", and "eyJ" is the start of every JWT. */
const needsFullParse = (url: string) => url.includes("/.") || url.includes("eyJ");

/**
 * Returns the origin if the URL is already normalised and contains no credential, otherwise undefined. Some
 * harmless but unusual URLs also return undefined.
 */
export function getPlainUrlOrigin(url: string): string | undefined {
  if (url.length > MAX_LENGTH) return undefined;
  const [, origin, query] = PLAIN_URL.exec(url) ?? [];
  if (origin === undefined || needsFullParse(url)) return undefined;
  return query && holdsCredential(query) ? undefined : origin;
}

export function isPlainUrl(url: string): boolean {
  return getPlainUrlOrigin(url) !== undefined;
}

function holdsCredential(query: string): boolean {
  const parameters = query.slice(1).split("&");
  return parameters.some((parameter) => isCredentialUrlParameterName(parameter.split("=", 1)[0]!));
}
