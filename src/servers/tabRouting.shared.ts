import { tryParseUrl } from "../lang/urls.shared.ts";
import { sanitizeWorkspaceUrlForPersistence } from "./urlPersistence.shared.ts";

const PRIVATE_FILE_PATH_PATTERN = /^\/api\/v1\/file\/[^/]+$/;
const PRIVATE_FILE_PAGE_PATTERN = /^\/files\/[^/]+\/preview\/?$/;
const DOWNLOADABLE_FILE_EXTENSIONS_PATTERN =
  /\.(?:pdf|docx?|xlsx?|pptx?|zip|rar|7z|tar|gz|csv|txt|rtf|odt|ods|odp)$/i;

function isPrivateFileUrl(url: URL): boolean {
  return PRIVATE_FILE_PATH_PATTERN.test(url.pathname) && Boolean(url.searchParams.get("file_hash"));
}

/** True for URLs that are downloaded instead of opened in a tab. */
export function isFileDownloadUrl(rawUrl: string): boolean {
  const url = tryParseUrl(rawUrl);
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) return false;
  return isPrivateFileUrl(url) && DOWNLOADABLE_FILE_EXTENSIONS_PATTERN.test(url.pathname);
}

/**
 * True for a private file URL whose only secret is its signature. The tab is stored under the unsigned URL,
 * while its view loads the signed one.
 */
export function isSignedPrivateFileUrl(rawUrl: string): boolean {
  const url = tryParseUrl(rawUrl);
  if (!url?.searchParams.get("sig")) return false;
  if (!isPrivateFileUrl(url) && !PRIVATE_FILE_PAGE_PATTERN.test(url.pathname)) return false;
  url.searchParams.delete("sig");
  return sanitizeWorkspaceUrlForPersistence(rawUrl) === url.href;
}

/** True for window-open dispositions that can be served by a tab instead of a separate window. */
export function isTabLikeWindowDisposition(disposition: string): boolean {
  return ["foreground-tab", "background-tab", "new-window", "default"].includes(disposition);
}
