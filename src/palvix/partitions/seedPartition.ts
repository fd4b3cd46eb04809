import { type CookiesSetDetails, type Session, session as sessions } from "electron";
import type { ConcurrencyLimiter } from "../../lang/concurrency.shared.ts";
import { getErrorMessage } from "../../lang/errors.shared.ts";
import { REFRESH_TOKEN_COOKIE_NAME } from "../../palvixProtocol/workspaceSession.shared.ts";
import { buildWorkspaceSessionCookieSeeds } from "../api/cookieSeeds.ts";
import { captureWorkspaceSeedAuthority } from "../tokens/seedAuthority.ts";
import {
  removeNonBrowserWorkspaceRefreshCookies,
  removePreviousOriginAuthCookies,
  removeRejectedWorkspaceRefreshCookies,
  removeSharedDomainAuthCookies,
} from "./authCookieRemoval.ts";
import { inspectExistingBrowserAuth } from "./browserAuthInspection.ts";
import { hydrateWorkspaceBrowserSession } from "./browserSessions.ts";
import { isPermanentWorkspaceHandoffError } from "./handoff/handoffErrors.ts";
import { runWorkspacePartitionMutation } from "./partitionMutations.ts";
import { canHydrateSeed, type SignedInSeed, type WorkspaceSeedFailure } from "./sessionSeed.ts";

/** Shared by the partitions of one seeding call. */
export interface SeedingContext {
  readonly failures: WorkspaceSeedFailure[];
  readonly limitHandoffs: ConcurrencyLimiter;
  /** Called for each partition that received a new browser session. */
  readonly onBrowserSessionRepaired?: (partition: string) => void;
}

/** Ends the seeding of a partition, and names the cookie or step to report. */
class SeedStepError extends Error {
  readonly cookieName: string;

  constructor(cookieName: string, cause: unknown) {
    super(getErrorMessage(cause), { cause });
    this.cookieName = cookieName;
  }
}

async function runStep<Result>(cookieName: string, step: () => Promise<Result>): Promise<Result> {
  try {
    return await step();
  } catch (error) {
    throw new SeedStepError(cookieName, error);
  }
}

/** Seeds one partition for one account. Never rejects: failures are appended to the context's list. */
export function seedPartition(seed: SignedInSeed, context: SeedingContext): Promise<void> {
  return new PartitionSeeding(seed, context).run();
}

class PartitionSeeding {
  readonly #seed: SignedInSeed;
  readonly #context: SeedingContext;
  /** Captured before any wait, so that a sign-out in the meantime is noticed. */
  readonly #hasAuthority: () => boolean;
  #hasChanged = false;

  constructor(seed: SignedInSeed, context: SeedingContext) {
    this.#seed = seed;
    this.#context = context;
    this.#hasAuthority = captureWorkspaceSeedAuthority(seed.userHash);
  }

  async run(): Promise<void> {
    try {
      const cookies = buildWorkspaceSessionCookieSeeds(this.#seed);
      await runWorkspacePartitionMutation(this.#seed.partition, () => this.#mutate(cookies));
    } catch (error) {
      if (error instanceof SeedStepError) this.#recordFailure(error.cookieName, error.cause);
      else this.#recordFailure("*", error);
    }
  }

  async #mutate(userHashCookies: readonly CookiesSetDetails[]): Promise<void> {
    this.#requireAuthority();
    const session = sessions.fromPartition(this.#seed.partition);
    const handoffSeed = await this.#removeStrayCookies(session);
    await Promise.all(userHashCookies.map((cookie) => this.#setCookie(session, cookie)));
    if (handoffSeed) await this.#hydrate(session, handoffSeed);
    if (this.#hasChanged) await this.#flushWorkspaceSessionStores(session);
  }

  /** Returns the seed to run a handoff with, or undefined if a handoff is not needed or not possible. */
  async #removeStrayCookies(session: Session): Promise<SignedInSeed | undefined> {
    const seed = this.#seed;
    const inspect = () => inspectExistingBrowserAuth(session, seed, this.#context.failures);
    await this.#remove("<previous-origin-purge>", () => removePreviousOriginAuthCookies(session, seed));
    await this.#remove(REFRESH_TOKEN_COOKIE_NAME, () =>
      removeNonBrowserWorkspaceRefreshCookies(session, seed),
    );

    let auth = await inspect();
    const isForced = canHydrateSeed(seed) && (seed.forceBrowserSessionRepair || auth.staleOriginRefreshToken);
    if (isForced) {
      await runStep(REFRESH_TOKEN_COOKIE_NAME, () => removeRejectedWorkspaceRefreshCookies(session, seed));
      this.#hasChanged = true;
    }
    const sharedCount = await this.#remove("*", () => removeSharedDomainAuthCookies(session, seed));
    if (isForced) return { ...seed, forceBrowserSessionRepair: true };
    // `cookies.remove` goes by URL and name, so a domain cookie of the workspace's own host takes the host
    // cookie with it.
    if (sharedCount > 0 && auth.existingRefreshToken) auth = await inspect();
    return canHydrateSeed(seed) && !auth.existingRefreshToken ? seed : undefined;
  }

  async #remove(cookieName: string, removal: () => Promise<number>): Promise<number> {
    const count = await runStep(cookieName, removal);
    if (count > 0) this.#hasChanged = true;
    return count;
  }

  async #setCookie(session: Session, cookie: CookiesSetDetails): Promise<void> {
    try {
      await session.cookies.set(cookie);
      this.#hasChanged = true;
    } catch (error) {
      this.#recordFailure(cookie.name ?? "*", error);
    }
  }

  async #hydrate(session: Session, seed: SignedInSeed): Promise<void> {
    await this.#context.limitHandoffs(async () => {
      this.#requireAuthority();
      await runStep("<workspace-handoff>", () => hydrateWorkspaceBrowserSession(session, seed));
    });
    this.#hasChanged = true;
    this.#context.onBrowserSessionRepaired?.(seed.partition);
  }

  async #flushWorkspaceSessionStores(session: Session): Promise<void> {
    await session.cookies.flushStore().catch((error) => this.#recordFailure("<flush>", error));
    await runStep("<storage>", async () => session.flushStorageData());
  }

  #requireAuthority(): void {
    if (this.#hasAuthority()) return;
    throw new SeedStepError("<main-auth>", new Error("Workspace session seeding was cancelled by sign-out"));
  }

  #recordFailure(cookieName: string, error: unknown): void {
    this.#context.failures.push({
      partition: this.#seed.partition,
      cookieName,
      message: getErrorMessage(error),
      ...(isPermanentWorkspaceHandoffError(error) && { permanent: true }),
    });
  }
}
