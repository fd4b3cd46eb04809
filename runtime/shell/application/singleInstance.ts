import type { FSWatcher } from "node:fs";
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, watch, writeFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { emitVetoable } from "../shellEvents.ts";
import { appEvents } from "./appEvents.ts";
import { grantForeground } from "./applicationVisibility.ts";
import { createUserDataFolder } from "./paths.ts";
import { whenReady } from "./readiness.ts";

interface InstanceMessage {
  readonly argv: string[];
  readonly workingDirectory: string;
  readonly additionalData: unknown;
}

interface Lock {
  readonly file: DatabaseSync;
  readonly watcher: FSWatcher;
}

let lock: Lock | undefined;

/**
 * Uses an OS file lock, which is released however the holder dies. SQLite is the only way to take one from
 * Node. A second instance leaves its message in a file, because it may exit immediately afterwards.
 */
export function requestSingleInstanceLock(additionalData: unknown = null): boolean {
  if (lock) return true;
  const userData = createUserDataFolder();
  // Uses Electron's own file names, which the application already preserves when it resets its data.
  const folder = join(userData, "SingletonSocket");
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
  } catch {
    // The profile is not writable.
    return false;
  }
  const file = lockFile(join(userData, process.platform === "win32" ? "lockfile" : "SingletonLock"));
  if (!file) {
    writeMessage(folder, { argv: process.argv, workingDirectory: process.cwd(), additionalData });
    return false;
  }
  // Discard messages left for a previous lock holder.
  for (const name of readdirSync(folder)) rmSync(join(folder, name), { force: true });
  lock = { file, watcher: watch(folder, { persistent: false }, () => void receiveMessages(folder)) };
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

function writeMessage(folder: string, message: InstanceMessage): void {
  const name = `${Date.now()}-${process.pid}`;
  writeFileSync(join(folder, `${name}.part`), JSON.stringify(message), { mode: 0o600 });
  renameSync(join(folder, `${name}.part`), join(folder, `${name}.json`));
}

async function receiveMessages(folder: string): Promise<void> {
  await whenReady();
  if (!lock) return;
  const names = readdirSync(folder).filter((name) => name.endsWith(".json"));
  for (const name of names.sort()) {
    const text = readFileSync(join(folder, name), "utf8");
    rmSync(join(folder, name));
    const { argv, workingDirectory, additionalData } = JSON.parse(text) as InstanceMessage;
    grantForeground();
    emitVetoable(appEvents, "second-instance", argv, workingDirectory, additionalData);
  }
}

export function hasSingleInstanceLock(): boolean {
  return lock !== undefined;
}

export function releaseSingleInstanceLock(): void {
  lock?.watcher.close();
  lock?.file.close();
  lock = undefined;
}
