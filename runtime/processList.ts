import { spawnSync } from "node:child_process";

/** Returns the ids of the processes whose command line contains `text`. Finds none where there is no `ps`. */
export function findProcesses(text: string): number[] {
  const listing = spawnSync("ps", ["-axww", "-o", "pid=,command="], {
    encoding: "utf8",
    maxBuffer: Number.POSITIVE_INFINITY,
  });
  return (listing.stdout ?? "")
    .split("\n")
    .filter((line) => line.includes(text))
    .map((line) => Number.parseInt(line, 10));
}
