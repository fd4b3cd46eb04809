import { tryParseUrl } from "../lang/urls.shared.ts";
import { isRecord } from "../lang/values.shared.ts";

/** The request fields that may hold the URL to open on a click, most specific first. */
export const NOTIFICATION_TARGET_URL_KEYS = [
  "url",
  "href",
  "link",
  "path",
  "roomUrl",
  "redirect_url",
] as const;

function getRoutes(record: Readonly<Record<string, unknown>>): string[] {
  return NOTIFICATION_TARGET_URL_KEYS.map((key) => record[key]).filter(
    (route): route is string => typeof route === "string" && route !== "",
  );
}

function parseTarget(route: string, baseUrl: string | undefined): URL | undefined {
  const url = tryParseUrl(route, baseUrl);
  const isPlainWebUrl = url && /^https?:$/.test(url.protocol) && !url.username && !url.password;
  return isPlainWebUrl ? url : undefined;
}

/**
 * Returns the URL that a click on the notification opens. `request` is a URL, or a record with the route keys
 * at its top level or in its `data`.
 */
export function resolveNotificationTargetUrl(
  workspaceUrl: string | undefined,
  request: unknown,
): string | undefined {
  const routes: string[] = [];
  if (typeof request === "string") routes.push(request);
  else if (isRecord(request)) {
    routes.push(...getRoutes(request), ...(isRecord(request.data) ? getRoutes(request.data) : []));
  }
  for (const route of routes) {
    const url = parseTarget(route, workspaceUrl);
    if (url) return url.href;
  }
  return undefined;
}
