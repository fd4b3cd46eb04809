import { readdir, rm } from "node:fs/promises";
import path from "node:path";
import { app, type Session } from "electron";
import { listenTo } from "../../../lang/listenTo.ts";
import type { Undo } from "../../../lang/undo.shared.ts";
import { getErrorCode } from "../../../lang/values.shared.ts";

export const PERSIST_PARTITION_PREFIX = "persist:";
export const PARTITIONS_DIRECTORY_NAME = "Partitions";

/** No other directory under "Partitions" is ever removed. */
const MANAGED_DIRECTORY_PREFIXES = ["palvix-workspace-user-", "zorbel-origin-v2-", "zorbel-onboarding-"];
/** The characters that Chromium's `EscapePath` percent-escapes. */
const ESCAPED_IN_PATHS = /[^\x21-\x7e]|["#%:<>?[\\\]^`{|}]/gu;
const WINDOWS_REMOVE_RETRIES = { maxRetries: 3, retryDelay: 100 };

function getPartitionsDirectoryPath(): string {
  return path.join(app.getPath("sessionData"), PARTITIONS_DIRECTORY_NAME);
}

/** Derives the name as Electron does: lower-cased, then escaped. An in-memory partition has no directory. */
export function getPersistedPartitionDirectoryName(partition: string): string | undefined {
  if (!partition.startsWith(PERSIST_PARTITION_PREFIX)) return undefined;
  return partition
    .slice(PERSIST_PARTITION_PREFIX.length)
    .replaceAll(/[A-Z]/g, (letter) => letter.toLowerCase())
    .toWellFormed()
    .replaceAll(ESCAPED_IN_PATHS, encodeURIComponent);
}

/** Returns undefined for the default session and for in-memory sessions. */
export function getSessionDirectoryName({ storagePath }: Session): string | undefined {
  const isPartition = storagePath && path.basename(path.dirname(storagePath)) === PARTITIONS_DIRECTORY_NAME;
  return isPartition ? path.basename(storagePath) : undefined;
}

function isManagedPartitionDirectory(name: string): boolean {
  return path.basename(name) === name && MANAGED_DIRECTORY_PREFIXES.some((prefix) => name.startsWith(prefix));
}

/** The sessions of managed partitions that this process has opened, by lower-cased directory name. */
const openedSessions = new Map<string, Session>();

/** Must be called before Electron is ready, because there is no API to list existing sessions. */
export function trackOpenedPartitions(): Undo {
  const events = listenTo(app);
  events.on("session-created", (session) => {
    const name = getSessionDirectoryName(session);
    if (name && isManagedPartitionDirectory(name)) openedSessions.set(name.toLowerCase(), session);
  });
  return events.stop;
}

export function getOpenedManagedSessions(): Session[] {
  return [...openedSessions.values()];
}

/**
 * Lists the managed directories that belong neither to `usedPartitions` nor to a session of this process.
 * Electron never closes a session, so its files stay in use even when its workspace is gone.
 */
export async function listUnusedPartitionDirectories(usedPartitions: readonly string[]): Promise<string[]> {
  const names = await readdir(getPartitionsDirectoryPath()).catch((error) => {
    if (getErrorCode(error) === "ENOENT") return [];
    throw error;
  });
  // On a case-insensitive file system, any spelling of the name is the partition's directory.
  const used = new Set(usedPartitions.map((name) => getPersistedPartitionDirectoryName(name)?.toLowerCase()));
  const isUsed = (name: string) => used.has(name) || openedSessions.has(name);
  return names.filter((name) => isManagedPartitionDirectory(name) && !isUsed(name.toLowerCase()));
}

/** Does nothing unless `name` is a managed directory directly under "Partitions". */
export async function removePartitionDirectory(name: string): Promise<void> {
  if (!isManagedPartitionDirectory(name)) return;
  await rm(path.join(getPartitionsDirectoryPath(), name), {
    recursive: true,
    force: true,
    ...(process.platform === "win32" && WINDOWS_REMOVE_RETRIES),
  });
}
