import type { Application } from "./application.ts";

/** Returns the first window, and a wait for some of its fields to have the given values. */
export function watchRootWindow(application: Application) {
  const readWindow = async () => (await application.automation.windows.list())[0]!;
  const waitForWindow = (expected: Partial<Awaited<ReturnType<typeof readWindow>>>) =>
    application.waitFor(`the window to be ${JSON.stringify(expected)}`, async () => {
      const window = await readWindow();
      return Object.entries(expected).every(([name, value]) => window[name as "id"] === value);
    });
  return { readWindow, waitForWindow };
}
