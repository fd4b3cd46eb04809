import * as z from "zod/mini";
import { isBoundedString, isRecord, tryParseJson } from "../lang/values.shared.ts";

export const USER_HASH_PATTERN = /^[\w-]{1,31}$/;
const AUTH_SESSION_JTI_PATTERN = /^[\w-]{31}$/;
const MAX_SERIALIZED_JTI_LENGTH = 3500;
const MAX_TOKEN_IDENTITIES = 8;

const positiveInteger = z.int().check(z.positive());
const sessionId = z.string().check(z.regex(AUTH_SESSION_JTI_PATTERN));
const claimIdentity = z.looseObject({
  user_id: positiveInteger,
  user_hash: z.string().check(z.regex(USER_HASH_PATTERN)),
});

/** One account in a token. Accounts that were signed in together share their tokens. */
export type ClaimIdentity = Pick<z.output<typeof claimIdentity>, "user_id" | "user_hash">;

function isIdentityList(identities: readonly ClaimIdentity[]): boolean {
  const { length } = identities;
  return (
    length >= 1 &&
    length <= MAX_TOKEN_IDENTITIES &&
    new Set(identities.map((identity) => identity.user_id)).size === length &&
    new Set(identities.map((identity) => identity.user_hash)).size === length
  );
}

export function haveSameIdentities(left: readonly ClaimIdentity[], right: readonly ClaimIdentity[]): boolean {
  const keyOf = (identity: ClaimIdentity) => `${identity.user_id}:${identity.user_hash}`;
  const keys = new Set(left.map(keyOf));
  return left.length === right.length && right.every((identity) => keys.has(keyOf(identity)));
}

/** `jti` may be a map from session id to identity, that map as JSON, or a plain session id (no map). */
function parseJtiMap(jti: unknown): Record<string, unknown> | undefined {
  const map = isBoundedString(jti, MAX_SERIALIZED_JTI_LENGTH) ? tryParseJson(jti) : jti;
  return isRecord(map) ? map : undefined;
}

const jtiIdentities = (jti: unknown) => {
  const map = parseJtiMap(jti);
  return map && Object.values(map);
};

const identityList = z.array(claimIdentity).check(z.refine(isIdentityList));

/** Turns `jti` into a list of identities, or undefined if it has no map. */
export const nativeAccessClaimsSchema = z
  .looseObject({
    iat: positiveInteger,
    exp: positiveInteger,
    client_id: z.string(),
    token_use: z.literal("access"),
    users: z.optional(identityList),
    jti: z.optional(z.pipe(z.transform(jtiIdentities), z.optional(identityList))),
  })
  .check(z.refine(({ users, jti }) => (users && jti ? haveSameIdentities(users, jti) : users || jti)));

const refreshJtiMapSchema = z
  .record(sessionId, z.extend(claimIdentity, { lineage_root_jti: sessionId }))
  .check(z.refine((map) => isIdentityList(Object.values(map))));

export const nativeRefreshClaimsSchema = z.looseObject({
  iat: positiveInteger,
  exp: positiveInteger,
  client_id: z.string(),
  token_use: z.literal("refresh"),
  refresh_delivery: z.literal("native_bearer"),
  users: z.optional(z.never()),
  jti: z.pipe(z.transform(parseJtiMap), refreshJtiMapSchema),
});

export interface RefreshTokenIdentity {
  readonly jti: string;
  /** The first session id in this account's rotation chain. */
  readonly lineageRootJti: string;
  readonly userHash: string;
  readonly userId: number;
}

export function collectRefreshTokenIdentities(jti: unknown): readonly RefreshTokenIdentity[] | null {
  const map = refreshJtiMapSchema.safeParse(parseJtiMap(jti)).data;
  if (!map) return null;
  return Object.entries(map).map(([sessionId, identity]) => ({
    jti: sessionId,
    lineageRootJti: identity.lineage_root_jti,
    userHash: identity.user_hash,
    userId: identity.user_id,
  }));
}
