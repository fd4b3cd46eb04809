/*
 * Provides the session of the camera page and decides who may use the camera in it. `allowCamera`
 * binds both permission handlers to one page object, so it has to be called once that page exists,
 * and a later call for the session replaces the earlier page. A request must name video alone and
 * come from the main frame of that page, while it shows the camera page.
 */
import { type Session, session, type WebContents } from "electron";
import { getLocalAppUrl, installLocalAppProtocol } from "../../../ipc/localPages.ts";
import { tryParseUrl } from "../../../lang/urls.shared.ts";

const CLIP_CAMERA_OVERLAY_PARTITION = "zorbel-clip-camera-overlay";

export const CAMERA_PAGE = "clip-camera.html";
const CAMERA_PAGE_URL = getLocalAppUrl(CAMERA_PAGE);

function isCameraPageUrl(value: string | undefined): boolean {
  const url = tryParseUrl(value ?? "");
  if (!url) return false;
  // The query carries the camera's label, so "clip-camera.html?camera=Front" has to equal the
  // page's URL without it. A fragment is kept and makes the URLs differ.
  url.search = "";
  return url.href === CAMERA_PAGE_URL;
}

/** Returns the session of the camera bubble, in which every permission is denied until `allowCamera`. */
export function getCameraSession(): Session {
  // Electron returns the same session for the same partition name, and keeps it in memory, as the
  // name has no "persist:" prefix.
  const cameraSession = session.fromPartition(CLIP_CAMERA_OVERLAY_PARTITION, { cache: false });
  installLocalAppProtocol(cameraSession);
  return cameraSession;
}

/** Lets this page use the camera, and no other page of the session. */
export function allowCamera(cameraSession: Session, page: WebContents): void {
  // `isDestroyed` is tested before `getURL`, which needs a live page. Both the URL that asks and
  // the URL that the page shows now must match.
  const isOwnDocument = (
    contents: WebContents | null,
    { isMainFrame, requestingUrl }: { readonly isMainFrame: boolean; readonly requestingUrl?: string },
  ) =>
    contents === page &&
    !page.isDestroyed() &&
    isMainFrame &&
    isCameraPageUrl(requestingUrl) &&
    isCameraPageUrl(page.getURL());
  cameraSession.setPermissionRequestHandler((contents, permission, respond, details) => {
    const mediaTypes = ("mediaTypes" in details && details.mediaTypes) || [];
    // `every` is true for an empty list, so a request that names no media type needs the length
    // test to be refused. ["video", "audio"] is refused as well.
    const isCameraOnly = mediaTypes.length > 0 && mediaTypes.every((type) => type === "video");
    respond(permission === "media" && isCameraOnly && isOwnDocument(contents, details));
  });
  cameraSession.setPermissionCheckHandler(
    (contents, permission, _origin, details) =>
      permission === "media" && details.mediaType === "video" && isOwnDocument(contents, details),
  );
}
