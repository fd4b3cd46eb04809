import { app, type Session, type WebContents } from "electron";
import { LOCAL_APP_SCHEME } from "../../ipc/localPages.ts";
import { isNavigationSelfGuarded } from "../../ipc/pageSecurity.ts";
import { tryParseUrl } from "../../lang/urls.shared.ts";

const OWN_PROTOCOLS = [`${LOCAL_APP_SCHEME}:`, "devtools:"];

/**
 * All other permissions are denied. Without a handler Electron grants them all, even the camera, unprompted.
 */
const HARMLESS_PERMISSIONS = ["clipboard-sanitized-write", "fullscreen"];

function isOwnUrl(url: string): boolean {
  return url === "about:blank" || OWN_PROTOCOLS.includes(tryParseUrl(url)?.protocol ?? "");
}

/** Default restrictions for every new `WebContents`. They apply until its owner installs its own handlers. */
function guardPage(_event: unknown, contents: WebContents): void {
  contents.setWindowOpenHandler(() => ({ action: "deny" }));
  contents.on("will-attach-webview", (event) => event.preventDefault());
  const refuseForeignUrl = (event: { readonly url: string; preventDefault(): void }) => {
    if (!isNavigationSelfGuarded(contents) && !isOwnUrl(event.url)) event.preventDefault();
  };
  contents.on("will-navigate", refuseForeignUrl);
  contents.on("will-frame-navigate", refuseForeignUrl);
  contents.on("will-redirect", refuseForeignUrl);
}

function guardSession(session: Session): void {
  const isHarmless = (permission: string) => HARMLESS_PERMISSIONS.includes(permission);
  session.setPermissionCheckHandler((_contents, permission) => isHarmless(permission));
  session.setPermissionRequestHandler((_contents, permission, answer) => answer(isHarmless(permission)));
}

export function guardEveryPage(): void {
  app.on("web-contents-created", guardPage);
  app.on("session-created", guardSession);
}
