import type { BrowserWindow } from "electron";

let rootWindow: BrowserWindow | undefined;
let isTransparent = false;
const created = Promise.withResolvers<BrowserWindow>();

export function registerRootWindow(
  window: BrowserWindow,
  options: { readonly isTransparent: boolean },
): void {
  rootWindow = window;
  isTransparent = options.isTransparent;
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

/**
 * True if the window uses macOS vibrancy. Setting a background colour on it would disable that permanently.
 */
export function hasTransparentRootWindow(): boolean {
  return isTransparent;
}
