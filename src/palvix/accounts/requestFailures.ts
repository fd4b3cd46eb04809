/**
 * Builds the error results of account requests. `as const` keeps `ok` as the literal false, so
 * callers can narrow on it. The exported functions fix status and code, and a sign-out in progress
 * shares the 409 of a lost race.
 */
function failure(status: number, code: string, message: string) {
  return { ok: false, error: { message, status, code } } as const;
}

export type RequestFailure = ReturnType<typeof failure>;

/** The request lost a race with a sign-out or another refresh. Nothing was written. */
export function authStateChanged(message: string): RequestFailure {
  return failure(409, "AUTH_STATE_CHANGED", message);
}

export function signOutInProgress(): RequestFailure {
  return authStateChanged("Zorbel sign-out is in progress.");
}

export function localAuthPersistenceFailed(message: string): RequestFailure {
  return failure(503, "LOCAL_AUTH_PERSIST_FAILED", message);
}

export function invalidApiRequest(): RequestFailure {
  return failure(400, "INVALID_DESKTOP_API_REQUEST", "Invalid Zorbel API request.");
}
