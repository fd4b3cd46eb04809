import type { BrowserWindow } from "electron";
import type { Undo } from "../../lang/undo.shared.ts";
import { getPendingRelaunchForBootstrap } from "../../lifecycle/relaunch.ts";
import { isTerminalActionActive } from "../../lifecycle/terminalAction.ts";
import { createLogger } from "../../logging/logger.shared.ts";

const logger = createLogger("main");

const SLOW_STEP_MS = 1000;

/** How far start-up has come. Its steps write this; whatever ends the process reads it. */
export const bootstrapState: {
  bootstrapRootWindow?: BrowserWindow;
  activeBootstrapIntegrityTask?: Promise<unknown>;
  cancelBackgroundStartupTasks?: Undo;
  unwatchOverlay?: Undo;
  didHydratePersistedState: boolean;
  /** The shell is the person's: from here on they may have something to lose. */
  didHandOff: boolean;
} = { didHydratePersistedState: false, didHandOff: false };

/** What a step answers when this process is not going to be the application. */
export const STOP_STARTUP = Symbol("stop start-up");

export interface StartupStep {
  readonly name: string;
  /** Work that a quit must not cut in two: the quit waits for it, within its bounds. */
  readonly isIntegrityTask?: true;
  run(): unknown;
}

/** One after the other. False when a step, or something that ends the process, has stopped them. */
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

export async function runBootstrapIntegrityTask<T>(task: Promise<T>): Promise<T> {
  bootstrapState.activeBootstrapIntegrityTask = task;
  try {
    return await task;
  } finally {
    if (bootstrapState.activeBootstrapIntegrityTask === task) {
      bootstrapState.activeBootstrapIntegrityTask = undefined;
    }
  }
}

/** The relaunch is heard out first: one that comes to nothing must not leave an application behind that is half started. */
async function shouldStopBootstrap(): Promise<boolean> {
  return (await drainPendingRelaunches()) || isTerminalActionActive();
}

/** True when the process is ending for one of them. */
async function drainPendingRelaunches(): Promise<boolean> {
  for (let pending = getPendingRelaunchForBootstrap(); pending; pending = getPendingRelaunchForBootstrap()) {
    if (await pending) return true;
  }
  return false;
}
