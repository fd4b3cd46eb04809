import { getProcessInformation } from "../lang/processInformation.shared.ts";

/** The bar that the root page draws at its top; the caption buttons of Windows lie in it. */
export const CHROME_BAR_HEIGHT = getProcessInformation().platform === "win32" ? 40 : 38;
