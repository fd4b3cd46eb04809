/*
 * Turns a list of workspace seeds into signed-in partitions and one combined result. selectSeeds
 * filters the list first, then each remaining seed is admitted for its account and handed to
 * seedPartition without waiting for the one before. Both stages append to the same failures array,
 * and an empty one at the end means success.
 */
import { createConcurrencyLimiter } from "../../lang/concurrency.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { isWorkspaceNativeRefreshTokenUsable } from "../../palvixProtocol/refreshTokens.shared.ts";
import { REFRESH_TOKEN_COOKIE_NAME } from "../../palvixProtocol/workspaceSession.shared.ts";
import { INVALID_WORKSPACE_REFRESH_TOKEN_MESSAGE } from "../api/cookieSeeds.ts";
import { admitWorkspacePartitionIdentity } from "./partitionMutations.ts";
import { type SeedingContext, seedPartition } from "./seedPartition.ts";
import {
  getSeedKey,
  isAddressableSeed,
  type SignedInSeed,
  toSeedResult,
  type WorkspaceSeedFailure,
  type WorkspaceSeedResult,
  type WorkspaceSessionSeed,
} from "./sessionSeed.ts";

const logger = createLogger("palvix/workspaceSessions");

const WORKSPACE_SESSION_SEED_CONCURRENCY = 2;

/**
 * Prepares the partitions of signed-in accounts, so that their workspaces open signed in. One workspace's
 * failure is reported in the result and never stops the others.
 */
export async function seedWorkspaceAuthSessions(
  seeds: readonly WorkspaceSessionSeed[],
  { onBrowserSessionRepaired }: Pick<SeedingContext, "onBrowserSessionRepaired"> = {},
): Promise<WorkspaceSeedResult> {
  const failures: WorkspaceSeedFailure[] = [];
  // One limiter serves the whole call, so the limit of 2 spans all partitions instead of applying
  // to each.
  const limitHandoffs = createConcurrencyLimiter(WORKSPACE_SESSION_SEED_CONCURRENCY);
  await Promise.all(
    selectSeeds(seeds, failures).map((seed) => {
      // No await comes before this, so all partitions are admitted before the caller gets its
      // promise. A disconnect requested right afterwards can already find them by user hash.
      admitWorkspacePartitionIdentity(seed.partition, seed.userHash);
      return seedPartition(seed, { failures, limitHandoffs, onBrowserSessionRepaired });
    }),
  );
  return toSeedResult(failures);
}

/** Keeps the first usable seed of each partition and account. */
function selectSeeds(
  seeds: readonly WorkspaceSessionSeed[],
  failures: WorkspaceSeedFailure[],
): SignedInSeed[] {
  const selected = new Map<string, SignedInSeed>();
  const takenPartitions = new Set<string>();
  for (const seed of seeds) {
    const { partition, userHash, refreshToken } = seed;
    // An incomplete seed is skipped without a failure, so a list of nothing but such seeds still
    // succeeds.
    if (!isAddressableSeed(seed) || !refreshToken) continue;
    if (!isWorkspaceNativeRefreshTokenUsable(refreshToken, userHash)) {
      const message = INVALID_WORKSPACE_REFRESH_TOKEN_MESSAGE;
      failures.push({ partition, cookieName: REFRESH_TOKEN_COOKIE_NAME, message });
      continue;
    }
    // Tested after the token, so an unusable first seed does not block a later usable one with the
    // same key.
    if (selected.has(getSeedKey(seed))) continue;
    if (takenPartitions.has(partition)) {
      logger.warn("Same partition seeded for two userHashes — workspace_user_id collision upstream", {
        partition,
        distinctAccountIdentities: true,
      });
    }
    takenPartitions.add(partition);
    selected.set(getSeedKey(seed), { ...seed, refreshToken });
  }
  return [...selected.values()];
}
