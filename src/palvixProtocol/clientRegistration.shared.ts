// Constants assigned by the service, to this app or to all its clients. `service/` uses the same values.

export const PALVIX_CLIENT_ID = "zorbelDesktop4Palvix1";

/** Mixed into every session id that the service derives when it rotates a refresh token. */
export const REFRESH_SUCCESSOR_LABEL = "palvix-successor-v01";
