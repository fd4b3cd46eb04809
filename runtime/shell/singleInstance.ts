import type { FSWatcher } from "node:fs";
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, watch, writeFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { appEvents } from "./appEvents.ts";
import { createUserDataFolder } from "./paths.ts";
import { whenReady } from "./readiness.ts";
import { emitVetoable } from "./shellEvents.ts";

interface Greeting {
  readonly argv: string[];
  readonly workingDirectory: string;
  readonly additionalData: unknown;
}

interface Lock {
  readonly file: DatabaseSync;
  readonly greetings: FSWatcher;
}

let lock: Lock | undefined;

/**
 * The lock is the system's own lock on a file, so that it ends with its holder however that one dies. Node
 * reaches such locks through SQLite alone. Greetings are files, because a second instance may exit in the
 * very next moment.
 */
export function requestSingleInstanceLock(additionalData: unknown = null): boolean {
  if (lock) return true;
  const userData = createUserDataFolder();
  // Named as Electron's own means are, which an application knows to leave alone.
  const folder = join(userData, "SingletonSocket");
  mkdirSync(folder, { recursive: true, mode: 0o700 });

  const file = lockFile(join(userData, "SingletonLock"));
  if (!file) {
    leaveGreeting(folder, { argv: process.argv, workingDirectory: process.cwd(), additionalData });
    return false;
  }
  // Meant for a holder that is gone.
  for (const name of readdirSync(folder)) rmSync(join(folder, name), { force: true });
  lock = { file, greetings: watch(folder, { persistent: false }, () => void receiveGreetings(folder)) };
  return true;
}

function lockFile(path: string): DatabaseSync | undefined {
  const file = new DatabaseSync(path);
  try {
    file.exec("PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE");
    return file;
  } catch {
    file.close();
    return undefined;
  }
}

function leaveGreeting(folder: string, greeting: Greeting): void {
  const name = `${Date.now()}-${process.pid}`;
  writeFileSync(join(folder, `${name}.part`), JSON.stringify(greeting), { mode: 0o600 });
  renameSync(join(folder, `${name}.part`), join(folder, `${name}.json`));
}

async function receiveGreetings(folder: string): Promise<void> {
  await whenReady();
  if (!lock) return;
  const names = readdirSync(folder).filter((name) => name.endsWith(".json"));
  for (const name of names.sort()) {
    const text = readFileSync(join(folder, name), "utf8");
    rmSync(join(folder, name));
    const { argv, workingDirectory, additionalData } = JSON.parse(text) as Greeting;
    emitVetoable(appEvents, "second-instance", argv, workingDirectory, additionalData);
  }
}

export function hasSingleInstanceLock(): boolean {
  return lock !== undefined;
}

export function releaseSingleInstanceLock(): void {
  lock?.greetings.close();
  lock?.file.close();
  lock = undefined;
}
