import { app, type Session, type WebContents } from "electron";
import { LOCAL_APP_SCHEME } from "../../ipc/localPages.ts";
import { isNavigationSelfGuarded } from "../../ipc/pageSecurity.ts";
import { tryParseUrl } from "../../lang/urls.shared.ts";

const OWN_PROTOCOLS = [`${LOCAL_APP_SCHEME}:`, "devtools:"];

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

/**
 * Without handlers Electron grants every permission, even the camera, unprompted. A workspace's session gets
 * its own handlers when its first view is attached.
 */
function guardSession(session: Session): void {
  session.setPermissionCheckHandler(() => false);
  session.setPermissionRequestHandler((_contents, _permission, answer) => answer(false));
}

export function guardEveryPage(): void {
  app.on("web-contents-created", guardPage);
  app.on("session-created", guardSession);
}
