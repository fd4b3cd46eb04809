/** The application's URL scheme: deep links and the way back from a sign-in in the browser. */
export const DESKTOP_APP_AUTH_PROTOCOL = "ai.palvix.desktop";

/** Every browser sign-in is bound to this prefix. */
export const DESKTOP_APP_AUTH_HANDLER = `${DESKTOP_APP_AUTH_PROTOCOL}://`;
