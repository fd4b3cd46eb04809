/*
 * Names one persistent Electron session partition per account hash and wipes such partitions on
 * request. Batches of wipes go through a single promise chain, which callers can also wait on
 * until it is idle. The shared instance remembers the partition opened last, and the retained list
 * joins that one with the partitions of the accounts in the store.
 */
import { session } from "electron";
import { createLogger } from "../../logging/logger.shared.ts";
import { getState } from "../../store/store.shared.ts";

const logger = createLogger("ui/workspaceOnboardingView");

export function buildWorkspaceOnboardingPartition(userHash: string): string {
  return `persist:zorbel-onboarding-${userHash}`;
}

export function buildWorkspaceOnboardingPartitions(userHashes: readonly string[]): string[] {
  // Drops duplicates and empty hashes before naming, so `["noor", "", "noor"]` gives one
  // partition.
  return [...new Set(userHashes)].filter(Boolean).map(buildWorkspaceOnboardingPartition);
}

export function getKnownOnboardingUserHashes(): string[] {
  const { userHash, pendingLogin, accounts } = getState().palvix;
  // Absent hashes become empty strings and repeats stay in; `buildWorkspaceOnboardingPartitions`
  // filters both out.
  return [userHash ?? "", pendingLogin?.userHash ?? "", ...accounts.map((account) => account.userHash)];
}

class OnboardingPartitions {
  /** The partition of the view that was opened last. It still counts as in use once the view has closed. */
  onboardingPartition: string | undefined;
  #pendingSessionPurges = Promise.resolve();

  /** Wipes run one after another, in the order requested. */
  purge(partitions: readonly string[]): Promise<void> {
    const purge = this.#pendingSessionPurges.then(() => purgePartitions(partitions));
    // The chain stores a copy that swallows the rejection, so a failed batch cannot block the next
    // one. The caller still receives the rejecting promise.
    this.#pendingSessionPurges = purge.catch(() => {});
    return purge;
  }

  settlePurges(): Promise<void> {
    return this.#pendingSessionPurges;
  }
}

async function purgePartitions(partitions: readonly string[]): Promise<void> {
  const failures: unknown[] = [];
  for (const partition of partitions) {
    // A failure skips the remaining steps for this partition only; the others are still wiped
    // before the errors are thrown together.
    try {
      const wiped = session.fromPartition(partition);
      await wiped.clearStorageData();
      await wiped.cookies.flushStore();
      await wiped.clearCache();
    } catch (error) {
      logger.warn("[onboarding] Could not clear an onboarding session", error);
      failures.push(error);
    }
  }
  if (failures.length > 0) throw new AggregateError(failures, "Could not clear all onboarding sessions");
}

export const onboardingPartitions = new OnboardingPartitions();

/** Resolves when every wipe requested so far has ended, successfully or not. */
export function settleWorkspaceOnboardingSessionPurges(): Promise<void> {
  return onboardingPartitions.settlePurges();
}

export function selectRetainedWorkspaceOnboardingPartitions(): string[] {
  const { onboardingPartition } = onboardingPartitions;
  return [
    ...new Set([
      ...(onboardingPartition ? [onboardingPartition] : []),
      ...buildWorkspaceOnboardingPartitions(getKnownOnboardingUserHashes()),
    ]),
  ];
}
