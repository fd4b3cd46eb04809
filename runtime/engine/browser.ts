import { closeBrowsers } from "./browserProcess.ts";
import { session } from "./session.ts";
import { loadWorldScripts } from "./worldScripts.ts";

/**
 * Called by the shell when the application's early modules have run, so that switches, paths and schemes
 * are final. Without it the browser starts when something first needs it.
 */
export async function startBrowser(): Promise<void> {
  await Promise.all([session.defaultSession.openContext(), loadWorldScripts()]);
}

/** Ends every browser process in an orderly way, so that cookies and storage are on disk afterwards. */
export function stopBrowsers(): Promise<void> {
  return closeBrowsers();
}
