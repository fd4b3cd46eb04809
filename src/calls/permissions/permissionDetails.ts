/*
 * Turns loosely typed details into values that permission code can compare. The readers test a
 * field's type at run time and give undefined, null or an empty list where it is unusable, so a
 * malformed request ends up without a URL or device instead of throwing.
 */
import { tryParseUrl } from "../../lang/urls.shared.ts";
import { isRecord } from "../../lang/values.shared.ts";
import type { UserMediaType } from "../../workspaceContents/mediaOwnership.ts";

/* Reads the `details` that Electron passes to permission handlers. Their fields vary by permission. */

export type PermissionDetails = Readonly<Record<string, unknown>>;

export function asPermissionDetailsRecord(details: unknown): PermissionDetails {
  return isRecord(details) ? details : {};
}

/**
 * The order of the arguments is their priority. An empty string counts as found and hides the
 * later ones.
 */
function findText(...values: unknown[]): string | undefined {
  return values.find((value) => typeof value === "string");
}

export function getRequestingFrameUrl(details: PermissionDetails): string | undefined {
  return findText(details.requestingUrl, details.securityOrigin);
}

/**
 * The embedding page's origin is used only if the frame gave no URL of its own.
 */
export function getPermissionDetailsUrl(details: PermissionDetails): string | undefined {
  return findText(getRequestingFrameUrl(details), details.embeddingOrigin, details.origin);
}

export function getExternalPermissionUrl(details: PermissionDetails): string | undefined {
  return findText(details.externalURL);
}

function isUserMediaType(value: unknown): value is UserMediaType {
  return value === "audio" || value === "video";
}

/** A check names one `mediaType`, a request a list of `mediaTypes`. */
export function getRequestedMediaTypes({ mediaType, mediaTypes }: PermissionDetails): UserMediaType[] {
  if (isUserMediaType(mediaType)) return [mediaType];
  return Array.isArray(mediaTypes) ? mediaTypes.filter(isUserMediaType) : [];
}

export function getOriginOrNull(url: unknown): string | null {
  return typeof url === "string" ? (tryParseUrl(url)?.origin ?? null) : null;
}
