/** The app's URL scheme, used for deep links and browser sign-in callbacks. */
export const DESKTOP_APP_AUTH_PROTOCOL = "ai.palvix.desktop";

/** Every browser sign-in is bound to this prefix. */
export const DESKTOP_APP_AUTH_HANDLER = `${DESKTOP_APP_AUTH_PROTOCOL}://`;

// The host part of an app link names its action.

export const DESKTOP_APP_AUTH_CALLBACK_ACTION = "auth-callback";

/** The two steps of connecting an integration. Only the process that started the flow can use these links. */
export const INTEGRATION_LINK_ACTIONS: readonly string[] = ["integration-bootstrap", "integration-complete"];

export const OPEN_LINK_ACTION = "open";

/** Returns the target URL of an "open" link. */
export function getNestedLink(openLink: URL): string | undefined {
  return openLink.searchParams.get("url") || openLink.searchParams.get("href") || undefined;
}

/** Maximum length of an incoming link, in characters. */
export const MAX_DEEP_LINK_LENGTH = 8192;
