import * as z from "zod/mini";
import { list, numberBetween, once, strictRecord, text, title } from "../ipc/schemas.shared.ts";
import { isBoundedString, isPlainRecord } from "../lang/values.shared.ts";
import {
  isNotificationWithinLimit,
  NOTIFICATION_LIMITS,
  notificationFields,
} from "./notificationLimits.shared.ts";

const MAX_DATA_DEPTH = 4;
const MAX_DATA_ENTRIES = 64;
const MAX_DATA_KEY_LENGTH = 128;
const MAX_VIBRATIONS = 32;
const MAX_VIBRATION_MS = 60_000;

function isNotificationData(value: unknown, depth = 0): boolean {
  if (value === null || typeof value === "boolean") return true;
  if (typeof value === "number") return Number.isFinite(value);
  if (typeof value === "string") return value.length <= NOTIFICATION_LIMITS.route;
  if (depth >= MAX_DATA_DEPTH) return false;
  const isMember = (member: unknown) => isNotificationData(member, depth + 1);
  if (Array.isArray(value)) return value.length <= MAX_DATA_ENTRIES && value.every(isMember);
  if (!isPlainRecord(value)) return false;
  const entries = Object.entries(value);
  return (
    entries.length <= MAX_DATA_ENTRIES &&
    entries.every(([key, member]) => isBoundedString(key, MAX_DATA_KEY_LENGTH) && isMember(member))
  );
}

const notificationOptions = once(() => {
  const textOf = (maxLength: number) => z.optional(text(0, maxLength));
  const vibration = () => numberBetween(0, MAX_VIBRATION_MS);
  const action = strictRecord({
    title: title(NOTIFICATION_LIMITS.actionTitle),
    action: textOf(100),
    icon: textOf(NOTIFICATION_LIMITS.iconUrl),
  });
  return strictRecord({
    ...notificationFields(),
    actions: z.optional(list(action, NOTIFICATION_LIMITS.actions)),
    data: z.optional(z.custom<unknown>((value) => isNotificationData(value))),
    /** Set by the bridge if the page gave no target, so that `href` is the chat that it showed. */
    isReturnRoute: z.optional(z.boolean()),
    // Part of the web's notification options, with no native equivalent.
    badge: textOf(NOTIFICATION_LIMITS.iconUrl),
    image: textOf(NOTIFICATION_LIMITS.iconUrl),
    lang: textOf(64),
    dir: z.optional(z.enum(["auto", "ltr", "rtl"])),
    timestamp: z.optional(z.int().check(z.nonnegative())),
    vibrate: z.optional(z.union([vibration(), list(vibration(), MAX_VIBRATIONS)])),
  });
});

export type NotificationOptions = z.infer<ReturnType<typeof notificationOptions>>;

/** Returns undefined if the request has an unknown field, or a value of the wrong type or size. */
export function parseNotificationOptions(request: unknown): NotificationOptions | undefined {
  // Checked first, because the schema would follow every path through shared references in `data`.
  if (!isPlainRecord(request) || !isNotificationWithinLimit(request)) return undefined;
  const parsed = z.safeParse(notificationOptions(), request);
  return parsed.success ? parsed.data : undefined;
}
