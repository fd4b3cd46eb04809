/*
 * One timer starts the given tasks in order without waiting for any of them, and a task that fails
 * is logged without affecting the others.
 */
import type { Undo } from "../../lang/undo.shared.ts";
import { isTerminalActionActive } from "../../lifecycle/terminalAction.ts";
import { createLogger } from "../../logging/logger.shared.ts";

const logger = createLogger("main");

export interface StartupTask {
  readonly name: string;
  run(): Promise<unknown>;
}

/** Starts the tasks concurrently after `delayMs`, unless shutdown has begun by then. */
export function scheduleBackgroundStartupTasks(delayMs: number, ...tasks: readonly StartupTask[]): Undo {
  const timer = setTimeout(() => {
    for (const task of tasks) {
      // Checked again for each task, because the synchronous part of an earlier one may itself
      // begin a shutdown.
      if (!isTerminalActionActive()) void runStartupTask(task);
    }
  }, delayMs);
  timer.unref();
  return () => clearTimeout(timer);
}

/**
 * Destructuring detaches `run` from its object, so a task must not rely on `this`.
 */
async function runStartupTask({ name, run }: StartupTask): Promise<void> {
  try {
    await run();
  } catch (error) {
    logger.error(`[Startup] ${name} failed`, error);
  }
}
