import type { BrowserWindow } from "electron";

/** Undefined until the window is created, and once it has closed. */
let rootWindow: BrowserWindow | undefined;
const created = Promise.withResolvers<BrowserWindow>();

export function registerRootWindow(window: BrowserWindow): void {
  rootWindow = window;
  window.once("closed", () => {
    rootWindow = undefined;
  });
  created.resolve(window);
}

/** Resolves to the root window once it is created. Rejects if it was destroyed and not replaced. */
export async function getRootWindow(): Promise<BrowserWindow> {
  const window = rootWindow ?? (await created.promise);
  if (window.isDestroyed()) throw new Error("Root window has been destroyed");
  return window;
}

/** Returns the root window without waiting, or undefined if it does not exist or is destroyed. */
export function getLiveRootWindow(): BrowserWindow | undefined {
  return rootWindow?.isDestroyed() ? undefined : rootWindow;
}
