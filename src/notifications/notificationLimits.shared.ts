import * as z from "zod/mini";
import { text, title } from "../ipc/schemas.shared.ts";
import { isJsonWithin } from "../lang/jsonLength.shared.ts";

/** Lengths are in UTF-16 code units. The hosted pages' bridge and the main process both apply them. */
export const NOTIFICATION_LIMITS = {
  title: 200,
  subtitle: 200,
  body: 2000,
  tag: 256,
  iconUrl: 2048,
  iconDataUri: 393_216,
  actions: 4,
  actionTitle: 100,
  route: 8192,
  /** The JSON text of the whole request without its icon. */
  serialized: 16_384,
} as const;

export function isNotificationIconWithinLimit(icon: string): boolean {
  const limit = icon.startsWith("data:") ? NOTIFICATION_LIMITS.iconDataUri : NOTIFICATION_LIMITS.iconUrl;
  return icon.length <= limit;
}

export function isNotificationWithinLimit(request: object): boolean {
  return isJsonWithin({ ...request, icon: undefined }, NOTIFICATION_LIMITS.serialized);
}

/** The fields of a request for which the hosted pages' bridge and the main process have the same rules. */
export function notificationFields() {
  const flag = () => z.optional(z.boolean());
  const textOf = (maxLength: number) => z.optional(text(0, maxLength));
  const route = () => textOf(NOTIFICATION_LIMITS.route);
  return {
    title: title(NOTIFICATION_LIMITS.title),
    subtitle: textOf(NOTIFICATION_LIMITS.subtitle),
    body: textOf(NOTIFICATION_LIMITS.body),
    /** Requests with the same tag replace each other. */
    tag: textOf(NOTIFICATION_LIMITS.tag),
    /** A `data:` URI, or an https URL in the workspace. */
    icon: z.optional(z.string().check(z.refine(isNotificationIconWithinLimit))),
    silent: z.optional(z.nullable(z.boolean())),
    canReply: flag(),
    requireInteraction: flag(),
    /** Alert again when the request replaces an earlier one with its tag. */
    renotify: flag(),
    url: route(),
    href: route(),
    link: route(),
    path: route(),
    roomUrl: route(),
    redirect_url: route(),
  };
}
