import { app } from "electron";
import { getBrowserLikeUserAgent } from "../../palvix/signIn/presenters/browserLikeUserAgent.ts";

/**
 * Identity providers refuse a sign-in if the user agent names Electron. Their popups can only get another one
 * from `userAgentFallback`: a session's or page's own user agent applies to what `loadURL` loads, not to the
 * document of a `window.open`. Workspace views and the application's own requests keep Electron's default.
 */
export function setUpUserAgents(): void {
  const defaultUserAgent = app.userAgentFallback;
  app.userAgentFallback = getBrowserLikeUserAgent();
  app.on("session-created", (session) => session.setUserAgent(defaultUserAgent));
}
