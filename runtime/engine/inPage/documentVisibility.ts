import { settings } from "./worldSettings.ts";

/**
 * Every page is a shown window to the browser, whether its view is covered, hidden or minimised. What the page
 * sees of that is decided by its host, and told to both worlds.
 */
export function followVisibility(): void {
  let told: boolean | undefined;
  // Another script sets this mark in documents that begin hidden.
  const isHidden = () => told ?? settings.visibility in globalThis;
  document.addEventListener(settings.visibility, (event) => {
    told = (event as CustomEvent<boolean>).detail;
  });
  const define = (name: string, get: () => unknown) =>
    Object.defineProperty(Document.prototype, name, { get, configurable: true, enumerable: true });
  define("hidden", isHidden);
  define("webkitHidden", isHidden);
  define("visibilityState", () => (isHidden() ? "hidden" : "visible"));
  define("webkitVisibilityState", () => (isHidden() ? "hidden" : "visible"));
}
