/*
 * Keeps the window's taskbar button or icon in step with the unread badge in the store. Both
 * exported functions build a guarded `apply`, pass it to `watch`, and return an undo. On Windows
 * the badge becomes a taskbar overlay with a text for screen readers; on Linux it replaces the
 * whole window icon.
 */
import type { BrowserWindow } from "electron";
import { t } from "../../i18n/translate.shared.ts";
import { listenTo } from "../../lang/listenTo.ts";
import { combineUndos, type Undo } from "../../lang/undo.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import type { Server } from "../../servers/server.shared.ts";
import { selectGlobalBadge } from "../../store/servers/globalBadge.shared.ts";
import { select, watch } from "../../store/store.shared.ts";
import { guardWindowUpdate } from "../guardWindowUpdate.ts";
import { getTrayIconPath, getWindowsTaskbarBadgePath, loadIconImage } from "./iconImages.ts";

const logger = createLogger("rootWindow");

type Badge = Server["badge"];

/** Windows: shows the unread badge as an overlay icon on the taskbar button. */
export function followUnreadInTaskbar(window: BrowserWindow): Undo {
  // Reads the badge from the store on each run, because `show` and `restore` pass an event, not a
  // badge.
  const apply = guardWindowUpdate(window, () => setTaskbarBadge(window, select(selectGlobalBadge)));
  // Windows drops the overlay icon when the taskbar button is removed, so reapply it.
  const events = listenTo(window);
  events.on("show", apply);
  events.on("restore", apply);
  return combineUndos(watch(selectGlobalBadge, apply), events.stop);
}

function setTaskbarBadge(window: BrowserWindow, badge: Badge): void {
  const path = getWindowsTaskbarBadgePath(badge);
  const image = path ? loadIconImage(path) : null;
  // Without a path `image` is null, so this test fails and the else branch clears the overlay.
  if (image?.isEmpty()) {
    logger.error("Could not load Windows taskbar badge", { path });
    // Removes the previous badge's overlay, which would otherwise stay and show an outdated state.
    window.setOverlayIcon(null, "");
  } else {
    window.setOverlayIcon(image, describeBadge(badge));
  }
}

function describeBadge(badge: Badge): string {
  if (typeof badge === "number") return t("taskbar.unreadMention", { count: badge });
  return t(badge ? "taskbar.unreadMessage" : "taskbar.noUnreadMessage");
}

/** Linux: shows the unread badge as part of the window icon. */
export function followUnreadInWindowIcon(window: BrowserWindow): Undo {
  const apply = guardWindowUpdate(window, (badge: Badge) => {
    const path = getTrayIconPath({ platform: "linux", badge });
    const image = loadIconImage(path);
    // A failed load leaves the previous icon in place.
    if (image.isEmpty()) logger.error("Could not load Linux window badge", { path });
    else window.setIcon(image);
  });
  return watch(selectGlobalBadge, apply);
}
