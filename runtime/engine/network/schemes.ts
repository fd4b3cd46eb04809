import type { CustomScheme, Privileges } from "electron";

/**
 * Plain Chromium cannot load custom schemes, so each gets an https alias: "zorbel-app://app/x" becomes
 * "https://app.zorbel-app.scheme/x". Pages see the alias in `location`; the main process always sees the real
 * URL. This file translates between them, and inPage/ownSchemes.ts does so for a page's `fetch`.
 */
const ALIAS_ROOT = "scheme";
const ALIAS = new RegExp(`https://([a-z0-9.-]+)\\.([a-z][a-z0-9-]*)\\.${ALIAS_ROOT}(?=[/?#:\\s"'&]|$)`, "g");

let privileged: ReadonlyMap<string, Privileges> = new Map();

/** Replaces any earlier registration, as in Electron, so all schemes must be registered in one call. */
export function registerPrivilegedSchemes(schemes: readonly CustomScheme[]): void {
  privileged = new Map(schemes.map(({ scheme, privileges = {} }) => [scheme, privileges]));
}

export function privilegesOf(scheme: string): Privileges {
  return privileged.get(scheme) ?? {};
}

/** Maps each scheme with `supportFetchAPI` to the host suffix of its alias. */
export function fetchableAliases(): Record<string, string> {
  const schemes = [...privileged]
    .filter(([, { supportFetchAPI }]) => supportFetchAPI)
    .map(([scheme]) => scheme);
  return Object.fromEntries(schemes.map((scheme) => [scheme, `.${scheme}.${ALIAS_ROOT}`]));
}

/** Returns the CSP sources for the schemes with `bypassCSP`, which every policy must allow. */
export function cspBypassSources(): string[] {
  const schemes = [...privileged].filter(([, { bypassCSP }]) => bypassCSP).map(([scheme]) => scheme);
  return schemes.map((scheme) => `https://*.${scheme}.${ALIAS_ROOT}`);
}

export function toBrowserUrl(url: string): string {
  const [, scheme, host, rest] = /^([a-z][a-z0-9-]*):\/\/([^/?#]*)(.*)$/is.exec(url) ?? [];
  if (!scheme || !privileged.has(scheme.toLowerCase())) return url;
  return `https://${host}.${scheme.toLowerCase()}.${ALIAS_ROOT}${rest}`;
}

export function fromBrowserUrl(url: string): string {
  return url.replace(/^https:\/\/[^/?#]*/, fromBrowserText);
}

/** Replaces every alias in a text, such as a console message, with the real URL. */
export function fromBrowserText(text: string): string {
  return text.includes(`.${ALIAS_ROOT}`) ? text.replace(ALIAS, "$2://$1") : text;
}

/** Replaces custom scheme sources in a CSP ("scheme:" or "scheme://host") with their aliases. */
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
