import { builtinModules, createRequire } from "node:module";
import { join } from "node:path";
import type { RuntimeSettings } from "./settings.ts";

/** The real Node binary, saved because the `setExecutablePath` control overwrites `process.execPath`. */
export const nodeExecutable = process.execPath;

// Match Chromium's major version and the Electron typings that the application is checked against.
const VERSIONS = { electron: "45.8.2", chrome: "156.0.0.0" };

/** Patches `process` to look like Electron's main process on the simulated platform. */
export function applyPlatformProfile(settings: RuntimeSettings): void {
  const { name, version, arch, macAppStore, windowsStore } = settings.platform;
  if (name !== process.platform) loadNodeModules();
  define({
    platform: name,
    arch,
    type: "browser",
    versions: { ...process.versions, ...VERSIONS },
    resourcesPath: settings.resourcesPath || join(settings.appPath, "resources"),
    getSystemVersion: () => version,
    getCreationTime: () => Date.now() - process.uptime() * 1000,
  });
  if (macAppStore) define({ mas: true });
  if (windowsStore) define({ windowsStore: true });
}

function define(members: Record<string, unknown>): void {
  for (const [name, value] of Object.entries(members)) {
    Object.defineProperty(process, name, { value, configurable: true, enumerable: true, writable: true });
  }
}

/** Node's built-in modules read `process.platform` on load, so load them before it is overridden. */
function loadNodeModules(): void {
  const require = createRequire(import.meta.url);
  for (const name of builtinModules) {
    if (!name.startsWith("_") && !warnsWhenLoaded.has(name)) require(name);
  }
}

const warnsWhenLoaded = new Set(["punycode", "sys", "wasi", "node:sqlite"]);
