import type { ComputerControl } from "../../computer-control/computerControl.ts";
import type { ExternalMeetings } from "../../external-meeting/externalMeetings.ts";
import type { Undo } from "../../lang/undo.shared.ts";
import { getPendingRelaunchForBootstrap } from "../../lifecycle/relaunch.ts";
import { isTerminalActionActive } from "../../lifecycle/terminalAction.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import type { ScreenSharing } from "../../screenSharing/screenSharing.ts";
import type { LazyUpdateClient } from "../../updates/lazyUpdateClient.ts";

const logger = createLogger("main");

const SLOW_STEP_MS = 1000;

/** Start-up progress. Written by the start-up steps and read by the shutdown code. */
export const bootstrapState: {
  activeBootstrapIntegrityTask?: Promise<unknown>;
  pendingUpdatesSetup?: Promise<LazyUpdateClient | undefined>;
  cancelBackgroundStartupTasks?: Undo;
  unwatchOverlay?: Undo;
  tearDownIncomingCallCards?: Undo;
  cleanupCallIsland?: Undo;
  screenSharing?: ScreenSharing;
  externalMeetings?: ExternalMeetings;
  computerControl?: ComputerControl;
  unwatchPersistPartitionChanges?: Undo;
  didHydratePersistedState: boolean;
  /** True if the saved state was corrupt and has been replaced. */
  didRepairPersistedState?: boolean;
  /** True once the user can interact with the shell. From then on a quit may need confirmation. */
  didHandOff: boolean;
} = { didHydratePersistedState: false, didHandOff: false };

/** Returned by a step to stop start-up because this process is exiting. */
export const STOP_STARTUP = Symbol("stop start-up");

export interface StartupStep {
  readonly name: string;
  /** Marks work that must not be interrupted. A quit waits for it, up to a timeout. */
  readonly isIntegrityTask?: true;
  run(): unknown;
}

/** Runs the steps in order. Resolves to false if a step or a shutdown stopped them. */
export async function runStartupSteps(steps: readonly StartupStep[]): Promise<boolean> {
  for (const step of steps) {
    if ((await runStartupStep(step)) === STOP_STARTUP || (await shouldStopBootstrap())) return false;
  }
  return true;
}

async function runStartupStep({ name, isIntegrityTask, run }: StartupStep): Promise<unknown> {
  const startedAt = performance.now();
  const result = await (isIntegrityTask ? runBootstrapIntegrityTask(Promise.resolve(run())) : run());
  const duration = Math.round(performance.now() - startedAt);
  logger[duration >= SLOW_STEP_MS ? "warn" : "debug"](`[Startup] "${name}" took ${duration} ms`);
  return result;
}

async function runBootstrapIntegrityTask<T>(task: Promise<T>): Promise<T> {
  bootstrapState.activeBootstrapIntegrityTask = task;
  try {
    return await task;
  } finally {
    if (bootstrapState.activeBootstrapIntegrityTask === task) {
      bootstrapState.activeBootstrapIntegrityTask = undefined;
    }
  }
}

/**
 * Awaits any pending relaunch first: if it fails, start-up must continue or the app would stay half started.
 */
async function shouldStopBootstrap(): Promise<boolean> {
  return (await drainPendingRelaunches()) || isTerminalActionActive();
}

/** Resolves to true if the process is exiting because of a relaunch. */
async function drainPendingRelaunches(): Promise<boolean> {
  for (let pending = getPendingRelaunchForBootstrap(); pending; pending = getPendingRelaunchForBootstrap()) {
    if (await pending) return true;
  }
  return false;
}
