import { createLogger } from "../../logging/logger.shared.ts";

export const logger = createLogger("serverView/wcv");

/** For a step whose failure must not keep the next ones from being taken. */
export function warnOnFailure(message: string, step: () => unknown): void {
  try {
    step();
  } catch (error) {
    logger.warn(message, error);
  }
}
