import { existsSync } from "node:fs";
import { createRequire } from "node:module";
import { resolve } from "node:path";
import { setImmediate as nextTurn, setTimeout as sleep } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { startAutomation } from "./automation/automation.ts";
import { startBrowser, stopBrowsers } from "./engine/browser/browser.ts";
import { setOnline } from "./engine/network/netState.ts";
import { runSettings } from "./settings.ts";
import { isQuitting, quit, setExitHandler } from "./shell/application/appQuit.ts";
import { commandLine } from "./shell/application/commandLine.ts";
import { createUserDataFolder, readPackageInformation } from "./shell/application/paths.ts";
import { becomeReady } from "./shell/application/readiness.ts";
import { controls } from "./shell/controls.ts";
import { chooseStorageBackend } from "./shell/system/safeStorage.ts";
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

/** Unlike Node, Electron keeps running after an unhandled rejection. */
function warnAboutUnhandledRejections(): void {
  process.on("unhandledRejection", (reason) => {
    if (process.listenerCount("unhandledRejection") === 1) console.warn("Unhandled rejection:", reason);
  });
}

/** Electron connects to the display server after the main script and before 'ready', and dies if it cannot. */
function connectToDisplayServer(): void {
  const { DISPLAY, XDG_SESSION_TYPE, XDG_RUNTIME_DIR = "", WAYLAND_DISPLAY = "wayland-0" } = process.env;
  // Read from the real arguments: the choice is made before any script can append a switch.
  const chosen = appArguments.find((given) => given.startsWith("--ozone-platform="))?.split("=")[1];
  if (process.platform !== "linux") return;
  if (chosen === "x11" && !DISPLAY) {
    console.error("Missing X server or $DISPLAY");
    process.exit(1);
  }
  if ((chosen ?? XDG_SESSION_TYPE) !== "wayland") return;
  if (settings.platform.wayland || existsSync(resolve(XDG_RUNTIME_DIR, WAYLAND_DISPLAY))) return;
  console.error("Failed to connect to Wayland display");
  process.exit(1);
}

/** Switches that are still on the command line just before 'ready' take effect. */
function announceDebuggingPort(): void {
  const port = commandLine.getSwitchValue("remote-debugging-port");
  if (port) console.error(`DevTools listening on ws://127.0.0.1:${port}/devtools/browser`);
}

function applyInitialControls(): void {
  const modules: Record<string, object> = { ...controls, network: { setOnline } };
  for (const [module, control, ...parameters] of settings.prepare) {
    const functions = modules[module] as Record<string, unknown> | undefined;
    const call = functions?.[control];
    if (typeof call !== "function") throw new Error(`There is no control "${module}.${control}"`);
    call(...parameters);
  }
}

/** Like Electron, imports only an ES module: Node.js would search a CommonJS script for its exports first. */
async function loadMainScript(): Promise<void> {
  const { main = "index.js", type } = readPackageInformation();
  const script = resolve(appPath, main);
  if (type === "module" || main.endsWith(".mjs")) await import(pathToFileURL(script).href);
  else createRequire(script)(script);
}

/** Waits only briefly for Chromium: a leftover process exits when its pipe to this one closes. */
async function endProcess(exitCode: number): Promise<void> {
  await Promise.race([stopBrowsers(), sleep(BROWSER_STOP_TIMEOUT_MS)]);
  process.exit(exitCode);
}

if (predecessor !== undefined) await waitForProcessExit(predecessor);
process.argv = [process.execPath, ...(packaged ? [] : [appPath]), ...appArguments];
quitOnSignals();
warnAboutUnhandledRejections();
setExitHandler(endProcess);
await startAutomation(settings);
applyInitialControls();

await loadMainScript();
await nextTurn();

if (!isQuitting()) {
  connectToDisplayServer();
  announceDebuggingPort();
  chooseStorageBackend();
  createUserDataFolder();
  // Not awaited: pages and sessions wait for Chromium themselves.
  void startBrowser();
  becomeReady();
}
