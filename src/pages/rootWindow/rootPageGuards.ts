import { tryParseUrl } from "../../lang/urls.shared.ts";

/** Stops page code from closing the root window or leaving this document. A reload is still allowed. */
export function installPageGuards(): void {
  Object.defineProperty(window, "close", { value: () => {}, writable: false, configurable: false });

  const ownUrl = new URL(location.href).href;
  window.navigation?.addEventListener("navigate", (event) => {
    if (event.cancelable && tryParseUrl(event.destination.url)?.href !== ownUrl) event.preventDefault();
  });
}
