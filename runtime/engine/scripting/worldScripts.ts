import { randomBytes } from "node:crypto";
import { readFileSync } from "node:fs";
import { machine, type } from "node:os";
import { fileURLToPath } from "node:url";
import type { WebPreferences } from "electron";
import { build } from "esbuild";
import { runSettings } from "../../settings.ts";
import type { BridgeSettings, WorldSettings } from "../inPage/worldSettings.ts";
import { fetchableAliases } from "../network/schemes.ts";

/** The DevTools name of the isolated world in which the bridge script runs. */
export const BRIDGE_WORLD = "Electron Isolated Context";

export function createWorldSettings(): WorldSettings {
  const secret = randomBytes(12).toString("hex");
  return {
    greeting: `greeting-${secret}`,
    nonce: `nonce${secret}`,
    ask: `ask-${secret}`,
    visibility: `visibility-${secret}`,
    consumed: `consumed-${secret}`,
    answer: `answer-${secret}`,
    changeCapture: `changeCapture-${secret}`,
    refused: `https://refused-${secret}.invalid/`,
    report: `report-${secret}`,
    send: `send-${secret}`,
    receive: `receive-${secret}`,
  };
}

export interface WorldScripts {
  readonly page: string;
  readonly bridge: string;
}

let scripts: Promise<WorldScripts> | undefined;

/** Bundles the inPage/ scripts, once per process. */
export function loadWorldScripts(): Promise<WorldScripts> {
  scripts ??= bundleWorldScripts();
  return scripts;
}

async function bundleWorldScripts(): Promise<WorldScripts> {
  const [page, bridge] = await onRealPlatform(() =>
    Promise.all([bundle("pageWorld"), bundle("bridgeWorld")]),
  );
  return { page, bridge };
}

let tools: Promise<string> | undefined;

/** Bundles inPage/toolWorld.ts on first use, because most runs never need it. */
export function loadToolScript(): Promise<string> {
  tools ??= onRealPlatform(() => bundle("toolWorld"));
  return tools;
}

async function bundle(name: string): Promise<string> {
  const { outputFiles } = await build({
    entryPoints: [fileURLToPath(new URL(`../inPage/${name}.ts`, import.meta.url))],
    bundle: true,
    write: false,
    format: "iife",
    globalName: "world",
    target: "esnext",
    logLevel: "silent",
  });
  return outputFiles[0]!.text;
}

/**
 * Runs `start` with the real `process.platform` and `process.arch`. esbuild uses them to find its binary, and
 * the run's platform profile has overridden them.
 */
function onRealPlatform<T>(start: () => T): T {
  const shown = { platform: process.platform, arch: process.arch };
  const show = (members: object) => {
    for (const [name, value] of Object.entries(members)) {
      Object.defineProperty(process, name, { value, configurable: true, enumerable: true, writable: true });
    }
  };
  show({
    platform: { Linux: "linux", Darwin: "darwin", Windows_NT: "win32" }[type()] ?? shown.platform,
    arch: /^(arm64|aarch64)$/.test(machine()) ? "arm64" : "x64",
  });
  try {
    return start();
  } finally {
    show(shown);
  }
}

export function composePageWorld({ page }: WorldScripts, settings: WorldSettings): string {
  return `(() => { const STAND_IN = ${JSON.stringify({ ...settings, aliases: fetchableAliases() })};\n${page}\n})()`;
}

/**
 * Wraps the preload script in the bridge world's runtime. The result runs only in the main frame. The function
 * stands in parentheses so that V8 compiles it at once. Otherwise V8 would parse it twice.
 */
export function composeBridgeWorld(
  { bridge }: WorldScripts,
  settings: WorldSettings,
  preferences: WebPreferences & { preload: string },
): string {
  const own = { ...settings, aliases: fetchableAliases(), bridge: describeProcess(preferences) };
  return `if (window.top === window) (() => { const STAND_IN = ${JSON.stringify(own)};
${bridge}
world.run((function (require, process, module, exports, global) {${readFileSync(preferences.preload, "utf8")}
})) })()
//# sourceURL=${preferences.preload}`;
}

function describeProcess({
  preload,
  additionalArguments = [],
}: WebPreferences & { preload: string }): BridgeSettings {
  const { platform } = runSettings();
  return {
    path: preload,
    systemVersion: platform.version,
    process: {
      argv: [process.execPath, "--type=renderer", ...additionalArguments],
      env: process.env,
      platform: platform.name,
      arch: platform.arch,
      versions: process.versions,
      version: process.version,
      execPath: process.execPath,
      resourcesPath: process.resourcesPath,
      mas: platform.macAppStore,
      windowsStore: platform.windowsStore,
    },
  };
}
