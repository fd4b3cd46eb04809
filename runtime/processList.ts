import { spawnSync } from "node:child_process";
import { existsSync, readdirSync, readFileSync } from "node:fs";

/** Returns the ids of the processes whose command line contains `text`. Finds none on Windows. */
export function findProcesses(text: string): number[] {
  // Small Linux containers have no `ps`, and macOS has no /proc.
  if (existsSync("/proc/self")) {
    return readdirSync("/proc")
      .map(Number)
      .filter((id) => id > 0 && readCommandLine(id).includes(text));
  }
  const listing = spawnSync("ps", ["-axww", "-o", "pid=,command="], { encoding: "utf8" }).stdout ?? "";
  return listing
    .split("\n")
    .filter((line) => line.includes(text))
    .map((line) => Number.parseInt(line, 10));
}

function readCommandLine(id: number): string {
  try {
    return readFileSync(`/proc/${id}/cmdline`, "utf8");
  } catch {
    // The process has exited.
    return "";
  }
}
