import { type ExecFileOptions, execFile } from "node:child_process";
import path from "node:path";
import { app } from "electron";
import { packagedBuildInformation } from "./packageInformation.ts";

/** By this name Windows knows whose windows, shortcuts and notifications belong together. */
export function getAppUserModelId(): string {
  return `${packagedBuildInformation.appId}${app.isPackaged ? "" : ".dev"}`;
}

/** By this class Windows starts the application, or finds it, when one of its notifications is clicked. */
export function getToastActivatorId(): string {
  return app.isPackaged ? "{62EEFC69-27DC-440D-9E57-B232520D958F}" : "{A059DA72-E1D3-44D5-8143-8A3C0A35EA0F}";
}

const WINDOWS_ROOT_PATTERN = /^[a-z]:\\windows\\?$/i;

/** The Windows folder, from the environment only where that can't point to a folder of somebody's making. */
export function resolveTrustedWindowsRoot(): string {
  const root = [process.env.SystemRoot, process.env.WINDIR].find(
    (value) => value !== undefined && WINDOWS_ROOT_PATTERN.test(value),
  );
  return path.win32.normalize(root ?? "C:\\Windows").replace(/\\$/, "");
}

const WINDOWS_EXECUTABLE_NAME = /^[a-z0-9._-]+\.exe$/i;

/** Time that a caller gives its own query of a system tool. */
export const WINDOWS_POWERSHELL_QUERY_TIMEOUT_MS = 5000;

/** Tools of the system are never looked up through the search path, where anybody may put one. */
export function getWindowsSystemToolPath(name: string): string {
  if (!WINDOWS_EXECUTABLE_NAME.test(name)) throw new Error("Invalid Windows system executable name");
  const folder = name.toLowerCase() === "powershell.exe" ? ["WindowsPowerShell", "v1.0"] : [];
  return path.win32.join(resolveTrustedWindowsRoot(), "System32", ...folder, name);
}

type ToolLimits = ExecFileOptions & Required<Pick<ExecFileOptions, "timeout" | "maxBuffer">>;

/** What the tool prints, byte for byte: it writes in the console's code page. Fails as the tool does, or at a limit. */
export function runWindowsSystemTool(
  name: string,
  args: readonly string[],
  limits: ToolLimits,
): Promise<string> {
  return new Promise((resolve, reject) => {
    const options = { ...limits, encoding: "latin1", windowsHide: true } as const;
    execFile(getWindowsSystemToolPath(name), args, options, (error, output) =>
      error ? reject(error) : resolve(output),
    );
  });
}
