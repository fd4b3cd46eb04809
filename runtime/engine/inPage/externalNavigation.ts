import { isBrowserScheme } from "../network/browserSchemes.shared.ts";
import { report } from "./reportSender.ts";
import { settings } from "./worldSettings.ts";

/**
 * Cancels a navigation to another application's scheme and reports it instead. Chromium would ask whether to
 * open that application, in a dialog that nobody can see and that blocks all input to the page.
 */
export function guardExternalNavigation(): void {
  navigation.addEventListener("navigate", (event) => {
    const { url } = event.destination;
    if (!event.cancelable || isBrowserScheme(url) || url.split(":")[0]! in settings.aliases) return;
    event.preventDefault();
    report({ type: "externalNavigation", url });
  });
}
