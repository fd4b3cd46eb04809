import type { Cookie, CookiesSetDetails } from "electron";

/** Returns the URL by which `cookies.set` and `cookies.remove` address a stored cookie. */
export function getCookieUrl({ secure, domain = "", path }: Cookie): string {
  return `${secure ? "https" : "http"}://${domain.replace(/^\./, "")}${path || "/"}`;
}

/** Returns the details that store the same cookie again. */
export function toCookieDetails(cookie: Cookie): CookiesSetDetails {
  const { name, value, domain, path, secure, httpOnly, sameSite, expirationDate } = cookie;
  return {
    url: getCookieUrl(cookie),
    name,
    value,
    sameSite,
    // Passing `domain` would turn a host-only cookie into a domain cookie.
    ...(!cookie.hostOnly && domain && { domain }),
    ...(path && { path }),
    ...(secure !== undefined && { secure }),
    ...(httpOnly !== undefined && { httpOnly }),
    ...(!cookie.session && expirationDate !== undefined && { expirationDate }),
  };
}
