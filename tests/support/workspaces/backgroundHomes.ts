import type { Page } from "../page.ts";

/**
 * The root page loads the homes of background workspaces 20 seconds after it starts. Whether a test met them
 * would depend on the machine's speed, so this script holds that timer until `releaseBackgroundHomes`.
 * Only that timer passes an argument. A sync that has failed three times is also repeated after 20 seconds.
 */
export const HOLD_BACKGROUND_HOMES = /* js */ `
  if (location.href.includes("zorbel-app") && location.pathname.endsWith("/index.html")) {
    const start = setTimeout.bind(window);
    globalThis.setTimeout = (callback, delay, ...values) => {
      if (delay !== 20000 || values.length === 0) return start(callback, delay, ...values);
      globalThis.endStartWindow = () => callback(...values);
      return start(() => {});
    };
  }
`;

export async function releaseBackgroundHomes(rootPage: Page): Promise<void> {
  await rootPage.evaluate("endStartWindow()");
}
