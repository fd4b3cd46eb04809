/*
 * Turns a `Set-Cookie` header, with the URL that it came from, into the details that Electron's
 * `cookies.set` takes. The first part gives name and value; the others become a map with
 * lower-cased keys, from which the attributes are read. No state is kept.
 */
import type { CookiesSetDetails } from "electron";

const SAME_SITE = new Map<unknown, CookiesSetDetails["sameSite"]>([
  ["none", "no_restriction"],
  ["lax", "lax"],
  ["strict", "strict"],
]);

/** Parses a `Set-Cookie` header for `cookies.set`. Returns undefined if it has no name or value. */
export function parseSetCookie(header: string, url: URL): CookiesSetDetails | undefined {
  const [pair = "", ...rest] = header.split(";").map((part) => part.trim());
  const [name, value] = splitOnce(pair);
  if (!name && !value) return undefined;

  const attributes = new Map(
    rest.map((part) => splitOnce(part)).map(([key, text]) => [key.toLowerCase(), text]),
  );
  const domain = attributes.get("domain")?.replace(/^\./, "").toLowerCase();
  const path = attributes.get("path");
  return {
    url: url.href,
    name,
    value,
    domain: domain ? `.${domain}` : undefined,
    path: path?.startsWith("/") ? path : defaultPath(url),
    secure: attributes.has("secure"),
    httpOnly: attributes.has("httponly"),
    sameSite: SAME_SITE.get(attributes.get("samesite")?.toLowerCase()) ?? "unspecified",
    expirationDate: readExpiry(attributes),
  };
}

function splitOnce(text: string): [string, string] {
  // Only the first equals sign divides, so `a=b=c` gives `a` and `b=c`.
  const index = text.indexOf("=");
  return index === -1 ? [text, ""] : [text.slice(0, index).trim(), text.slice(index + 1).trim()];
}

function defaultPath({ pathname }: URL): string {
  // `/a/b/c` gives `/a/b`. For `/login` the last slash is at 0, and the maximum of 1 keeps `/`.
  return pathname.slice(0, Math.max(1, pathname.lastIndexOf("/")));
}

function readExpiry(attributes: ReadonlyMap<string, string>): number | undefined {
  const age = Number.parseInt(attributes.get("max-age") ?? "", 10);
  // `Max-Age` wins over `Expires`. A missing one parses to NaN and falls through.
  if (Number.isInteger(age)) return Date.now() / 1000 + age;
  const date = Date.parse(attributes.get("expires") ?? "");
  return Number.isNaN(date) ? undefined : date / 1000;
}
