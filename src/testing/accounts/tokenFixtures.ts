/*
 * Builds access and refresh tokens as three dot-separated base64url parts. Unless a caller passes
 * varying claims, equal input gives equal text, because times and session ids are computed and not
 * drawn from the clock or at random. Extra claims are spread last, so they override the defaults.
 */
import { createHash } from "node:crypto";
import { PALVIX_CLIENT_ID, REFRESH_SUCCESSOR_LABEL } from "../../palvixProtocol/clientRegistration.shared.ts";

// Test tokens in the service's format. The signature is a placeholder, since these tests never verify it.

export interface FixtureUser {
  readonly userId: number;
  readonly userHash: string;
}

export const ISSUED_AT = 1_700_000_000;
const DAY = 86_400;

/**
 * The NUL between the parts keeps ("ab", "c") and ("a", "bc") from hashing alike.
 */
const digest = (...parts: readonly (string | number)[]) =>
  createHash("sha256").update(parts.join("\0")).digest("base64url");

export function createToken(claims: object): string {
  const encode = (part: object) => Buffer.from(JSON.stringify(part)).toString("base64url");
  return `${encode({ alg: "ES256" })}.${encode(claims)}.c2lnbmF0dXJl`;
}

export function createAccessToken(users: readonly FixtureUser[], claims: object = {}): string {
  return createToken({
    iat: ISSUED_AT,
    exp: ISSUED_AT + DAY,
    client_id: PALVIX_CLIENT_ID,
    token_use: "access",
    users: users.map(({ userId, userHash }) => ({ user_id: userId, user_hash: userHash })),
    ...claims,
  });
}

/** Returns the refresh token of these users' session after the given number of rotations. */
export function createRefreshToken(
  users: readonly FixtureUser[],
  rotations = 0,
  claims: object = {},
  sort: (left: string, right: string) => number = new Intl.Collator("en").compare,
): string {
  const roots = users.map(({ userHash }) => digest("root", userHash).slice(0, 31));
  let sessionIds = roots;
  for (let rotation = 0; rotation < rotations; rotation += 1) {
    // The fingerprint covers the session ids of all users, so each successor depends on the whole
    // group. Sorting makes it independent of the users' order, but another `sort` can yield other
    // ids.
    const fingerprint = digest(...sessionIds.toSorted(sort));
    sessionIds = users.map(({ userId, userHash }) =>
      digest(REFRESH_SUCCESSOR_LABEL, fingerprint, PALVIX_CLIENT_ID, userId, userHash).slice(0, 31),
    );
  }
  // The key changes with each rotation while the root stays; after 0 rotations they are equal.
  const identities = users.map(({ userId, userHash }, index) => [
    sessionIds[index],
    { user_id: userId, user_hash: userHash, lineage_root_jti: roots[index] },
  ]);
  // Each rotation adds a second: two give 1,700,000,002.
  return createToken({
    iat: ISSUED_AT + rotations,
    exp: ISSUED_AT + 30 * DAY,
    client_id: PALVIX_CLIENT_ID,
    token_use: "refresh",
    refresh_delivery: "native_bearer",
    jti: Object.fromEntries(identities),
    ...claims,
  });
}
