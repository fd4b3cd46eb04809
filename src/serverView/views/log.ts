import { createLogger } from "../../logging/logger.shared.ts";

export const logger = createLogger("serverView/wcv");

/** Runs `step` and logs an error instead of throwing it, so that later steps still run. */
export function warnOnFailure(message: string, step: () => unknown): void {
  try {
    step();
  } catch (error) {
    logger.warn(message, error);
  }
}
