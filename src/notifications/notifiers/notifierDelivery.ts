import { omitUndefined } from "../../lang/records.shared.ts";
import { truncateByCodePoint } from "../../lang/text.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { closeNotificationWithMinimumLifetime, handleCreateEvent } from "../notificationEngine.ts";
import { isNotificationIconWithinLimit, NOTIFICATION_LIMITS } from "../notificationLimits.shared.ts";
import type { NotificationOptions } from "../notificationOptions.ts";
import { notificationRegistry } from "../notificationRegistry.ts";
import type { NotifierTarget } from "./notifierTarget.ts";

const logger = createLogger("notifications/notifier");

export interface NotifierPresentation {
  /** A later presentation with the same tag replaces this one. */
  readonly tag: string;
  readonly title: string;
  readonly body: string;
  /** The page in the workspace that a click opens. */
  readonly redirectUrl?: string;
  readonly icon?: string;
  /** Alert again if the tag is reused. */
  readonly renotify?: boolean;
}

/** Shows and withdraws the notifications of one workspace. */
export interface NotifierDelivery {
  /** True while no page serves the workspace. Nothing is shown otherwise. */
  readonly isOwner: () => boolean;
  present(presentation: NotifierPresentation): void;
  /** Closes all notifications whose tag starts with `tagPrefix`, also while a page serves the workspace. */
  retract(tagPrefix: string): void;
}

export function createNotifierDelivery(target: NotifierTarget, isOwner: () => boolean): NotifierDelivery {
  const { serverId: serverReference, serverUrl } = target;
  return {
    isOwner,
    present({ tag, title, body, redirectUrl, icon, renotify }) {
      if (!isOwner()) return;
      const request: NotificationOptions = omitUndefined({
        title: truncateByCodePoint(title, NOTIFICATION_LIMITS.title, ""),
        body: truncateByCodePoint(body, NOTIFICATION_LIMITS.body, ""),
        tag,
        icon: icon && isNotificationIconWithinLimit(icon) ? icon : undefined,
        renotify,
        data: redirectUrl === undefined ? undefined : { redirect_url: redirectUrl },
      });
      handleCreateEvent(request, { notifierWorkspace: { serverReference, serverUrl } }).catch((error) =>
        logger.warn("Could not show a notification", error),
      );
    },
    retract(tagPrefix) {
      const ids = [...notificationRegistry.notificationStates.keys()];
      for (const id of ids) {
        if (id.startsWith(`${serverReference}:${tagPrefix}`)) closeNotificationWithMinimumLifetime(id);
      }
    },
  };
}
