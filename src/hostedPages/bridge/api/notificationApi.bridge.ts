import { answerMainProcessRequests, invokeValidated } from "../../../ipc/workspaceCalls.bridge.ts";
import { setWithLimit } from "../../../lang/setWithLimit.shared.ts";
import { sleep } from "../../../lang/time.shared.ts";
import { isBoundedString, isRecord } from "../../../lang/values.shared.ts";
import { reportUnhandledError } from "../../../logging/logger.shared.ts";
import { buildNotificationRequest, getShownChat } from "../notificationRequest.bridge.ts";

const MAX_TRACKED_WORKSPACE_NOTIFICATIONS = 256;
const MAX_ID_LENGTH = 4096;
const CHAT_CHECK_INTERVAL_MS = 150;
const CHAT_CHECK_TIMEOUT_MS = 4000;

export interface NotificationEvent {
  readonly type: string;
  readonly detail?: unknown;
}

interface TrackedNotification {
  /** Identifies the notification to the page. */
  readonly handle: string;
  readonly tag: string;
  readonly onEvent: (event: NotificationEvent) => void;
}

function readEvent(value: unknown): NotificationEvent {
  return isRecord(value) && typeof value.type === "string"
    ? { type: value.type, detail: value.detail }
    : { type: "" };
}

/** Waits for the chat that the page's click handler usually opens, which is the answer to the click. */
async function findOpenedChat(): Promise<{ readonly href: string } | undefined> {
  const givesUpAt = Date.now() + CHAT_CHECK_TIMEOUT_MS;
  for (;;) {
    const href = getShownChat();
    if (href) return { href };
    if (Date.now() + CHAT_CHECK_INTERVAL_MS > givesUpAt) return undefined;
    await sleep(CHAT_CHECK_INTERVAL_MS);
  }
}

/** The native notifications behind the page's `Notification` objects. */
export function createNotificationMembers() {
  /** Keyed by the main process's id, in the order of creation. */
  const tracked = new Map<string, TrackedNotification>();
  const pendingByTag = new Map<string, Promise<unknown>>();
  let createdHandles = 0;
  let isAnswering = false;

  function answerEvents(): void {
    if (isAnswering) return;
    answerMainProcessRequests("notifications/direct-event", (id, value) => {
      const event = readEvent(value);
      const notification = tracked.get(String(id));
      if (event.type === "close" || event.type === "error") tracked.delete(String(id));
      notification?.onEvent(event);
      return event.type === "click" ? findOpenedChat() : undefined;
    });
    isAnswering = true;
  }

  /** A second notification with the same tag has the same id, and takes over from the first. */
  function track(id: string, { tag, onEvent }: Omit<TrackedNotification, "handle">): string {
    createdHandles += 1;
    const handle = `zorbel-notification-${createdHandles}`;
    setWithLimit(tracked, id, { handle, tag, onEvent }, MAX_TRACKED_WORKSPACE_NOTIFICATIONS);
    return handle;
  }

  async function create(options: unknown, tag: string): Promise<string | undefined> {
    const request = buildNotificationRequest(options);
    if (!request) return undefined;
    answerEvents();
    const id: unknown = await invokeValidated("notifications/create-direct", request);
    if (!isBoundedString(id, MAX_ID_LENGTH, false)) return undefined;
    const onEvent = isRecord(options) ? options.onEvent : undefined;
    return track(id, {
      tag,
      onEvent: (event) => {
        if (typeof onEvent === "function") onEvent(event);
      },
    });
  }

  async function createNotification(options: unknown): Promise<string | undefined> {
    const tag = isRecord(options) && typeof options.tag === "string" ? options.tag : "";
    const creation = create(options, tag);
    if (!tag) return creation;
    pendingByTag.set(tag, creation);
    try {
      return await creation;
    } finally {
      if (pendingByTag.get(tag) === creation) pendingByTag.delete(tag);
    }
  }

  async function close(handle: string): Promise<void> {
    const [id, notification] = [...tracked].find(([, { handle: known }]) => known === handle) ?? [];
    if (!id || !notification) return;
    const pending = pendingByTag.get(notification.tag);
    if (pending) {
      // The pending request may replace this notification. Wait, so that the replacement is not closed instead.
      await pending.catch(() => {});
      return close(handle);
    }
    tracked.delete(id);
    await invokeValidated("notifications/destroy-direct", id);
  }

  return {
    createNotification,
    destroyNotification(handle: unknown): void {
      if (isBoundedString(handle, MAX_ID_LENGTH, false)) close(handle).catch(reportUnhandledError);
    },
  };
}
