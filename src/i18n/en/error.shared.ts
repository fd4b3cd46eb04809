/**
 * Supplies the one general error string, shown when there is no connection.
 */
export const error = {
  offline: "You’re offline. Check your internet connection.",
} as const;
