import type { ShownNotification } from "../../runtime/shell/notification.ts";
import type { Application } from "./application.ts";
import { createUser } from "./user.ts";

/** Waits until a notification with this text is on screen. On Linux, its workspace's name comes first. */
export const findNotification = (
  { automation, waitFor }: Application,
  text: string,
): Promise<ShownNotification> =>
  waitFor(`the notification "${text}"`, async () =>
    (await automation.notifications.list()).find(({ body }) => body.endsWith(text)),
  );

/** Selects the workspace whose name starts with `name`, and waits until it is shown. */
export async function leaveFor(application: Application, name: string): Promise<void> {
  const user = createUser(application);
  await (await user.rootPage()).click(`.side-bar [aria-label^="${name}"]`);
  await user.shownPage(name);
}
