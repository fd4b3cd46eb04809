export const ZORBEL_SPLASH_FADE_MS = 200;
/** Upper bound on the time that the splash animation takes to settle. */
export const ZORBEL_SPLASH_SETTLE_BUDGET_MS = 1700;
export const LAUNCH_SPLASH_MAX_MS = 12_000;
