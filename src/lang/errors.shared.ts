/** The text of any caught value, for people: an error's own message, else the fallback. */
export function getErrorMessage(error: unknown, fallback?: string): string {
  if (error instanceof Error) return error.message || fallback || "";
  return fallback ?? String(error);
}

export function toError(reason: unknown, prefix = ""): Error {
  return reason instanceof Error ? reason : new Error(prefix + String(reason));
}
