import * as z from "zod/mini";
import { contract } from "../contract.shared.ts";
import {
  httpUrl,
  id,
  list,
  noArgs,
  notificationId,
  OS_NOTIFICATION_PERMISSION_CHANNEL,
  once,
  openRecord,
  strictRecord,
  text,
  title,
} from "../schemas.shared.ts";

/** The notification code validates the remaining fields. */
const notificationRequest = () =>
  openRecord({
    title: title(200),
    body: z.optional(text(0, 2000)),
    subtitle: z.optional(text(0, 200)),
    canReply: z.optional(z.boolean()),
    actions: z.optional(list(strictRecord({ title: title(100) }), 4)),
  });

const notificationEvent = () => openRecord({ type: id(), detail: z.optional(z.unknown()) });
const osNotificationPermission = once(() => z.enum(["granted", "denied"]));

export const notificationContracts = () => ({
  "notifications/create-direct": contract([notificationRequest], () => z.optional(notificationId())),
  "notifications/destroy-direct": contract([notificationId]),
  "notifications/get-os-permission": contract(noArgs, osNotificationPermission),
  /** From the main process to every page. */
  [OS_NOTIFICATION_PERMISSION_CHANNEL]: contract([osNotificationPermission]),
  /**
   * From the main process to the page that created the notification. The first argument is the request id.
   */
  "notifications/direct-event": contract([id, notificationId, notificationEvent], () =>
    z.optional(openRecord({ href: z.optional(httpUrl()) })),
  ),
});
