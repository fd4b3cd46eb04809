/**
 * Supplies the text for a start-up that did not finish but can be tried again by reloading, in
 * contrast to `startup.failed`, whose texts ask the user to reopen the app.
 */
export const startupFailure = {
  title: "Zorbel could not finish starting",
  detail: "Reload the app to try again. Your workspace data is safe.",
  reload: "Reload Zorbel",
} as const;
