import type { CustomScheme, Privileges } from "electron";

/**
 * Chromium knows no schemes but its own, so an application's scheme goes by an https alias inside the browser:
 * "zorbel-app://app/x" is "https://app.zorbel-app.scheme/x" there. Addresses are translated here and nowhere
 * else. Pages see the alias in `location`; everything that the main process sees has the real name.
 */
const ALIAS_ROOT = "scheme";
const ALIAS = new RegExp(`https://([a-z0-9.-]+)\\.([a-z][a-z0-9-]*)\\.${ALIAS_ROOT}(?=[/?#:\\s"'&]|$)`, "g");
const BROWSER_SCHEMES =
  /^(https?|wss?|about|data|blob|file|javascript|chrome|chrome-error|devtools|filesystem):/i;

let privileged: ReadonlyMap<string, Privileges> = new Map();

/** A later call replaces an earlier one, as in Electron: whoever needs several schemes names them together. */
export function registerPrivilegedSchemes(schemes: readonly CustomScheme[]): void {
  privileged = new Map(schemes.map(({ scheme, privileges = {} }) => [scheme, privileges]));
}

export function privilegesOf(scheme: string): Privileges {
  return privileged.get(scheme) ?? {};
}

/** Schemes without hosts have no alias. What a page fetches from them goes to this path of its own origin. */
export const OTHER_SCHEMES_PATH = "/.other-scheme/";
const OTHER_SCHEME = new RegExp(`^https://[^/]+${OTHER_SCHEMES_PATH}([a-z][a-z0-9-]*)/(.*)$`, "s");

export function listFetchedSchemes(): string[] {
  return [...privileged].flatMap(([scheme, { standard, supportFetchAPI }]) =>
    supportFetchAPI && !standard ? scheme : [],
  );
}

export function isBrowserScheme(url: string): boolean {
  return BROWSER_SCHEMES.test(url);
}

/** Only standard schemes have hosts and origins, and so an alias. */
export function toBrowserUrl(url: string): string {
  const [, scheme, host, rest] = /^([a-z][a-z0-9-]*):\/\/([^/?#]*)(.*)$/is.exec(url) ?? [];
  if (!scheme || !privilegesOf(scheme.toLowerCase()).standard) return url;
  return `https://${host}.${scheme.toLowerCase()}.${ALIAS_ROOT}${rest}`;
}

export function fromBrowserUrl(url: string): string {
  const [, scheme, rest] = OTHER_SCHEME.exec(url) ?? [];
  if (scheme) return `${scheme}://${rest}`;
  return url.replace(/^https:\/\/[^/?#]*/, fromBrowserText);
}

/** For texts that hold addresses: a title, a policy, a console line. */
export function fromBrowserText(text: string): string {
  return text.includes(`.${ALIAS_ROOT}`) ? text.replace(ALIAS, "$2://$1") : text;
}

/** A policy names the scheme alone or with a host. */
export function toBrowserPolicy(policy: string): string {
  let translated = policy;
  for (const [scheme, { standard }] of privileged) {
    if (!standard) continue;
    translated = translated
      .replaceAll(
        new RegExp(`(?<![\\w-])${scheme}://([a-z0-9.-]+)`, "gi"),
        `https://$1.${scheme}.${ALIAS_ROOT}`,
      )
      .replaceAll(new RegExp(`(?<![\\w-])${scheme}:(?!//)`, "gi"), `https://*.${scheme}.${ALIAS_ROOT}`);
  }
  return translated;
}
