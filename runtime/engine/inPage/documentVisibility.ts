import { settings } from "./worldSettings.ts";

/**
 * Overrides `document.hidden` and `visibilityState` with the state that `Appearance` sends to both worlds.
 * Chromium treats every page as a visible window, even if its view is hidden or its window minimised.
 */
export function followVisibility(): void {
  let reported: boolean | undefined;
  // `Appearance` injects a script that sets this global in documents that start hidden.
  const isHidden = () => reported ?? settings.visibility in globalThis;
  document.addEventListener(settings.visibility, (event) => {
    reported = (event as CustomEvent<boolean>).detail;
  });
  const define = (name: string, get: () => unknown) =>
    Object.defineProperty(Document.prototype, name, { get, configurable: true, enumerable: true });
  define("hidden", isHidden);
  define("webkitHidden", isHidden);
  define("visibilityState", () => (isHidden() ? "hidden" : "visible"));
  define("webkitVisibilityState", () => (isHidden() ? "hidden" : "visible"));
}

/** Holds `requestAnimationFrame` callbacks back while the page is hidden. Call after `followVisibility`. */
export function pauseAnimationFrames(): void {
  const request = requestAnimationFrame;
  const cancel = cancelAnimationFrame;
  const held = new Map<number, FrameRequestCallback>();
  window.requestAnimationFrame = (callback) => {
    const id = request((time) => (document.hidden ? held.set(id, callback) : callback(time)));
    return id;
  };
  window.cancelAnimationFrame = (id) => {
    held.delete(id);
    cancel(id);
  };
  document.addEventListener(settings.visibility, () => {
    for (const [id, callback] of held)
      request((time) => !document.hidden && held.delete(id) && callback(time));
  });
}
