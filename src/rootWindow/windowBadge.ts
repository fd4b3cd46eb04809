import type { BrowserWindow } from "electron";
import { t } from "../i18n/translate.shared.ts";
import { listenTo } from "../lang/listenTo.ts";
import { combineUndos, type Undo } from "../lang/undo.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import type { Server } from "../servers/server.shared.ts";
import { selectGlobalBadge } from "../store/servers/globalBadge.shared.ts";
import { select, watch } from "../store/store.shared.ts";
import { guardWindowUpdate } from "./guardWindowUpdate.ts";
import { getTrayIconPath, getWindowsTaskbarBadgePath, loadIconImage } from "./iconImages.ts";

const logger = createLogger("rootWindow");

type Badge = Server["badge"];

/** Windows: what is unread lies over the window's button in the taskbar. */
export function followUnreadInTaskbar(window: BrowserWindow): Undo {
  const apply = guardWindowUpdate(window, () => setTaskbarBadge(window, select(selectGlobalBadge)));
  // The taskbar drops it with the button.
  const events = listenTo(window);
  events.on("show", apply);
  events.on("restore", apply);
  return combineUndos(watch(selectGlobalBadge, apply), events.stop);
}

function setTaskbarBadge(window: BrowserWindow, badge: Badge): void {
  const path = getWindowsTaskbarBadgePath(badge);
  const image = path ? loadIconImage(path) : null;
  if (image?.isEmpty()) {
    logger.error("Could not load Windows taskbar badge", { path });
    window.setOverlayIcon(null, "");
  } else {
    window.setOverlayIcon(image, describeBadge(badge));
  }
}

function describeBadge(badge: Badge): string {
  if (typeof badge === "number") return t("taskbar.unreadMention", { count: badge });
  return t(badge ? "taskbar.unreadMessage" : "taskbar.noUnreadMessage");
}

/** Linux: what is unread is part of the window's icon. */
export function followUnreadInWindowIcon(window: BrowserWindow): Undo {
  const apply = guardWindowUpdate(window, (badge: Badge) => {
    const path = getTrayIconPath({ platform: "linux", badge });
    const image = loadIconImage(path);
    if (image.isEmpty()) logger.error("Could not load Linux window badge", { path });
    else window.setIcon(image);
  });
  return watch(selectGlobalBadge, apply);
}
