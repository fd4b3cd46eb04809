import { spawn } from "node:child_process";
import { fileURLToPath } from "node:url";
import type { RelaunchOptions } from "electron";
import { findChromium } from "../../engine/browser/findChromium.ts";
import { nodeExecutable } from "../../platformProfile.ts";
import { COMPILE_CACHE, runSettings, SETTINGS_VARIABLE } from "../../settings.ts";
import { onProcessExit } from "./processExit.ts";

const launch = fileURLToPath(new URL("../../launch.ts", import.meta.url));

/** A packaged application replaces PATH with its platform's own, where Chromium may not be found. */
const { PATH } = process.env;

interface Replacement {
  readonly arguments: string[];
  readonly executable: string | undefined;
}

const replacements: Replacement[] = [];

/** Schedules a new process to start when this one exits. Does not quit. */
export function relaunch(options: RelaunchOptions = {}): void {
  if (replacements.length === 0) onProcessExit(startReplacements);
  replacements.push({ arguments: options.args ?? process.argv.slice(1), executable: options.execPath });
}

export function readPendingRelaunches(): readonly Replacement[] {
  return replacements;
}

/** macOS kills a sandboxed application's new process at once. */
function startReplacements(): void {
  if (process.mas) return;
  for (const replacement of replacements) start(replacement);
}

/** The new process inherits stdio and the IPC channel, so the original parent can keep controlling it. */
function start(replacement: Replacement): void {
  const { executable } = replacement;
  if (executable !== undefined && executable !== process.execPath) {
    spawn(executable, replacement.arguments, { stdio: "inherit" }).unref();
    return;
  }
  const settings = { ...runSettings(), arguments: withoutAppPath(replacement), predecessor: process.pid };
  // `fd` exists at run time but is missing from Node's typings.
  const channel = (process.channel as { fd?: number } | undefined)?.fd;
  spawn(nodeExecutable, [...process.execArgv, launch], {
    stdio: ["inherit", "inherit", "inherit", channel],
    env: {
      ...process.env,
      ZORBEL_CHROMIUM: findChromium({ ...process.env, PATH }),
      ...COMPILE_CACHE,
      [SETTINGS_VARIABLE]: JSON.stringify(settings),
      ...(channel !== undefined && { NODE_CHANNEL_FD: "3" }),
    },
  }).unref();
}

/** When unpackaged, the first argument is the application's path, which the settings carry as `appPath`. */
function withoutAppPath(replacement: Replacement): string[] {
  const { packaged, appPath } = runSettings();
  const [first, ...others] = replacement.arguments;
  return !packaged && first === appPath ? others : replacement.arguments;
}
