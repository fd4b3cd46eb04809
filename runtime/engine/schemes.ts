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

/** The schemes from which pages may fetch, each with what its alias has behind the host. */
export function fetchableAliases(): Record<string, string> {
  const schemes = [...privileged]
    .filter(([, { supportFetchAPI }]) => supportFetchAPI)
    .map(([scheme]) => scheme);
  return Object.fromEntries(schemes.map((scheme) => [scheme, `.${scheme}.${ALIAS_ROOT}`]));
}

/** What every policy has to let through. */
export function unboundSources(): string[] {
  const schemes = [...privileged].filter(([, { bypassCSP }]) => bypassCSP).map(([scheme]) => scheme);
  return schemes.map((scheme) => `https://*.${scheme}.${ALIAS_ROOT}`);
}

export function isBrowserScheme(url: string): boolean {
  return BROWSER_SCHEMES.test(url);
}

export function toBrowserUrl(url: string): string {
  const [, scheme, host, rest] = /^([a-z][a-z0-9-]*):\/\/([^/?#]*)(.*)$/is.exec(url) ?? [];
  if (!scheme || !privileged.has(scheme.toLowerCase())) return url;
  return `https://${host}.${scheme.toLowerCase()}.${ALIAS_ROOT}${rest}`;
}

export function fromBrowserUrl(url: string): string {
  return url.replace(/^https:\/\/[^/?#]*/, fromBrowserText);
}

/** For texts that hold addresses: a title, a policy, a console line. */
export function fromBrowserText(text: string): string {
  return text.includes(`.${ALIAS_ROOT}`) ? text.replace(ALIAS, "$2://$1") : text;
}

/** A policy names the scheme alone or with a host. */
export function toBrowserPolicy(policy: string): string {
  let translated = policy;
  for (const scheme of privileged.keys()) {
    translated = translated
      .replaceAll(
        new RegExp(`(?<![\\w-])${scheme}://([a-z0-9.-]+)`, "gi"),
        `https://$1.${scheme}.${ALIAS_ROOT}`,
      )
      .replaceAll(new RegExp(`(?<![\\w-])${scheme}:(?!//)`, "gi"), `https://*.${scheme}.${ALIAS_ROOT}`);
  }
  return translated;
}
