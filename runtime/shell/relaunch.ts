import { spawn } from "node:child_process";
import { fileURLToPath } from "node:url";
import type { RelaunchOptions } from "electron";
import { nodeExecutable } from "../platformProfile.ts";
import { runSettings, SETTINGS_VARIABLE } from "../settings.ts";

const [register, launch] = ["register.ts", "launch.ts"].map((name) =>
  fileURLToPath(new URL(`../${name}`, import.meta.url)),
) as [string, string];

interface Replacement {
  readonly arguments: string[];
  readonly executable: string | undefined;
}

const replacements: Replacement[] = [];

/** Only arms: the replacement starts when this process ends, in whatever way it does. */
export function relaunch(options: RelaunchOptions = {}): void {
  if (replacements.length === 0)
    process.once("exit", () => {
      for (const replacement of replacements) start(replacement);
    });
  replacements.push({ arguments: options.args ?? process.argv.slice(1), executable: options.execPath });
}

export function readReplacements(): readonly Replacement[] {
  return replacements;
}

/** The replacement stays in this process's group: whoever ends the run ends it as well. */
function start(replacement: Replacement): void {
  const { executable } = replacement;
  if (executable !== undefined && executable !== process.execPath) {
    spawn(executable, replacement.arguments, { stdio: "inherit" }).unref();
    return;
  }
  const settings = { ...runSettings(), arguments: withoutAppPath(replacement), predecessor: process.pid };
  spawn(nodeExecutable, ["--import", register, launch], {
    stdio: "inherit",
    env: { ...process.env, [SETTINGS_VARIABLE]: JSON.stringify(settings) },
  }).unref();
}

/** Unpackaged, the application's path is an argument like the others; the settings hold it apart. */
function withoutAppPath(replacement: Replacement): string[] {
  const { packaged, appPath } = runSettings();
  const [first, ...others] = replacement.arguments;
  return !packaged && first === appPath ? others : replacement.arguments;
}
