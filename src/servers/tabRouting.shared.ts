import { tryParseUrl } from "../lang/urls.shared.ts";
import { authRoutes, EMAILED_AUTH_PATHS, isUnderPath } from "./authSurfaces.shared.ts";
import { getMeetingBase, isChatTabUrl } from "./tabMatching.shared.ts";
import { sanitizeWorkspaceUrlForPersistence } from "./urlPersistence.shared.ts";
import { getMatchingServerUrl, withServerOrigin } from "./workspaceUrls.shared.ts";

const PRIVATE_FILE_PATH_PATTERN = /^\/api\/v1\/file\/[^/]+$/;
const PRIVATE_FILE_PAGE_PATTERN = /^\/files\/[^/]+\/preview\/?$/;
const DOWNLOADABLE_FILE_EXTENSIONS_PATTERN =
  /\.(?:pdf|docx?|xlsx?|pptx?|zip|rar|7z|tar|gz|csv|txt|rtf|odt|ods|odp)$/i;

/**
 * Where a URL leads. `deepLinkRouting.ts` opens links from the OS there, `workspaceFocus.ts` those of notifications, and
 * `workspaceRouting.ts` all others that belong to a workspace.
 */
export interface UrlTarget {
  readonly kind: "chat" | "meeting" | "download" | "signed-file" | "login" | "emailed-auth" | "page";
  /** The workspace that the URL belongs to, or undefined if it belongs to none of the given ones. */
  readonly serverUrl: string | undefined;
  /** The URL on the workspace's own host. */
  readonly url: string;
}

export function classifyUrl(rawUrl: string, serverUrls: readonly string[]): UrlTarget {
  const url = tryParseUrl(rawUrl) ?? rawUrl;
  const serverUrl = getMatchingServerUrl(url, serverUrls);
  return { kind: getKind(url), serverUrl, url: serverUrl ? withServerOrigin(serverUrl, rawUrl) : rawUrl };
}

function getKind(url: string | URL): UrlTarget["kind"] {
  if (isChatTabUrl(url)) return "chat";
  if (getMeetingBase(url)) return "meeting";
  if (isFileDownloadUrl(url)) return "download";
  if (isSignedPrivateFileUrl(url)) return "signed-file";
  if (isUnderPath(url, [authRoutes.login])) return "login";
  return isUnderPath(url, EMAILED_AUTH_PATHS) ? "emailed-auth" : "page";
}

function isPrivateFileUrl(url: URL): boolean {
  return PRIVATE_FILE_PATH_PATTERN.test(url.pathname) && Boolean(url.searchParams.get("file_hash"));
}

/** True for URLs that are downloaded instead of opened in a tab. */
export function isFileDownloadUrl(rawUrl: string | URL): boolean {
  const url = tryParseUrl(rawUrl);
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) return false;
  return isPrivateFileUrl(url) && DOWNLOADABLE_FILE_EXTENSIONS_PATTERN.test(url.pathname);
}

/**
 * True for a private file URL whose only secret is its signature. The tab is stored under the unsigned URL,
 * while its view loads the signed one.
 */
export function isSignedPrivateFileUrl(rawUrl: string | URL): boolean {
  const url = tryParseUrl(rawUrl);
  if (!url?.searchParams.get("sig")) return false;
  if (!isPrivateFileUrl(url) && !PRIVATE_FILE_PAGE_PATTERN.test(url.pathname)) return false;
  const unsigned = new URL(url);
  unsigned.searchParams.delete("sig");
  return sanitizeWorkspaceUrlForPersistence(url.href) === unsigned.href;
}

/** True for window-open dispositions that can be served by a tab instead of a separate window. */
export function isTabLikeWindowDisposition(disposition: string): boolean {
  return ["foreground-tab", "background-tab", "new-window", "default"].includes(disposition);
}
