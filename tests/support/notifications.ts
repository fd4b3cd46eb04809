import type { ShownNotification } from "../../runtime/shell/notification.ts";
import type { Application } from "./application.ts";

/** Waits until a notification with this text is on screen. On Linux, its workspace's name comes first. */
export const findNotification = (
  { automation, waitFor }: Application,
  text: string,
): Promise<ShownNotification> =>
  waitFor(`the notification "${text}"`, async () =>
    (await automation.notifications.list()).find(({ body }) => body.endsWith(text)),
  );
