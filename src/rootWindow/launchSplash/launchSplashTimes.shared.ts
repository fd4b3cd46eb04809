export const ZORBEL_SPLASH_FADE_MS = 200;
/** The longest that the page's animation takes to come to rest. */
export const ZORBEL_SPLASH_SETTLE_BUDGET_MS = 1700;
export const LAUNCH_SPLASH_MAX_MS = 12_000;
