export interface ProcessInformation {
  readonly platform: string;
  readonly env: Readonly<Record<string, string | undefined>>;
}

// A page has `desktopProcess` from its bridge script. The bridge script itself has `process`, but only as a
// parameter of its wrapper, so it is not to be found on `globalThis`.
declare const desktopProcess: ProcessInformation | undefined;
declare const process: ProcessInformation | undefined;

/** The operating system and the environment, in any process. A page knows a few variables of it. */
export function getProcessInformation(): ProcessInformation {
  if (typeof desktopProcess !== "undefined") return desktopProcess;
  return typeof process === "undefined" ? { platform: "", env: {} } : process;
}
