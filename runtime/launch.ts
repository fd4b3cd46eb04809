import { resolve } from "node:path";
import { setImmediate as nextTurn, setTimeout as sleep } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { startAutomation } from "./automation/automation.ts";
import { startBrowser, stopBrowsers } from "./engine/browser.ts";
import { runSettings } from "./settings.ts";
import { isQuitting, quit, setProcessEnd } from "./shell/appQuit.ts";
import { controls } from "./shell/controls.ts";
import { createUserDataFolder, readPackageInformation } from "./shell/paths.ts";
import { becomeReady } from "./shell/readiness.ts";
// Connects the engine with the shell, before either is used.
import "electron";

const BROWSER_END_MS = 5000;

const settings = runSettings();
const { appPath, arguments: given, packaged, predecessor } = settings;

async function waitForEndOf(processId: number): Promise<void> {
  for (let attempt = 0; attempt < 500; attempt++) {
    try {
      process.kill(processId, 0);
    } catch {
      return;
    }
    await sleep(20);
  }
}

/** As a user's quit does; who is impatient presses Ctrl+C a second time. */
function quitOnSignals(): void {
  let asked = false;
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
    process.on(signal, () => {
      if (asked && signal === "SIGINT") process.exit(130);
      asked = true;
      quit();
    });
  }
}

function prepareMachine(): void {
  for (const [module, control, ...parameters] of settings.prepare) {
    const functions = (controls as Record<string, object>)[module] as Record<string, unknown> | undefined;
    const call = functions?.[control];
    if (typeof call !== "function") throw new Error(`There is no control "${module}.${control}"`);
    call(...parameters);
  }
}

/** A browser that hangs is left behind: it ends with the pipe to this process. */
async function endProcess(exitCode: number): Promise<void> {
  await Promise.race([stopBrowsers(), sleep(BROWSER_END_MS)]);
  process.exit(exitCode);
}

if (predecessor !== undefined) await waitForEndOf(predecessor);
process.argv = [process.execPath, ...(packaged ? [] : [appPath]), ...given];
quitOnSignals();
setProcessEnd(endProcess);
await startAutomation(settings);
prepareMachine();

const main = resolve(appPath, readPackageInformation().main ?? "index.js");
await import(pathToFileURL(main).href);
await nextTurn();

if (!isQuitting()) {
  createUserDataFolder();
  // Pages and sessions wait for it by themselves.
  void startBrowser();
  becomeReady();
}
