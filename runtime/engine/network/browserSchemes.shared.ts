/**
 * Matches a listed scheme and its colon, in either letter case.
 */
const BROWSER_SCHEMES =
  /^(https?|wss?|about|data|blob|file|javascript|chrome|chrome-error|devtools|filesystem):/i;

export function isBrowserScheme(url: string): boolean {
  return BROWSER_SCHEMES.test(url);
}
