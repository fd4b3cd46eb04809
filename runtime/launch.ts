import { resolve } from "node:path";
import { setImmediate as nextTurn, setTimeout as sleep } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { startAutomation } from "./automation/automation.ts";
import { startBrowser, stopBrowsers } from "./engine/browser.ts";
import { runSettings } from "./settings.ts";
import { isQuitting, quit, setExitHandler } from "./shell/appQuit.ts";
import { controls } from "./shell/controls.ts";
import { createUserDataFolder, readPackageInformation } from "./shell/paths.ts";
import { becomeReady } from "./shell/readiness.ts";
// Imported for its side effect: connects engine/ to shell/ before either is used.
import "electron";

const BROWSER_STOP_TIMEOUT_MS = 5000;

const settings = runSettings();
const { appPath, arguments: appArguments, packaged, predecessor } = settings;

async function waitForProcessExit(processId: number): Promise<void> {
  for (let attempt = 0; attempt < 500; attempt++) {
    try {
      process.kill(processId, 0);
    } catch {
      return;
    }
    await sleep(20);
  }
}

/** Treats a signal as a normal `app.quit()`. Ctrl+C after an earlier signal exits immediately. */
function quitOnSignals(): void {
  let quitRequested = false;
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
    process.on(signal, () => {
      if (quitRequested && signal === "SIGINT") process.exit(130);
      quitRequested = true;
      quit();
    });
  }
}

function applyInitialControls(): void {
  for (const [module, control, ...parameters] of settings.prepare) {
    const functions = (controls as Record<string, object>)[module] as Record<string, unknown> | undefined;
    const call = functions?.[control];
    if (typeof call !== "function") throw new Error(`There is no control "${module}.${control}"`);
    call(...parameters);
  }
}

/** Waits only briefly for Chromium: a leftover process exits when its pipe to this one closes. */
async function endProcess(exitCode: number): Promise<void> {
  await Promise.race([stopBrowsers(), sleep(BROWSER_STOP_TIMEOUT_MS)]);
  process.exit(exitCode);
}

if (predecessor !== undefined) await waitForProcessExit(predecessor);
process.argv = [process.execPath, ...(packaged ? [] : [appPath]), ...appArguments];
quitOnSignals();
setExitHandler(endProcess);
await startAutomation(settings);
applyInitialControls();

const main = resolve(appPath, readPackageInformation().main ?? "index.js");
await import(pathToFileURL(main).href);
await nextTurn();

if (!isQuitting()) {
  createUserDataFolder();
  // Not awaited: pages and sessions wait for Chromium themselves.
  void startBrowser();
  becomeReady();
}
