import { createLogger, errorLogFields } from "../../logging/logger.shared.ts";
import { getServerId, getServerPartition } from "../../servers/serverIdentity.shared.ts";
import { unmountAllForServer, waitForClosingPages } from "../../serverView/views/unmount.ts";
import type { ActionPayloads } from "../../store/actionPayloads.shared.ts";
import { type DesktopAction, PALVIX_ACCOUNT_DISCONNECTED } from "../../store/actions.shared.ts";
import { getState } from "../../store/store.shared.ts";
import { clearWorkspaceOnboardingSession } from "../onboarding/onboardingView.ts";
import { abortWorkspaceHandoffs } from "../partitions/handoff/handoffRequest.ts";
import {
  clearServerPartitions,
  getAccountDisconnectPartitions,
} from "../partitions/storage/clearPartitions.ts";
import { commitAccountAction, type RequestingPage } from "../tokens/accountCommit.ts";
import { forgetRotatedAccessToken } from "../tokens/rotatedAccessTokens.ts";
import { suspendWorkspaceAuthSeeding } from "../tokens/seedAuthority.ts";

const logger = createLogger("palvix/ipc");

export type Disconnection = ActionPayloads[typeof PALVIX_ACCOUNT_DISCONNECTED];

/** Runs `work` while no refresh, seeding or handoff of the account (or of any account) can write anything. */
export async function withAccountWorkStopped<Result>(
  userHash: string | undefined,
  work: () => Promise<Result>,
): Promise<Result> {
  const resume = suspendWorkspaceAuthSeeding(userHash);
  try {
    abortWorkspaceHandoffs(userHash);
    return await work();
  } finally {
    resume();
  }
}

/** Keeps the refreshes, seedings and handoffs of the account that are under way from writing anything. */
export function abortAccountWork(userHash: string): void {
  suspendWorkspaceAuthSeeding(userHash)();
  abortWorkspaceHandoffs(userHash);
}

/**
 * Clears the account's partitions, including any that `payload` does not list, then removes the account unless
 * `assertRemovable` throws.
 */
export async function removeAccountLocally(
  page: RequestingPage | undefined,
  payload: Disconnection,
  assertRemovable?: (userHash: string) => void,
): Promise<void> {
  const { userHash } = payload;
  const partitions = [...(payload.partitions ?? []), ...getPartitionsOfAccount(userHash)];
  await Promise.all([
    clearServerPartitions(getAccountDisconnectPartitions({ partitions, userHash })),
    clearWorkspaceOnboardingSession([userHash]),
  ]);
  assertRemovable?.(userHash);
  commitSignOut({ type: PALVIX_ACCOUNT_DISCONNECTED, payload }, page);
  forgetRotatedAccessToken(userHash);
}

const partitionCleanups = new Set<Promise<void>>();

/** Resolves when the partitions of signed-out workspaces have been cleared for the second time. */
export async function waitForSignedOutPartitions(): Promise<void> {
  await Promise.all(partitionCleanups);
}

/**
 * Commits a sign-out and closes the pages of the workspaces that it removes. Those pages were running while
 * their partitions were cleared, and may write again on 'pagehide', so the partitions are cleared once more
 * in the background. Throws, leaving the pages open, if the sign-out cannot be saved.
 */
export function commitSignOut(action: DesktopAction, page: RequestingPage | undefined): void {
  const { servers } = getState();
  commitAccountAction(action, page);
  const remainingIds = new Set(getState().servers.map(getServerId));
  const removed = servers.filter((server) => !remainingIds.has(getServerId(server)));
  if (removed.length === 0) return;
  for (const server of removed) unmountAllForServer(getServerId(server));
  const cleanup = clearServerPartitions(removed.map(getServerPartition), waitForClosingPages())
    .then(
      () =>
        logger.info("Cleared the partitions of the closed workspaces", { workspaceCount: removed.length }),
      (error) =>
        logger.warn("Could not clear the partitions of the closed workspaces", errorLogFields(error)),
    )
    .finally(() => partitionCleanups.delete(cleanup));
  partitionCleanups.add(cleanup);
}

function getPartitionsOfAccount(owner: string): string[] {
  const { palvix, servers } = getState();
  return [...palvix.workspaces, ...palvix.hiddenWorkspaces, ...servers].flatMap(
    ({ accountUserHash, partition }) => (accountUserHash === owner && partition ? [partition] : []),
  );
}
