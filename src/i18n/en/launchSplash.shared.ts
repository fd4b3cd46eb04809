/**
 * Supplies the loading text in two forms, so that the version sentence is used only when a
 * `version` value is at hand.
 */
export const launchSplash = {
  loading: "Zorbel is loading",
  loadingVersion: "Zorbel is loading. Version {{version}}",
} as const;
