import { app } from "electron";
import { combineUndos, type Undo } from "../../lang/undo.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import type { Server } from "../../servers/server.shared.ts";
import { isFlashFrameEnabledAtom } from "../../state/settings/settings.shared.ts";
import { selectGlobalBadgeText } from "../../store/servers/globalBadge.shared.ts";
import { watchNewActivity } from "../../store/servers/newActivity.shared.ts";
import { desktopStore, watch } from "../../store/store.shared.ts";

const logger = createLogger("ui/dock");

/** Shows the unread badge on the macOS dock icon or the Linux launcher. Windows has `windowBadge.ts`. */
export function setupDock(): Undo | undefined {
  if (process.platform === "win32") return undefined;
  if (process.platform === "linux") return watch(selectGlobalBadgeText, setLauncherBadge);
  return combineUndos(watch(selectGlobalBadgeText, setDockBadge), watchNewActivity(bounceDock));
}

function setDockBadge(text: string): void {
  try {
    app.dock?.setBadge(text);
  } catch (error) {
    logger.warn("Failed to update the dock badge", error);
  }
}

/** Bounces only if nothing was unread before, not for each message. */
function bounceDock(previous: Server["badge"]): void {
  if (!previous && desktopStore.get(isFlashFrameEnabledAtom)) app.dock?.bounce("informational");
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
