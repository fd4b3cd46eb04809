import { app } from "electron";
import { handle, mainFrameOnly } from "../ipc/handle.ts";
import { OS_NOTIFICATION_PERMISSION_CHANNEL } from "../ipc/schemas.shared.ts";
import { isRecent, MS_PER_MINUTE } from "../lang/time.shared.ts";
import { combineUndos, type Undo } from "../lang/undo.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import {
  areOsToastsBlocked,
  refreshOsToastPermission,
} from "../platform/nativeHelpers/windowsNotificationState.ts";
import { getAllWebContents } from "../workspaceContents/workspaceContents.ts";

const logger = createLogger("notifications");

const TOAST_PERMISSION_REFRESH_MIN_MS = 10 * MS_PER_MINUTE;
/** Shorter, because the user may have gone to the Windows settings to allow them. */
const TOAST_PERMISSION_DENIED_REFRESH_MIN_MS = MS_PER_MINUTE;

const osToasts = { areBlocked: areOsToastsBlocked, refresh: refreshOsToastPermission };

/**
 * Tells hosted pages whether Windows shows Zorbel's toasts. Windows does not announce a change, so the state
 * is read again when the user returns to Zorbel.
 */
export function followOsToastPermission({ areBlocked, refresh } = osToasts): Undo {
  let isReading = false;
  let readAt = 0;

  const toOsNotificationPermission = () => (areBlocked() ? "denied" : "granted");

  function pushToPages(): void {
    for (const page of getAllWebContents()) {
      if (!page.isDestroyed()) page.send(OS_NOTIFICATION_PERMISSION_CHANNEL, toOsNotificationPermission());
    }
  }

  async function refreshAndPushOsToastPermission(): Promise<void> {
    isReading = true;
    const previous = toOsNotificationPermission();
    try {
      await refresh();
      if (toOsNotificationPermission() !== previous) pushToPages();
    } catch (error) {
      logger.warn("Could not read the toast permission", error);
    } finally {
      isReading = false;
      readAt = Date.now();
    }
  }

  function refreshIfStale(): void {
    const maxAge = areBlocked() ? TOAST_PERMISSION_DENIED_REFRESH_MIN_MS : TOAST_PERMISSION_REFRESH_MIN_MS;
    if (!isReading && !isRecent(readAt, maxAge)) void refreshAndPushOsToastPermission();
  }

  const stopAnswering = handle("notifications/get-os-permission", toOsNotificationPermission, mainFrameOnly);
  app.on("browser-window-focus", refreshIfStale);
  void refreshAndPushOsToastPermission();
  return combineUndos(stopAnswering, () => app.removeListener("browser-window-focus", refreshIfStale));
}
