const MIN_CHROME_BAR_HEIGHT = 24;
const MAX_CHROME_BAR_HEIGHT = 64;

/** Parses the values that the main process passes in the URL fragment. Invalid values are undefined. */
export function readSplashFragment(hash: string): { version?: string; chromeBarHeight?: number } {
  const values = new URLSearchParams(hash.slice(1));
  const version = values.get("v")?.trim() ?? "";
  const bar = Number(values.get("bar"));
  const isBarHeight = Number.isInteger(bar) && bar >= MIN_CHROME_BAR_HEIGHT && bar <= MAX_CHROME_BAR_HEIGHT;
  return {
    version: /^[\w.+-]{1,32}$/.test(version) ? version : undefined,
    chromeBarHeight: isBarHeight ? bar : undefined,
  };
}
