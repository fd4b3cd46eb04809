import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { onProcessExit } from "../shell/application/processExit.ts";

/** The record that a running application writes so that commands like `npm run picture` can find it. */
export interface RunningApplication {
  readonly name: string;
  readonly process: number;
  readonly startedAt: number;
  readonly address: string;
}

const folder = fileURLToPath(new URL("../../.zorbel/running/", import.meta.url));
const ANNOUNCEMENT_PREFIX = "The windows are shown at ";

/** Prints the automation URL and records it for `findRunningApplications`. */
export function announceAddress(address: string, name: string): void {
  console.log(`${ANNOUNCEMENT_PREFIX}${address}`);
  const record: RunningApplication = { name, process: process.pid, startedAt: Date.now(), address };
  const file = join(folder, `${process.pid}.json`);
  try {
    // Owner-only permissions, because anyone who knows the URL can control the application.
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    writeFileSync(file, JSON.stringify(record), { mode: 0o600 });
    onProcessExit(() => rmSync(file, { force: true }));
  } catch {
    // Without this record (in a read-only folder, for example), commands need the URL in `--address`.
  }
}

/** Returns the last automation URL in the application's output. */
export function findAddress(output: string): string | undefined {
  const start = output.lastIndexOf(ANNOUNCEMENT_PREFIX);
  return start < 0 ? undefined : /^(\S+)\n/.exec(output.slice(start + ANNOUNCEMENT_PREFIX.length))?.[1];
}

/** Returns the running applications, newest first. */
export function findRunningApplications(): RunningApplication[] {
  let names: string[] = [];
  try {
    names = readdirSync(folder);
  } catch {
    // The folder does not exist until an application has run.
  }
  return names
    .flatMap((name) => readRecord(join(folder, name)))
    .sort((left, right) => right.startedAt - left.startedAt);
}

/** Reads a record, or deletes it if it is invalid or was left behind by a killed process. */
function readRecord(file: string): RunningApplication[] {
  try {
    const record = JSON.parse(readFileSync(file, "utf8")) as RunningApplication;
    process.kill(record.process, 0);
    return [record];
  } catch {
    rmSync(file, { force: true });
    return [];
  }
}
