import { createConcurrencyLimiter } from "../../lang/concurrency.shared.ts";
import { getElapsedMs, MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { downloadBuild, type Warm } from "./buildDownload.ts";
import { storeShells } from "./documentDownload.ts";
import type { ShellGroup } from "./shellGroups.ts";
import { SHELL_VERSION_PATH, shellVersionSchema } from "./shellManifest.ts";
import { fetchJson, type ShellWarmTarget } from "./shellRequests.ts";
import type { ShellStore } from "./shellStore.ts";
import { WarmAbort, WarmPacing } from "./warmPacing.ts";

const logger = createLogger("shell-store");

const IDLE_DELAY_MS = 8000;
const MIN_RUN_INTERVAL_MS = 5 * MS_PER_MINUTE;
const MIN_FORCED_RUN_INTERVAL_MS = MS_PER_MINUTE;

/** "adopted": the build was already complete on disk. "skipped": the disk is too full. */
type WarmOutcome = "current" | "adopted" | "warmed" | "skipped" | "failed";

/** Keeps the store filled with each group's live build, in the background. */
export class ShellStoreWarmer {
  readonly #store: ShellStore;
  readonly #pacing: WarmPacing;
  /** Groups share builds, so one warm's prune could remove what another is downloading. */
  readonly #runAlone = createConcurrencyLimiter(1);
  readonly #scheduled = new Map<ShellGroup, NodeJS.Timeout>();
  readonly #lastRunAt = new Map<ShellGroup, number>();
  readonly #unavailableDocuments = new Set<string>();

  constructor(store: ShellStore, isBusy: () => boolean) {
    this.#store = store;
    this.#pacing = new WarmPacing(isBusy);
  }

  /** A request that comes too soon after the group's last warm is dropped, or postponed if forced. */
  schedule(target: ShellWarmTarget, { force = false } = {}): void {
    const { group } = target;
    if (this.#pacing.isStopped || this.#scheduled.has(group)) return;
    const sinceLastRun = getElapsedMs(this.#lastRunAt.get(group) ?? 0);
    const floor = (force ? MIN_FORCED_RUN_INTERVAL_MS : MIN_RUN_INTERVAL_MS) - sinceLastRun;
    if (!force && floor > 0) return;
    const run = () => {
      this.#scheduled.delete(group);
      this.warm(target).catch((error) => logger.warn("warm threw", error));
    };
    this.#scheduled.set(group, setTimeout(run, Math.max(IDLE_DELAY_MS, floor)).unref());
  }

  warm(target: ShellWarmTarget): Promise<WarmOutcome> {
    return this.#runAlone(async () => {
      this.#lastRunAt.set(target.group, Date.now());
      try {
        this.#pacing.throwIfStopped();
        const version = shellVersionSchema.safeParse(await fetchJson(target, SHELL_VERSION_PATH)).data;
        if (!version) return "failed";
        return await warmBuild({
          store: this.#store,
          pacing: this.#pacing,
          target,
          buildId: version.buildId,
          unavailableDocuments: this.#unavailableDocuments,
        });
      } catch (error) {
        if (!(error instanceof WarmAbort)) logger.warn("warm failed", error);
        return "failed";
      }
    });
  }

  /** A running warm ends at its next wait point. */
  stop(): void {
    this.#pacing.stop();
    for (const timer of this.#scheduled.values()) clearTimeout(timer);
    this.#scheduled.clear();
  }
}

async function warmBuild(warm: Warm): Promise<WarmOutcome> {
  const { store, pacing, buildId } = warm;
  const { group } = warm.target;
  await prune(store, buildId);

  if ((await store.loadCurrent(group))?.buildId === buildId && (await store.isCurrentServable(group))) {
    await store.touchVerified(group, buildId);
    await storeShells(warm);
    return "current";
  }

  await pacing.waitUntilQuiet();
  if (await store.isBuildComplete(buildId)) {
    await adopt(warm);
    return "adopted";
  }

  const manifest = await downloadBuild(warm);
  if (!manifest) return "skipped";
  await adopt(warm);
  logger.info("warmed a shell build", { buildId, files: manifest.assets.length });
  return "warmed";
}

/** The group keeps serving its previous build until everything of the new one is on disk. */
async function adopt(warm: Warm): Promise<void> {
  await storeShells(warm);
  await warm.store.adoptBuild(warm.target.group, warm.buildId);
  await prune(warm.store);
}

function prune(store: ShellStore, keepId?: string): Promise<void> {
  return store.prune(keepId).catch((error) => logger.warn("prune failed; the next warm retries it", error));
}
