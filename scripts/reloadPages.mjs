/*
 * Watches the folder it lies in and reloads open pages in place, about 100 ms after the last
 * change of a burst.
 */
import { watch } from "node:fs";
import { app, webContents } from "electron";

/** Part of the main process while `npm start -- --watch` runs: shows what was built anew. */
const LOCAL_PAGES = "zorbel-app:";

let pause;
let bridgeScriptsChanged = false;

function reload() {
  const all = bridgeScriptsChanged;
  bridgeScriptsChanged = false;
  for (const page of webContents.getAllWebContents()) {
    if (all || page.getURL().startsWith(LOCAL_PAGES)) page.reload();
  }
}

app.whenReady().then(() => {
  const watcher = watch(import.meta.dirname, (_event, file) => {
    if (!file || file.startsWith("main.js") || !/\.(js|css|html)$/.test(file)) return;
    // Stays set until the reload, so a stylesheet written later in the same burst can't narrow it
    // to local pages.
    bridgeScriptsChanged ||= file.endsWith(".bridge.js");
    clearTimeout(pause);
    pause = setTimeout(reload, 100);
  });
  app.once("will-quit", () => watcher.close());
});
