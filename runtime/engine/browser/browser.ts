import { loadWorldScripts } from "../scripting/worldScripts.ts";
import { saveAllCookies, session } from "../session/session.ts";
import { closeBrowsers } from "./browserProcess.ts";

/**
 * Starts Chromium. Called after the application's early modules have run, when switches, paths and schemes
 * are final. Otherwise Chromium starts on first use.
 */
export async function startBrowser(): Promise<void> {
  await Promise.all([session.defaultSession.openContext(), loadWorldScripts()]);
}

/** Shuts down every Chromium process gracefully, so that cookies and storage are written to disk. */
export async function stopBrowsers(): Promise<void> {
  await saveAllCookies();
  await closeBrowsers();
}
