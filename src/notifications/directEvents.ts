/*
 * Sends notification events to the frame that created the notification and waits for its answer.
 * An emit first looks up the live page and frame, then opens an exchange with its own reply
 * channel, and settles on a reply, a timeout, a failed send or a cancellation, whichever comes
 * first. Open exchanges are kept in a set, so that they can all be ended at once.
 */
import { type IpcMainEvent, type WebContents, type WebFrameMain, webContents, webFrameMain } from "electron";
import { parseDesktopIpcResult } from "../ipc/contracts.shared.ts";
import { createRandomId } from "../lang/randomId.shared.ts";
import { isRecord } from "../lang/values.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import type { NotificationRegistry } from "./notificationRegistry.ts";
import { isPageSource, type NotificationSource } from "./notificationSource.ts";

const logger = createLogger("notifications");

const EVENT_CHANNEL = "notifications/direct-event";
const CLICK_REPLY_TIMEOUT_MS = 5000;
const REPLY_TIMEOUT_MS = 2000;

export type DirectNotificationEvent =
  | { readonly type: "show" | "close" | "click" }
  | { readonly type: "reply"; readonly detail: { readonly reply: string } }
  | { readonly type: "action"; readonly detail: { readonly index: number } }
  | { readonly type: "error"; readonly detail?: { readonly reason: "unsupported" | "rate-limited" } };

/** The page's answer to a click: the chat that it navigated to. */
export interface DirectEventAnswer {
  readonly href?: string;
}

/**
 * Sends a notification's events to the page that created it. Never fails. Resolves to the page's answer, or
 * to undefined if there is none in time. A notifier's notifications have no page and get no events.
 */
export type EmitDirectNotificationEvent = (
  source: NotificationSource,
  notificationId: string,
  event: DirectNotificationEvent,
) => Promise<DirectEventAnswer | undefined>;

/**
 * The page replies with a record that holds either `rejected` or `resolved`. A resolved value
 * counts only if it passes the contract of the event channel; anything else is treated as no
 * answer.
 */
function readReply(reply: unknown): DirectEventAnswer | undefined {
  if (!isRecord(reply)) return undefined;
  if ("rejected" in reply) {
    logger.error("Failed to emit direct notification event:", reply.rejected);
    return undefined;
  }
  const lookup = parseDesktopIpcResult(EVENT_CHANNEL, reply.resolved);
  return lookup.success ? lookup.data : undefined;
}

/**
 * Returns undefined if the page is gone, has crashed or was reloaded: its new document knows nothing of the
 * notification.
 */
export function findSourceFrame(
  source: NotificationSource,
): { readonly page: WebContents; readonly frame: WebFrameMain } | undefined {
  if (!isPageSource(source) || !source.isSameDocument()) return undefined;
  const page = webContents.fromId(source.sourceWebContentsId);
  const frame = webFrameMain.fromId(...source.sourceFrame);
  return page && frame && !page.isDestroyed() && !page.isCrashed() ? { page, frame } : undefined;
}

export function createDirectEvents(registry: Pick<NotificationRegistry, "isNotificationUnavailable">) {
  // Holds the `finish` function of each open exchange. Called without an argument, it resolves the
  // exchange to undefined.
  const pendingDirectNotificationEventCancels = new Set<() => void>();

  function exchange(
    page: WebContents,
    frame: WebFrameMain,
    notificationId: string,
    event: DirectNotificationEvent,
  ): Promise<DirectEventAnswer | undefined> {
    const { promise, resolve } = Promise.withResolvers<DirectEventAnswer | undefined>();
    const requestId = createRandomId();
    // A channel per request keeps the answers of simultaneous exchanges apart.
    const replyChannel = `${EVENT_CHANNEL}@${requestId}`;
    // Read now, because the frame may be gone when a reply arrives.
    const { processId, routingId } = frame;
    const receive = (sender: IpcMainEvent, reply: unknown) => {
      // A reply from another frame of the page is ignored, and the exchange stays open for the
      // right one.
      if (sender.processId === processId && sender.frameId === routingId) finish(readReply(reply));
    };
    // May run more than once, for example on a cancellation after a reply: the cleanup then finds
    // nothing to remove, and the promise keeps its first result.
    const finish = (answer?: DirectEventAnswer) => {
      clearTimeout(timer);
      pendingDirectNotificationEventCancels.delete(finish);
      if (!page.isDestroyed()) page.ipc.removeListener(replyChannel, receive);
      resolve(answer);
    };
    const timeout = event.type === "click" ? CLICK_REPLY_TIMEOUT_MS : REPLY_TIMEOUT_MS;
    // `finish` gets no argument from the timer, so a timeout resolves to undefined. The timer does
    // not keep the process running.
    const timer = setTimeout(finish, timeout).unref();
    pendingDirectNotificationEventCancels.add(finish);
    // Listens before sending, so that no reply can be missed.
    page.ipc.on(replyChannel, receive);
    try {
      frame.send(EVENT_CHANNEL, requestId, notificationId, event);
    } catch (error) {
      logger.error("Failed to emit direct notification event:", error);
      finish();
    }
    return promise;
  }

  const emitDirectNotificationEvent: EmitDirectNotificationEvent = async (source, notificationId, event) => {
    if (registry.isNotificationUnavailable()) return undefined;
    const target = findSourceFrame(source);
    return target && exchange(target.page, target.frame, notificationId, event);
  };

  return {
    emitDirectNotificationEvent,
    cancelOpenExchanges(): void {
      // Each cancel deletes itself from the set, so the loop walks a copy.
      for (const cancel of [...pendingDirectNotificationEventCancels]) cancel();
    },
  };
}
