/*
 * Composes the user agent string from the platform, the application's name and version, and the
 * engine versions of the running process.
 */
import { getName, readPackageInformation } from "./paths.ts";

const systems: Readonly<Record<string, string>> = {
  darwin: "Macintosh; Intel Mac OS X 10_15_7",
  win32: "Windows NT 10.0; Win64; x64",
};

/** Electron's default format: Chrome's user agent plus tokens for the application and Electron. */
export function defaultUserAgent(): string {
  const system = systems[process.platform] ?? "X11; Linux x86_64";
  // Spaces separate the tokens, so the name loses its own: "My App" 1.2.0 becomes MyApp/1.2.0.
  const application = `${getName().replaceAll(/\s/g, "")}/${readPackageInformation().version ?? "0.0.0"}`;
  const engine = `Chrome/${process.versions.chrome} Electron/${process.versions.electron}`;
  return `Mozilla/5.0 (${system}) AppleWebKit/537.36 (KHTML, like Gecko) ${application} ${engine} Safari/537.36`;
}
