import { app } from "electron";
import type { Undo } from "../../lang/undo.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { isFlashFrameEnabledAtom } from "../../state/settings/settings.shared.ts";
import { selectGlobalBadgeText } from "../../store/servers/globalBadge.shared.ts";
import { desktopStore, watch } from "../../store/store.shared.ts";

const logger = createLogger("ui/dock");

/** Shows the unread badge on the macOS dock icon or the Linux launcher. Windows has `windowBadge.ts`. */
export function setupDock(): Undo | undefined {
  if (process.platform === "win32") return undefined;
  return watch(selectGlobalBadgeText, process.platform === "darwin" ? setDockBadge : setLauncherBadge);
}

function setDockBadge(text: string, previous?: string): void {
  try {
    app.dock?.setBadge(text);
    // `previous` is undefined on the first call, so messages that were unread at start-up do not bounce.
    if (previous === "" && desktopStore.get(isFlashFrameEnabledAtom)) app.dock?.bounce("informational");
  } catch (error) {
    logger.warn("Failed to update the dock badge", error);
  }
}

function setLauncherBadge(text: string): void {
  try {
    app.setBadgeCount(getLinuxBadgeCount(text));
  } catch (error) {
    logger.warn("Failed to update the Linux launcher badge", error);
  }
}

/** The launcher can only show a number. */
function getLinuxBadgeCount(text: string): number {
  return text === "•" ? 1 : Number.parseInt(text, 10) || 0;
}
