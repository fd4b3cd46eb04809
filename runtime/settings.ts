import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

/**
 * Configuration for one run of the stand-in. Passed in a single environment variable that is deleted before
 * the application loads, so the application sees no trace of it in `process.argv` or `process.env`.
 */
export interface RuntimeSettings {
  /** The built application: the folder with its package.json. */
  appPath: string;
  /** The entries of `process.argv` after the executable (and, if unpackaged, after `appPath`). */
  arguments: string[];
  packaged: boolean;
  platform: {
    name: "linux" | "darwin" | "win32";
    version: string;
    arch: "x64" | "arm64";
    macAppStore: boolean;
    windowsStore: boolean;
    /** Whether there is a Wayland compositor to connect to. */
    wayland: boolean;
  };
  /** BCP 47 language tags, most preferred first. */
  languages: string[];
  /** The parent of the user-data directory ("appData"). */
  appData: string;
  resourcesPath: string;
  network: {
    /** Maps a host pattern ("*.palvix.test") to "address:port", for both Chromium and the main process. */
    hosts: Record<string, string>;
    /** PEM of an extra certificate to trust for this run only, or "". */
    certificate: string;
  };
  /** A 16-bit PCM WAV file that the microphones play in a loop, or "" for beeps. */
  microphone: string;
  /** Serve the screen page and the automation API on a loopback address. */
  screen: boolean;
  /** The URL of that page before a restart, which then keeps it. */
  address?: string;
  /**
   * Automation controls to call before the application's main module loads, for example `["credentialStore",
   * "setLocked", true]`.
   */
  prepare: readonly (readonly [module: string, control: string, ...parameters: unknown[]])[];
  /** Code that runs in every document's main world before its own scripts, or "". */
  pageScript: string;
  /** Marks the command lines of this run's Chromium processes. Absent in a unit test. */
  run?: string;
  /** After `app.relaunch()`, the PID of the previous process. Start-up waits for it to exit. */
  predecessor?: number;
}

export const SETTINGS_VARIABLE = "ZORBEL_RUNTIME_SETTINGS";

/** Chromium ignores this switch. The process that started the run finds its Chromium processes by it. */
export const RUN_SWITCH = "--zorbel-run=";

/**
 * The environment that lets a process of the stand-in reuse compiled code from its first module on. Without it,
 * Node.js loads its TypeScript parser for the modules that run before `enableCompileCache`.
 */
export const COMPILE_CACHE = {
  NODE_COMPILE_CACHE: fileURLToPath(new URL("../node_modules/.cache/compiled", import.meta.url)),
};

export const DEFAULT_SETTINGS: Omit<RuntimeSettings, "appPath" | "appData"> = {
  arguments: [],
  packaged: false,
  platform: {
    name: "linux",
    version: "6.1.0",
    arch: "x64",
    macAppStore: false,
    windowsStore: false,
    wayland: false,
  },
  languages: ["en-US"],
  resourcesPath: "",
  network: { hosts: {}, certificate: "" },
  microphone: "",
  screen: true,
  prepare: [],
  pageScript: "",
};

type Platform = RuntimeSettings["platform"];

const PLATFORM_VERSIONS = { linux: "6.1.0", darwin: "15.0", win32: "10.0.22631" };

export const isPlatformName = (name: string): name is Platform["name"] =>
  Object.hasOwn(PLATFORM_VERSIONS, name);

/** Returns the profile of a current version of this OS. */
export function createPlatformProfile(name: Platform["name"]): Platform {
  return { ...DEFAULT_SETTINGS.platform, name, version: PLATFORM_VERSIONS[name] };
}

let current: RuntimeSettings | undefined;
let fromEnvironment = false;

/** Returns this run's settings. A unit test has none and gets defaults: no screen, a temporary `appData`. */
export function runSettings(): RuntimeSettings {
  current ??= takeSettingsFromEnvironment() ?? unitTestSettings();
  return current;
}

/** True if this process runs an application, false in a unit test. */
export function isApplicationRun(): boolean {
  runSettings();
  return fromEnvironment;
}

function takeSettingsFromEnvironment(): RuntimeSettings | undefined {
  const text = process.env[SETTINGS_VARIABLE];
  if (text === undefined) return undefined;
  delete process.env[SETTINGS_VARIABLE];
  fromEnvironment = true;
  return { ...DEFAULT_SETTINGS, ...(JSON.parse(text) as RuntimeSettings) };
}

function unitTestSettings(): RuntimeSettings {
  let folder: string | undefined;
  return {
    ...DEFAULT_SETTINGS,
    appPath: process.cwd(),
    screen: false,
    // Created lazily, because few tests need it.
    get appData() {
      folder ??= createTemporaryFolder();
      return folder;
    },
  };
}

function createTemporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "zorbel-unit-test-"));
  process.once("exit", () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
  return folder;
}
