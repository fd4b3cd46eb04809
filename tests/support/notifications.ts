import type { ShownNotification } from "../../runtime/shell/notifications/notification.ts";
import type { Application } from "./application.ts";
import { createCardDriver } from "./cards.ts";
import type { Playground } from "./playground.ts";

/** Waits until a notification with this text is on screen. On Linux, its workspace's name comes first. */
export const findNotification = (
  { automation, waitFor }: Application,
  text: string,
): Promise<ShownNotification> =>
  waitFor(`the notification "${text}"`, async () =>
    (await automation.notifications.list()).find(({ body }) => body.endsWith(text)),
  );

/** Lets the OS block a notification, and follows the card that tells of it to the OS's settings. */
export async function openSettingsFromBlockedCard(
  application: Application,
  playground: Playground,
  settingsUrl: RegExp,
): Promise<void> {
  const { automation, waitFor } = application;
  const { readCards, answerCard } = createCardDriver(application);
  await automation.notifications.setFailure("Notifications are not allowed for this application");
  // The page may have used up its allowance.
  await waitFor("the card", async () => {
    await playground.click("notify-plain");
    return (await readCards()).length > 0;
  });
  await answerCard("Zorbel couldn’t show a notification", "Open Settings");
  await waitFor("the settings to open", async () =>
    (await automation.systemShell.readOpenedUrls()).some((url) => settingsUrl.test(url)),
  );
  await automation.notifications.setFailure(undefined);
}
