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
