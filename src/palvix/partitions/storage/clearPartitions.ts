import { type Session, session as sessions } from "electron";
import { PARTITION_PATTERN } from "../../../ipc/schemas.shared.ts";
import { collectRejections, settleAllOrThrow } from "../../../lang/concurrency.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { getAllWebContents, isServerTabContents } from "../../../workspaceContents/workspaceContents.ts";
import {
  getAdmittedWorkspacePartitionsForUserHash,
  getWorkspacePartitionMutationGeneration,
  getWorkspacePartitionsOfAllAccounts,
  runAllWorkspacePartitionsMutation,
  runWorkspacePartitionMutation,
} from "../partitionMutations.ts";
import { getPartitionsInUse } from "./activePartitions.ts";
import {
  getOpenedManagedSessions,
  getPersistedPartitionDirectoryName,
  getSessionDirectoryName,
  listUnusedPartitionDirectories,
  removePartitionDirectory,
} from "./partitionDirectories.ts";

const logger = createLogger("servers/cache");

const CLEARING_STEPS: Readonly<Record<string, (session: Session) => unknown>> = {
  cache: (session) => session.clearCache(),
  storage: (session) => session.clearStorageData(),
  "cookie store": (session) => session.cookies.flushStore(),
  "storage flush": (session) => session.flushStorageData(),
};

/** Tries every step, even after one has failed. */
async function clearSessionData(session: Session, id: string): Promise<void> {
  const failures: unknown[] = [];
  for (const [name, step] of Object.entries(CLEARING_STEPS)) {
    try {
      await step(session);
    } catch (error) {
      logger.error(`Failed to clear session ${id} (${name}):`, error);
      failures.push(error);
    }
  }
  if (failures.length > 0) throw new AggregateError(failures, `Failed to fully clear session ${id}`);
}

/** The last resort for a session that cannot be cleared, so that its cookies are gone at the next start. */
async function removePersistedSessionStorage(directory: string | undefined, label: string): Promise<void> {
  if (!directory) return;
  await removePartitionDirectory(directory).catch((error) =>
    logger.error(`Failed to remove partition storage for ${label}:`, error),
  );
}

async function clearSessionAndPersistedStorage(session: Session, id: string): Promise<void> {
  try {
    await clearSessionData(session, id);
  } catch (error) {
    await removePersistedSessionStorage(getSessionDirectoryName(session), id);
    throw error;
  }
}

async function accessSession(partition: string): Promise<Session> {
  try {
    return sessions.fromPartition(partition);
  } catch (error) {
    logger.error(`Failed to access session ${partition}:`, error);
    await removePersistedSessionStorage(getPersistedPartitionDirectoryName(partition), partition);
    throw error;
  }
}

/** Names may come from a page, and Electron turns them into paths, with ".." left as it is. */
function selectValidPartitions(partitions: readonly string[]): string[] {
  return [...new Set(partitions)].filter((partition) => PARTITION_PATTERN.test(partition));
}

/**
 * Clears each partition after the seeding that is queued on it, and not before `notBefore` has resolved.
 * Rejects with the first failure.
 */
export function clearServerPartitions(
  partitions: readonly string[],
  notBefore?: Promise<void>,
): Promise<void> {
  return settleAllOrThrow(
    selectValidPartitions(partitions).map((partition) =>
      runWorkspacePartitionMutation(partition, async () => {
        await notBefore;
        await clearSessionAndPersistedStorage(await accessSession(partition), partition);
      }),
    ),
  );
}

/** Adds the partitions that were seeded for the account in this run, which the caller may not know of. */
export function getAccountDisconnectPartitions({
  partitions = [],
  userHash,
}: {
  readonly partitions?: readonly string[];
  readonly userHash: string;
}): string[] {
  return [...new Set([...partitions, ...getAdmittedWorkspacePartitionsForUserHash(userHash)])];
}

/** The running clears of all sessions, by the mutation generation at which they were queued. */
const runningClears = new Map<number, Promise<void>>();

/** Signs every partition out. Joins a running clear, unless a partition was queued for a change since. */
export function clearAllWorkspaceSessions(): Promise<void> {
  const generation = getWorkspacePartitionMutationGeneration();
  const clear =
    runningClears.get(generation) ??
    runAllWorkspacePartitionsMutation(clearAllWorkspaceSessionsInternal).finally(() =>
      runningClears.delete(generation),
    );
  runningClears.set(generation, clear);
  return clear;
}

async function clearAllWorkspaceSessionsInternal(admitted: readonly string[]): Promise<void> {
  const partitions = [...admitted, ...getWorkspacePartitionsOfAllAccounts(), ...getPartitionsInUse()];
  const pages = getAllWebContents().filter(isServerTabContents);
  const toClear = new Set([...getOpenedManagedSessions(), ...pages.map((page) => page.session)]);
  const failures = await collectRejections(
    selectValidPartitions(partitions).map(async (partition) => toClear.add(await accessSession(partition))),
  );
  // A failure leaves the directory alone: the session is open, and the accounts stay signed in.
  const clear = (session: Session) => clearSessionData(session, session.storagePath ?? "default");
  failures.push(...(await collectRejections(toClear.values().map(clear))));
  await clearSessionData(sessions.defaultSession, "default").catch((error) => failures.push(error));
  await clearPersistedPartitionDirectories();
  if (failures.length > 0) throw new AggregateError(failures, "Failed to clear all workspace sessions");
}

async function clearPersistedPartitionDirectories(): Promise<void> {
  const removeOrDefer = (partition: string) =>
    removePartitionDirectory(partition).catch((error) =>
      logger.warn("Deferred locked workspace partition cleanup until startup", { partition, error }),
    );
  try {
    await Promise.all((await listUnusedPartitionDirectories([])).map(removeOrDefer));
  } catch (error) {
    logger.error("Failed to clear persisted partition directories:", error);
  }
}

/** Deletes the directories of workspaces and accounts that no longer exist. Only logs failures. */
export function clearStalePalvixPartitionDirectories(
  getActivePartitions: () => readonly string[],
): Promise<void> {
  return runAllWorkspacePartitionsMutation(async (admitted) => {
    try {
      const stale = await listUnusedPartitionDirectories([...getActivePartitions(), ...admitted]);
      await settleAllOrThrow(stale.map(removePartitionDirectory));
    } catch (error) {
      logger.error("Failed to clear stale Palvix partition directories:", error);
    }
  });
}
