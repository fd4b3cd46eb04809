import { settings } from "./settings.ts";

const { names, path } = settings.otherSchemes;

/** Neither the browser nor the page's policy would let such a request out; to the page's own origin they do. */
export function fetchFromOtherSchemes(): void {
  if (names.length === 0) return;
  const ownFetch = window.fetch.bind(window);
  window.fetch = (input, init) => ownFetch(input instanceof Request ? input : translate(String(input)), init);
}

function translate(address: string): string {
  const [, scheme = "", rest] = /^([a-z][a-z0-9-]*):\/\/(.*)$/is.exec(address) ?? [];
  return names.includes(scheme.toLowerCase()) ? `${location.origin}${path}${scheme}/${rest}` : address;
}
