import { getProcessInformation } from "../lang/processInformation.shared.ts";

/** Height of the bar at the top of the root page. On Windows it also contains the caption buttons. */
export const CHROME_BAR_HEIGHT = getProcessInformation().platform === "win32" ? 40 : 38;
