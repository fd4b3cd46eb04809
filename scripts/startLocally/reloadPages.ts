/*
 * Watches the folder that holds the running bundle and merges a burst of file events into one
 * reload.
 */
import { watch } from "node:fs";
import { app, webContents } from "electron";

// Bundled into the main process under `npm start -- --watch`. Reloads the pages after a rebuild.

const LOCAL_PAGES = "zorbel-app:";

let debounceTimer: NodeJS.Timeout | undefined;
let bridgeScriptsChanged = false;

function reload(): void {
  const all = bridgeScriptsChanged;
  bridgeScriptsChanged = false;
  for (const page of webContents.getAllWebContents()) {
    if (all || page.getURL().startsWith(LOCAL_PAGES)) page.reload();
  }
}

app.whenReady().then(() => {
  const watcher = watch(import.meta.dirname, (_event, file) => {
    // A page reload can't replace code in the running main process.
    if (!file || /^main\b/.test(file) || !/\.(js|css|html)$/.test(file)) return;
    // Stays set until the reload, so a .css event later in the burst doesn't clear it.
    bridgeScriptsChanged ||= file.endsWith(".bridge.js");
    clearTimeout(debounceTimer);
    debounceTimer = setTimeout(reload, 100);
  });
  app.once("will-quit", () => watcher.close());
});
