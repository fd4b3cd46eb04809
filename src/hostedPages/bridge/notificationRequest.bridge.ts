import * as z from "zod/mini";
import { list, once, openRecord, title } from "../../ipc/schemas.shared.ts";
import { omitUndefined } from "../../lang/records.shared.ts";
import { tryParseUrl } from "../../lang/urls.shared.ts";
import { isBoundedString, isRecord } from "../../lang/values.shared.ts";
import {
  isNotificationIconWithinLimit,
  isNotificationWithinLimit,
  NOTIFICATION_LIMITS,
  notificationFields,
} from "../../notifications/notificationLimits.shared.ts";
import {
  NOTIFICATION_TARGET_URL_KEYS,
  resolveNotificationTargetUrl,
} from "../../notifications/notificationTarget.shared.ts";
import { isChatTabUrl } from "../../servers/tabMatching.shared.ts";
import { getWorkspaceServerUrl } from "./serverUrl.bridge.ts";

/** The options that the main process gets. All others are dropped, but stay readable on the page's object. */
const requestFields = once(() => {
  const action = openRecord({ title: title(NOTIFICATION_LIMITS.actionTitle) });
  return z.object({
    ...notificationFields(),
    actions: z.optional(
      z.pipe(
        list(action, NOTIFICATION_LIMITS.actions),
        z.transform((actions) => actions.map(({ title }) => ({ title }))),
      ),
    ),
    data: z.optional(z.pipe(z.unknown(), z.transform(keepRoutes))),
  });
});

/** The page's data may be large or private, and only a route in it matters to the main process. */
function keepRoutes(data: unknown): unknown {
  const isRoute = (value: unknown) => isBoundedString(value, NOTIFICATION_LIMITS.route);
  if (isRoute(data)) return data;
  if (!isRecord(data)) return undefined;
  const routes = NOTIFICATION_TARGET_URL_KEYS.filter((key) => isRoute(data[key])).map((key) => [
    key,
    data[key],
  ]);
  return routes.length > 0 ? Object.fromEntries(routes) : undefined;
}

function resolveIcon(path: string): string {
  if (/^(?:data:|https?:\/\/)/.test(path)) return path;
  return tryParseUrl(path, getWorkspaceServerUrl())?.href ?? path;
}

/** Returns the location if it is a chat's, and short enough to send. */
export function getShownChat(): string | undefined {
  const { href } = location;
  return href.length <= NOTIFICATION_LIMITS.route && isChatTabUrl(href) ? href : undefined;
}

type DirectNotificationRequest = z.output<ReturnType<typeof requestFields>> & {
  readonly isReturnRoute?: boolean;
};

/** Returns undefined if the options do not make a valid request. */
export function buildNotificationRequest(options: unknown): DirectNotificationRequest | undefined {
  const parsed = z.safeParse(requestFields(), options);
  if (!parsed.success) return undefined;
  const request = { ...omitUndefined(parsed.data) };
  if (request.icon) request.icon = resolveIcon(request.icon);
  if (!isNotificationIconWithinLimit(request.icon ?? "") || !isNotificationWithinLimit(request)) {
    return undefined;
  }
  const chat = getShownChat();
  if (!chat || resolveNotificationTargetUrl(chat, request)) return request;
  const withReturnRoute = { ...request, href: chat, isReturnRoute: true };
  return isNotificationWithinLimit(withReturnRoute) ? withReturnRoute : request;
}
