/*
 * Turns a `Set-Cookie` header into the cookie parameter of the DevTools command
 * `Storage.setCookies`. Name and value come from the first part, the attributes from a map with
 * lower-cased keys, and the URL fills in a missing path. Expiry is given in seconds since 1970.
 */
import type { Protocol } from "devtools-protocol";

/** Parses a `Set-Cookie` header for `Storage.setCookies`. Returns undefined if it has no name or value. */
export function parseSetCookie(header: string, url: URL): Protocol.Network.CookieParam | undefined {
  const [pair = "", ...rest] = header.split(";").map((part) => part.trim());
  const [name, value] = splitOnce(pair);
  if (!name && !value) return undefined;

  const attributes = new Map(
    rest.map((part) => splitOnce(part)).map(([key, text]) => [key.toLowerCase(), text]),
  );
  // A leading dot is dropped here and one is put back below, so both spellings give the same
  // domain. Without the attribute it stays undefined.
  const domain = attributes.get("domain")?.replace(/^\./, "").toLowerCase();
  const path = attributes.get("path");
  // An unknown value matches nothing, which leaves `sameSite` undefined instead of passing it on.
  const sameSite = /^(none|lax|strict)$/i.exec(attributes.get("samesite") ?? "")?.[0].toLowerCase();
  return {
    url: url.href,
    name,
    value,
    domain: domain ? `.${domain}` : undefined,
    path: path?.startsWith("/") ? path : defaultPath(url),
    secure: attributes.has("secure"),
    httpOnly: attributes.has("httponly"),
    sameSite: sameSite && ({ none: "None", lax: "Lax", strict: "Strict" } as const)[sameSite as "none"],
    expires: readExpiry(attributes),
  } as Protocol.Network.CookieParam;
}

function splitOnce(text: string): [string, string] {
  const index = text.indexOf("=");
  return index === -1 ? [text, ""] : [text.slice(0, index).trim(), text.slice(index + 1).trim()];
}

function defaultPath({ pathname }: URL): string {
  return pathname.slice(0, Math.max(1, pathname.lastIndexOf("/")));
}

function readExpiry(attributes: ReadonlyMap<string, string>): number | undefined {
  const age = Number.parseInt(attributes.get("max-age") ?? "", 10);
  // Use 1 to delete the cookie: any past time does that, but 0 would make it a session cookie.
  if (Number.isInteger(age)) return age <= 0 ? 1 : Date.now() / 1000 + age;
  const date = Date.parse(attributes.get("expires") ?? "");
  // A date at or before the start of 1970 would give 0 or less, so it is raised to 1 too.
  return Number.isNaN(date) ? undefined : Math.max(1, date / 1000);
}
