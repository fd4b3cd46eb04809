import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

/** Installs the scripted agent-desktop where an unpackaged application looks for the native one. */
export function installAgentDesktop(appPath: string, platform: string): void {
  writeAgentDesktop(join(appPath, "build", "agent-desktop", `${platform}-${process.arch}`), platform);
}

export function writeAgentDesktop(folder: string, platform: string): void {
  const script = fileURLToPath(new URL("../../../tests/fixtures/agentDesktop.ts", import.meta.url));
  const launcher = `#!/bin/sh\nexec "${process.execPath}" "${script}" "$@"\n`;
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, platform === "win32" ? "agent-desktop.exe" : "agent-desktop"), launcher, {
    mode: 0o755,
  });
}

/** Returns the command lines that it has received since the last call. */
export function takeAgentRequests(userData: string): string[] {
  const log = join(userData, "agent-desktop", "requests.log");
  const requests = existsSync(log) ? readFileSync(log, "utf8").split("\n").slice(0, -1) : [];
  if (requests.length > 0) rmSync(log);
  return requests;
}
