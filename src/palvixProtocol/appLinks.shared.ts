/** The application's URL scheme: deep links and the way back from a sign-in in the browser. */
export const DESKTOP_APP_AUTH_PROTOCOL = "ai.palvix.desktop";

/** Every browser sign-in is bound to this prefix. */
export const DESKTOP_APP_AUTH_HANDLER = `${DESKTOP_APP_AUTH_PROTOCOL}://`;

// A link of the scheme says in its host part what it is for.

export const DESKTOP_APP_AUTH_CALLBACK_ACTION = "auth-callback";

/** The two steps of connecting a workspace to another service. Only the process that began it can use them. */
export const INTEGRATION_LINK_ACTIONS: readonly string[] = ["integration-bootstrap", "integration-complete"];

export const OPEN_LINK_ACTION = "open";

/** The link that an "open" link carries. */
export function getNestedLink(openLink: URL): string | undefined {
  return openLink.searchParams.get("url") || openLink.searchParams.get("href") || undefined;
}

/** Of any link from outside, in characters. */
export const MAX_DEEP_LINK_LENGTH = 8192;
