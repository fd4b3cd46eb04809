/*
 * Creates the shared logger that writes under the name "serverView/bridge".
 */
import { createLogger } from "../../logging/logger.shared.ts";

export const logger = createLogger("serverView/bridge");
