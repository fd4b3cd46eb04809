import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

/**
 * What a run of the stand-in is told from outside. It travels in one environment variable that is gone
 * before the application's first module loads: `process.argv` and `process.env` belong to the application.
 */
export interface RuntimeSettings {
  /** The built application: the folder with its package.json. */
  appPath: string;
  /** What `process.argv` holds behind the executable (and, unpackaged, the application's path). */
  arguments: string[];
  packaged: boolean;
  platform: {
    name: "linux" | "darwin" | "win32";
    version: string;
    arch: "x64" | "arm64";
    macAppStore: boolean;
    windowsStore: boolean;
    wayland: boolean;
  };
  /** BCP 47, the user's first choice first. */
  languages: string[];
  /** The parent of the user-data directory ("appData"). */
  appData: string;
  resourcesPath: string;
  network: {
    /** Host pattern ("*.palvix.test") to "address:port", for the browser engine and the main process alike. */
    hosts: Record<string, string>;
    /** PEM of the certificate that this run alone trusts, or "". */
    certificate: string;
  };
  /** Serve the screen page and the hand on a loopback address. */
  screen: boolean;
  /**
   * What the machine is like before the application's first module loads, as calls of the controls that the hand
   * has afterwards: `["credentialStore", "setLocked", true]`.
   */
  prepare: readonly (readonly [module: string, control: string, ...parameters: unknown[]])[];
  /** The process that this one replaces; it has to be gone first. */
  predecessor?: number;
}

export const SETTINGS_VARIABLE = "ZORBEL_RUNTIME_SETTINGS";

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
  screen: true,
  prepare: [],
};

let current: RuntimeSettings | undefined;
let given = false;

/** This run's settings. A process that was given none (a unit test) gets quiet ones and a folder of its own. */
export function runSettings(): RuntimeSettings {
  current ??= takeSettingsFromEnvironment() ?? unitTestSettings();
  return current;
}

/** Whether an application runs in this process, or only its unit tests. */
export function isApplicationRun(): boolean {
  runSettings();
  return given;
}

function takeSettingsFromEnvironment(): RuntimeSettings | undefined {
  const text = process.env[SETTINGS_VARIABLE];
  if (text === undefined) return undefined;
  delete process.env[SETTINGS_VARIABLE];
  given = true;
  return { ...DEFAULT_SETTINGS, ...(JSON.parse(text) as RuntimeSettings) };
}

function unitTestSettings(): RuntimeSettings {
  let folder: string | undefined;
  return {
    ...DEFAULT_SETTINGS,
    appPath: process.cwd(),
    screen: false,
    // Made for the few tests that ask for it.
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
