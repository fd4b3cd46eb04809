/*
 * Wraps `fetch` so that addresses whose scheme has an alias go to https, while others pass through
 * unchanged.
 */
import { settings } from "./worldSettings.ts";

/** Patches `fetch` to rewrite custom scheme URLs to their https aliases (see ../schemes.ts). */
export function fetchFromOwnSchemes(): void {
  const ownFetch = globalThis.fetch;
  globalThis.fetch = (input, init) => {
    const url = input instanceof Request ? input.url : String(input);
    const [, scheme = "", host = "", rest = ""] = /^([a-z][a-z0-9-]*):\/\/([^/?#]*)(.*)$/is.exec(url) ?? [];
    const root = settings.aliases[scheme.toLowerCase()];
    if (root === undefined) return ownFetch(input, init);
    const alias = `https://${host}${root}${rest}`;
    return input instanceof Request ? ownFetch(new Request(alias, input), init) : ownFetch(alias, init);
  };
}
