/**
 * Called by the shell when the application's early modules have run, so that switches, paths and schemes
 * are final. Resolves when pages can be created; pages and sessions created earlier wait for it by themselves.
 */
export async function startBrowser(): Promise<void> {
  throw new Error("startBrowser is not built yet");
}

/** Ends every browser process in an orderly way, so that cookies and storage are on disk afterwards. */
export async function stopBrowsers(): Promise<void> {}
