/*
 * Builds one session request for a batch of workspaces and reports which partitions received a
 * session. For each entry it decides whether an existing session must be replaced by force, checks
 * the seed against the channel's schema and charges forced repairs to a budget. The main process
 * gets the remaining seeds in one call, and its list of failures is turned into an outcome that
 * tells the caller whether to retry. The budget comes from the caller and has to outlive a single
 * run, or its limit would have no effect.
 */
import * as z from "zod/mini";
import { accountContracts } from "../../../ipc/contracts/accountContracts.shared.ts";
import type { DesktopIpcArgs } from "../../../ipc/contracts.shared.ts";
import { once } from "../../../ipc/schemas.shared.ts";
import { isRecent, MS_PER_MINUTE } from "../../../lang/time.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import type { WorkspaceSeedResult } from "../../../palvix/partitions/sessionSeed.ts";
import { hasLostSession } from "../../../servers/authSurfaces.shared.ts";
import type { Server } from "../../../servers/server.shared.ts";
import { parseWorkspaceServerAuthority } from "../../../servers/serviceHosts.shared.ts";
import type { WorkspaceEntry } from "../../../store/accounts/accounts.shared.ts";
import { invokeMain } from "../../kit/invokeMain.ts";
import type { FreshLogin } from "./accountSync.ts";
import type { SyncSnapshot } from "./syncSnapshot.ts";

const logger = createLogger("palvix/workspaceSync");

const SEED_CHANNEL = "palvix/seed-workspace-auth";
/**
 * Looked up on first use, so importing the module does not build the contracts.
 */
const getSeedContract = once(() => accountContracts()[SEED_CHANNEL]);
const SESSION_REPAIR_LIMIT = 3;
const SESSION_REPAIR_WINDOW_MS = 10 * MS_PER_MINUTE;

/**
 * Derived from the channel's own argument type, so a change to the contract shows up here as a
 * type error.
 */
type Seed = DesktopIpcArgs<typeof SEED_CHANNEL>[0]["workspaces"][number];

/** Limits forced repairs, so that a workspace that keeps rejecting its session cannot cause a reload loop. */
export class SessionRepairBudget {
  /**
   * Repair times by partition, in milliseconds. They are held in memory and start empty with each
   * new instance.
   */
  readonly #times = new Map<string, number[]>();

  /** Returns false if the partition has had three repairs in the last ten minutes. */
  tryConsume(partition: string): boolean {
    const times = this.#times.get(partition) ?? [];
    const recent = times.filter((time) => isRecent(time, SESSION_REPAIR_WINDOW_MS));
    // A refusal records nothing, so repeated attempts do not extend the wait. After repairs at
    // minutes 0, 1 and 2, a try at minute 5 fails, and one becomes possible again once the first
    // has left the window.
    if (recent.length >= SESSION_REPAIR_LIMIT) return false;
    this.#times.set(partition, [...recent, Date.now()]);
    return true;
  }

  reset(partition: string): void {
    this.#times.delete(partition);
  }
}

interface SeedingContext {
  readonly snapshot: SyncSnapshot;
  readonly freshLogin: FreshLogin | undefined;
  readonly repairBudget: SessionRepairBudget;
}

export interface SeedingOutcome {
  /** Partitions that now hold a browser session. */
  readonly hydrated: ReadonlySet<string>;
  /** Partitions that needed a repair and were left as they are. */
  readonly budgetExhausted: ReadonlySet<string>;
  /** True if a retry may help. */
  readonly hasFailed: boolean;
}

/** Has the main process give each workspace's partition a browser session. */
export async function seedWorkspaces(
  entries: readonly WorkspaceEntry[],
  context: SeedingContext,
): Promise<SeedingOutcome> {
  const { seeds, budgetExhausted, hasSkipped } = buildWorkspaceSessionSeeds(entries, context);
  const hydrated = new Set<string>();
  // With nothing to send, the main process is not called, but a skipped entry still asks for a
  // retry.
  if (seeds.length === 0) return { hydrated, budgetExhausted, hasFailed: hasSkipped };

  const pendingLoginId = context.freshLogin?.pendingLoginId;
  logger.info("Seeding workspace auth", {
    freshLogin: context.freshLogin !== undefined,
    pendingLogin: pendingLoginId !== undefined,
    workspaceCount: seeds.length,
    forcedRepairCount: seeds.filter((seed) => seed.forceBrowserSessionRepair).length,
  });
  try {
    const request = { ...(pendingLoginId && { pendingLoginId }), workspaces: seeds };
    const { success, failures } = (await invokeMain(SEED_CHANNEL, request)) as WorkspaceSeedResult;
    logger.info("Workspace auth seed completed", { success, failureCount: failures.length });
    if (!success) logger.warn("Some workspace auth cookies failed to seed:", failures);
    // The answer lists only the failures, so every requested partition is added first and the
    // failed ones are then taken out.
    for (const { partition } of seeds) hydrated.add(partition);
    for (const { partition } of failures) hydrated.delete(partition);
    // A permanent failure leaves its partition out of `hydrated` but does not ask for a retry,
    // which could not help.
    const mayRetry = failures.some(({ permanent }) => !permanent);
    return { hydrated, budgetExhausted, hasFailed: hasSkipped || mayRetry };
  } catch (error) {
    logger.warn("Failed to seed workspace auth sessions:", error);
    // If the request is rejected, `hydrated` is still empty, so no workspace is reported as having
    // a session.
    return { hydrated, budgetExhausted, hasFailed: true };
  }
}

function buildWorkspaceSessionSeeds(
  entries: readonly WorkspaceEntry[],
  { snapshot, freshLogin, repairBudget }: SeedingContext,
) {
  // Keyed by partition, so the request holds at most one seed for each; a later entry for the same
  // partition replaces the earlier one.
  const seeds = new Map<string, Seed>();
  const budgetExhausted = new Set<string>();
  let hasSkipped = false;
  for (const entry of entries) {
    const { serverId, partition } = entry;
    const previous = snapshot.getLatestServer(serverId);
    // Finding the workspace signed in gives back its whole budget. A repair does not do so by
    // itself: a later run has to see the result.
    if (previous?.userLoggedIn) repairBudget.reset(partition);
    const isFreshLogin = entry.accountUserHash === freshLogin?.userHash;
    // A workspace without a previous server compares undefined with its server URL, so a new one
    // is forced just like one whose server has changed.
    const needsRepair = previous?.serverUrl !== entry.serverUrl || hasLostSession(previous);

    // Built before the budget is touched, so an invalid seed does not use up a repair.
    const seed = toSeed(entry, snapshot.getServer(serverId), isFreshLogin || needsRepair);
    if (!seed) {
      logger.warn("Skipped a workspace whose session cannot be seeded", { serverId });
      hasSkipped = true;
    } else if (needsRepair && !isFreshLogin && !repairBudget.tryConsume(partition)) {
      logger.warn(
        "Workspace session repair budget exhausted; leaving it signed out until the window passes",
        {
          serverId,
        },
      );
      // Reported apart from failures, because a retry inside the window would be refused again.
      budgetExhausted.add(partition);
    } else {
      seeds.set(partition, seed);
    }
  }
  return { seeds: [...seeds.values()], budgetExhausted, hasSkipped };
}

/** Returns undefined for a seed that would make the main process refuse the whole request. */
function toSeed(entry: WorkspaceEntry, before: Server | undefined, forceRepair: boolean): Seed | undefined {
  const serverUrl = parseWorkspaceServerAuthority(entry.serverUrl)?.href;
  if (!serverUrl) return undefined;
  // Collects the current and earlier addresses, leaving out empty ones. The set below removes
  // duplicates, so an unchanged display URL is sent once.
  const origins = [entry.displayUrl, before?.displayUrl, before?.url].flatMap((url) => url || []);
  const seed: Seed = {
    forceBrowserSessionRepair: forceRepair,
    partition: entry.partition,
    workspaceChatUrl: entry.chatUrl,
    ...(origins.length > 0 && { previousWorkspaceOrigins: [...new Set(origins)] }),
    serverUrl,
    subdomain: entry.subdomain,
    userHash: entry.accountUserHash,
    workspaceId: entry.workspaceId,
  };
  // Wraps the seed as a request of one, so the same schema judges it alone and a bad seed can be
  // dropped without losing the others.
  return z.safeParse(getSeedContract().args, [{ workspaces: [seed] }]).success ? seed : undefined;
}
