import { type ExecFileOptions, execFile } from "node:child_process";
import path from "node:path";
import { app } from "electron";
import { packagedBuildInformation } from "./packageInformation.ts";

/** The AppUserModelID, which Windows uses to group the app's windows, shortcuts and notifications. */
export function getAppUserModelId(): string {
  return `${packagedBuildInformation.appId}${app.isPackaged ? "" : ".dev"}`;
}

/** The COM class id that Windows uses to launch or activate the app when a toast is clicked. */
export function getToastActivatorId(): string {
  return app.isPackaged ? "{62EEFC69-27DC-440D-9E57-B232520D958F}" : "{A059DA72-E1D3-44D5-8143-8A3C0A35EA0F}";
}

const WINDOWS_ROOT_PATTERN = /^[a-z]:\\windows\\?$/i;

/**
 * Returns the Windows folder. The environment is untrusted, so only `<drive>:\Windows` is accepted from it.
 */
export function resolveTrustedWindowsRoot(): string {
  const root = [process.env.SystemRoot, process.env.WINDIR].find(
    (value) => value !== undefined && WINDOWS_ROOT_PATTERN.test(value),
  );
  return path.win32.normalize(root ?? "C:\\Windows").replace(/\\$/, "");
}

const WINDOWS_EXECUTABLE_NAME = /^[a-z0-9._-]+\.exe$/i;

/** Timeout for callers to pass when they query a system tool. */
export const WINDOWS_POWERSHELL_QUERY_TIMEOUT_MS = 5000;

/** Returns a system tool's absolute path. Never uses `PATH`, where an attacker could plant an executable. */
export function getWindowsSystemToolPath(name: string): string {
  if (!WINDOWS_EXECUTABLE_NAME.test(name)) throw new Error("Invalid Windows system executable name");
  const folder = name.toLowerCase() === "powershell.exe" ? ["WindowsPowerShell", "v1.0"] : [];
  return path.win32.join(resolveTrustedWindowsRoot(), "System32", ...folder, name);
}

type ToolLimits = ExecFileOptions & Required<Pick<ExecFileOptions, "timeout" | "maxBuffer">>;

/**
 * Runs a system tool and returns its stdout as latin1, which preserves the bytes of the console's code page.
 * Rejects if the tool fails or exceeds its limits. `env` is added to this process's environment.
 */
export function runWindowsSystemTool(
  name: string,
  args: readonly string[],
  { env, ...limits }: ToolLimits,
): Promise<string> {
  return new Promise((resolve, reject) => {
    const environment = { ...process.env, ...env };
    const options = { ...limits, env: environment, encoding: "latin1", windowsHide: true } as const;
    execFile(getWindowsSystemToolPath(name), args, options, (error, output) =>
      error ? reject(error) : resolve(output),
    );
  });
}
