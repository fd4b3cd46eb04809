export interface ProcessInformation {
  readonly platform: string;
  readonly env: Readonly<Record<string, string | undefined>>;
}

// Pages get `desktopProcess` from their bridge script. A bridge script has `process`, but only as a parameter
// of Electron's preload wrapper, not on `globalThis`.
declare const desktopProcess: ProcessInformation | undefined;
declare const process: ProcessInformation | undefined;

/** Returns the platform and environment in any process. Pages see only a few environment variables. */
export function getProcessInformation(): ProcessInformation {
  if (typeof desktopProcess !== "undefined") return desktopProcess;
  return typeof process === "undefined" ? { platform: "", env: {} } : process;
}

/** True in one of our pages. False in the main process and in bridge scripts. */
export function isPage(): boolean {
  return typeof desktopProcess !== "undefined";
}
