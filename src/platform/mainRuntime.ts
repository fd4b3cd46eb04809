import type { IpcMain, WebContents } from "electron";

/**
 * The parts of Electron through which `ipc/` and `store/` exchange messages with pages. Unit tests install their own.
 */
export interface MainRuntime {
  readonly channels: Pick<IpcMain, "handle" | "removeHandler" | "on" | "removeListener">;
  listPages(): WebContents[];
}

let installed: MainRuntime | undefined;

export function installMainRuntime(runtime: MainRuntime): void {
  installed = runtime;
}

export function getMainRuntime(): MainRuntime {
  if (!installed) throw new Error("The main runtime was used before the process entry installed it");
  return installed;
}
