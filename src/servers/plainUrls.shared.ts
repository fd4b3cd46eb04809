import { isCredentialUrlParameterName } from "../logging/sensitiveNames.shared.ts";

/*
 * A start loads thousands of saved URLs, and nearly all of them hold nothing but names and numbers. Such a
 * URL is told at a glance here; whoever gets no for an answer parses and cleans it, at fifty times the price.
 */

const MAX_LENGTH = 8192;

/** Only what a URL parser gives back as it is, and without anything that could be decoded further. */
const PLAIN_URL =
  /^(https:\/\/[a-z0-9]+(?:[.-][a-z0-9]+)*\.[a-z]+)\/[\w~:,./-]*(\?[\w~.-]+(?:=[\w~:,./-]*)?(?:&[\w~.-]+(?:=[\w~:,./-]*)?)*)?(?:#[\w~:,./-]+)?$/;

/** Segments such as ".." lead elsewhere, and this is how every JSON web token begins. */
const needsCloserLook = (url: string) => url.includes("/.") || url.includes("eyJ");

/**
 * The origin of a URL that is written as a parser would write it and that holds no credential; nothing for all
 * others, and for some that only look unusual.
 */
export function getPlainUrlOrigin(url: string): string | undefined {
  if (url.length > MAX_LENGTH) return undefined;
  const [, origin, query] = PLAIN_URL.exec(url) ?? [];
  if (origin === undefined || needsCloserLook(url)) return undefined;
  return query && holdsCredential(query) ? undefined : origin;
}

export function isPlainUrl(url: string): boolean {
  return getPlainUrlOrigin(url) !== undefined;
}

function holdsCredential(query: string): boolean {
  const parameters = query.slice(1).split("&");
  return parameters.some((parameter) => isCredentialUrlParameterName(parameter.split("=", 1)[0]!));
}
