import { builtinModules, createRequire } from "node:module";
import { join } from "node:path";
import type { RuntimeSettings } from "./settings.ts";

/** What runs beneath the application, whatever `process.execPath` says. */
export const nodeExecutable = process.execPath;

// The engine's major version and the one of the declarations that the application is checked against.
const VERSIONS = { electron: "45.8.2", chrome: "156.0.0.0" };

/** Makes `process` what Electron's main process would see on the platform of this run. */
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

/** Node's own modules look at the platform while they load; they have to find the real one. */
function loadNodeModules(): void {
  const require = createRequire(import.meta.url);
  for (const name of builtinModules) {
    if (!name.startsWith("_") && !warnsWhenLoaded.has(name)) require(name);
  }
}

const warnsWhenLoaded = new Set(["punycode", "sys", "wasi", "node:sqlite"]);
