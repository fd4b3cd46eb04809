import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

/** A running application, as it notes itself down for commands that are started beside it. */
export interface RunningApplication {
  readonly name: string;
  readonly process: number;
  readonly startedAt: number;
  readonly address: string;
}

const folder = fileURLToPath(new URL("../../.zorbel/running/", import.meta.url));
const INTRODUCTION = "The windows are shown at ";

/** Tells the address to whoever reads the output, and to commands that look for a running application. */
export function announceAddress(address: string, name: string): void {
  console.log(`${INTRODUCTION}${address}`);
  const note: RunningApplication = { name, process: process.pid, startedAt: Date.now(), address };
  const file = join(folder, `${process.pid}.json`);
  try {
    // The address is all that it takes to control the application.
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    writeFileSync(file, JSON.stringify(note), { mode: 0o600 });
    process.once("exit", () => rmSync(file, { force: true }));
  } catch {
    // The project lies where nothing can be written: commands have to be given the address.
  }
}

/** The newest address in what the application has printed. */
export function findAddress(output: string): string | undefined {
  const start = output.lastIndexOf(INTRODUCTION);
  return start < 0 ? undefined : /^(\S+)\n/.exec(output.slice(start + INTRODUCTION.length))?.[1];
}

/** The newest first. */
export function findRunningApplications(): RunningApplication[] {
  let names: string[] = [];
  try {
    names = readdirSync(folder);
  } catch {
    // Nothing has run here yet.
  }
  return names
    .flatMap((name) => readNote(join(folder, name)))
    .sort((left, right) => right.startedAt - left.startedAt);
}

/** A killed application leaves its note behind. */
function readNote(file: string): RunningApplication[] {
  try {
    const note = JSON.parse(readFileSync(file, "utf8")) as RunningApplication;
    process.kill(note.process, 0);
    return [note];
  } catch {
    rmSync(file, { force: true });
    return [];
  }
}
