/**
 * Sent by a hosted page's bridge script when the page starts a navigation of its own. Carries the
 * destination, or null if `loadURL` could not repeat the navigation.
 */
export const PAGE_LEAVING_CHANNEL = "workspace/page-leaving";

/** Far above the usual limit for URLs, because the page chooses its own destinations. */
export const MAX_PAGE_LEAVING_URL_LENGTH = 1_000_000;
