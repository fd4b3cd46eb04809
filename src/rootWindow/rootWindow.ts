import type { BrowserWindow } from "electron";

let rootWindow: BrowserWindow | undefined;
let isTransparent = false;
const created = Promise.withResolvers<BrowserWindow>();

export function registerRootWindow(window: BrowserWindow, looks: { readonly isTransparent: boolean }): void {
  rootWindow = window;
  isTransparent = looks.isTransparent;
  window.once("closed", () => {
    rootWindow = undefined;
  });
  created.resolve(window);
}

/** The root window, once there is one. Fails when the first one is gone and no other has taken its place. */
export async function getRootWindow(): Promise<BrowserWindow> {
  const window = rootWindow ?? (await created.promise);
  if (window.isDestroyed()) throw new Error("Root window has been destroyed");
  return window;
}

/** For whoever has nothing to do without it, and so doesn't wait. */
export function getLiveRootWindow(): BrowserWindow | undefined {
  return rootWindow?.isDestroyed() ? undefined : rootWindow;
}

/** On macOS the desktop may shine through. Any background colour would end that for good. */
export function hasTransparentRootWindow(): boolean {
  return isTransparent;
}
