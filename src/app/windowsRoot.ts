import path from "node:path";

const WINDOWS_ROOT_PATTERN = /^[a-z]:\\windows\\?$/i;

/** The Windows folder, from the environment only where that can't point to a folder of somebody's making. */
export function resolveTrustedWindowsRoot(): string {
  const root = [process.env.SystemRoot, process.env.WINDIR].find(
    (value) => value !== undefined && WINDOWS_ROOT_PATTERN.test(value),
  );
  return path.win32.normalize(root ?? "C:\\Windows").replace(/\\$/, "");
}
