import type { NotificationSource } from "./notificationSource.ts";

/**
 * Shows a notification for a hosted page or a notifier. `request` is validated as `NotificationOptions`.
 * Resolves to the notification's id without waiting until it is shown, or to undefined if it was dropped.
 */
export async function handleCreateEvent(
  _request: unknown,
  _source: NotificationSource,
): Promise<string | undefined> {
  return undefined;
}

/** Closes a notification, but not before the user had time to read it. Also cancels one not yet shown. */
export function closeNotificationWithMinimumLifetime(_id: string): void {}
