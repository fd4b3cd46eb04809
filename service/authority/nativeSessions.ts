import {
  PALVIX_CLIENT_ID,
  REFRESH_SUCCESSOR_LABEL,
} from "../../src/palvixProtocol/clientRegistration.shared.ts";
import type { Records } from "../savedRecords.ts";
import { findUser, type User } from "../users.ts";
import { Refusal, readBearerToken } from "./refusal.ts";
import { createSessionId, SESSION_ID_LENGTH, sha256 } from "./secrets.ts";
import type { TokenSigner } from "./tokenSigner.ts";

/** One sign-in of the desktop application: a lineage of refresh tokens for one or more linked accounts. */
export interface NativeSession {
  readonly id: string;
  readonly root: string;
  /** The account that signed in, then the ones linked to it. */
  readonly userHashes: readonly string[];
  /** Those of `userHashes` that have not been revoked. */
  liveUserHashes: readonly string[];
  /** Every refresh token of the lineage, oldest first. All but the last are spent. */
  readonly refreshTokens: string[];
}

export interface Rotation {
  readonly sessionId: string;
  /** The account that asked. */
  readonly userHash: string;
  /** True if the token had been spent before, so that the answer repeated its successor. */
  readonly isReplay: boolean;
}

export interface Revocation {
  readonly sessionId: string;
  readonly userHash: string;
  readonly proof: "refresh" | "access" | "elsewhere";
}

export interface TokenAnswer {
  readonly access_token: string;
  readonly refresh_token: string;
  readonly user_hash: string;
  readonly expires_in: number;
}

/** An account within a session, as proved by a token. */
export interface SessionAccount {
  readonly session: NativeSession;
  readonly user: User;
}

/** The `jti` claim of a refresh token: its identities by their current session id. */
export type Identities = Record<string, { user_id: number; user_hash: string; lineage_root_jti: string }>;

interface RefreshClaims {
  readonly sid: string;
  readonly generation: number;
  readonly jti: Identities;
}

interface AccessClaims {
  readonly exp: number;
  readonly sid: string;
  readonly user_hash: string;
  /** Tokens of an earlier batch than the current one count as expired. */
  readonly batch: number;
}

export const REFRESH_LIFETIME_SECONDS = 90 * 24 * 60 * 60;

export function createIdentities(users: readonly User[]): Identities {
  return Object.fromEntries(
    users.map(({ userId, userHash }) => {
      const id = createSessionId();
      return [id, { user_id: userId, user_hash: userHash, lineage_root_jti: id }];
    }),
  );
}

/** Derives the next session ids from the current ones, so that a client can prove the descent offline. */
function deriveSuccessor(identities: Identities): Identities {
  const fingerprint = sha256(Object.keys(identities).sort(new Intl.Collator("en").compare).join("\0"));
  return Object.fromEntries(
    Object.values(identities).map((identity) => {
      const { user_id, user_hash } = identity;
      const parts = [REFRESH_SUCCESSOR_LABEL, fingerprint, PALVIX_CLIENT_ID, user_id, user_hash];
      return [sha256(parts.join("\0")).slice(0, SESSION_ID_LENGTH), identity];
    }),
  );
}

/** Creates, rotates and ends the desktop application's sessions. */
export class NativeSessions {
  accessLifetimeSeconds = 30 * 60;
  #accessBatch = 0;
  readonly #listeners = new Set<() => void>();
  readonly #records: Records;
  readonly #signer: TokenSigner;

  constructor(records: Records, signer: TokenSigner) {
    this.#records = records;
    this.#signer = signer;
  }

  /** Calls the listener after access tokens have stopped being accepted. Returns a function that removes it. */
  subscribe(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  find(id: string): NativeSession | undefined {
    return this.#records.sessions.find((session) => session.id === id);
  }

  async create(root: string, userHashes: readonly string[]): Promise<TokenAnswer> {
    const session = {
      id: createSessionId(),
      root,
      userHashes,
      liveUserHashes: userHashes,
      refreshTokens: [],
    };
    const users = userHashes.map((userHash) => findUser(userHash)!);
    await this.#addRefreshToken(session, createIdentities(users));
    this.#records.sessions.push(session);
    return this.#answer({ session, user: users[0]! }, 0);
  }

  async rotate(root: string, refreshToken: string, userHash: string): Promise<TokenAnswer> {
    const { session, claims } = await this.readRefreshToken(root, refreshToken);
    if (session.liveUserHashes.length === 0)
      throw new Refusal(401, "REFRESH_TOKEN_REVOKED", "The session has ended");
    if (!session.liveUserHashes.includes(userHash))
      throw new Refusal(409, "REFRESH_ACCOUNT_NOT_IN_SESSION", "The account is not part of this session");

    const generation = claims.generation + 1;
    const isReplay = generation < session.refreshTokens.length;
    if (!isReplay) await this.#addRefreshToken(session, deriveSuccessor(claims.jti));
    this.#records.rotations.push({ sessionId: session.id, userHash, isReplay });
    return this.#answer({ session, user: findUser(userHash)! }, generation);
  }

  /** Verifies a refresh token, spent or not, without asking whether its accounts are still signed in. */
  async readRefreshToken(root: string, token: string) {
    const claims = await this.#signer.verify<RefreshClaims>("native", root, token);
    const session = this.find(claims.sid);
    if (!session) throw new Refusal(401, "REFRESH_TOKEN_INVALID", "The session is unknown");
    return { session, claims };
  }

  /** Verifies an access token, without asking whether its account is still signed in. */
  async readAccessToken(
    root: string,
    token: string | undefined,
  ): Promise<SessionAccount & { readonly expiresAt: number }> {
    if (!token) throw new Refusal(401, "ACCESS_TOKEN_NOT_DEFINED", "The request has no access token");
    const claims = await this.#signer.verify<AccessClaims>("access", root, token);
    if (claims.batch < this.#accessBatch)
      throw new Refusal(401, "ACCESS_TOKEN_EXPIRED", "The token has expired early");
    const session = this.find(claims.sid);
    if (!session) throw new Refusal(401, "UNAUTHORIZED", "The session is unknown");
    return { session, user: findUser(claims.user_hash)!, expiresAt: claims.exp * 1000 };
  }

  /** Returns the signed-in account that an access token was issued to. */
  async identify(root: string, token: string | undefined) {
    const account = await this.readAccessToken(root, token);
    if (!account.session.liveUserHashes.includes(account.user.userHash))
      throw new Refusal(401, "UNAUTHORIZED", "The account has signed out");
    return account;
  }

  /** Returns the signed-in account that a request names by its bearer token and `x-user` header. */
  async authenticate(root: string, request: Request): Promise<SessionAccount> {
    const { session } = await this.identify(root, readBearerToken(request));
    const user = findUser(request.headers.get("x-user"));
    if (!user || !session.userHashes.includes(user.userHash))
      throw new Refusal(403, "USER_NOT_IN_TOKEN", "The x-user header names no account of the token");
    if (!session.liveUserHashes.includes(user.userHash))
      throw new Refusal(401, "UNAUTHORIZED", "The account has signed out");
    return { session, user };
  }

  /** Makes every access token issued so far count as expired, whatever its expiry says. */
  expireAccessTokens(): void {
    this.#accessBatch += 1;
    this.#notify();
  }

  /** Ends one account of a session. Its tokens and browser sessions are checked against this on each use. */
  revoke(revocation: Revocation): void {
    const session = this.find(revocation.sessionId);
    if (!session?.liveUserHashes.includes(revocation.userHash)) return;
    session.liveUserHashes = session.liveUserHashes.filter((userHash) => userHash !== revocation.userHash);
    this.#records.revocations.push(revocation);
    this.#notify();
  }

  #notify(): void {
    for (const listener of this.#listeners) listener();
  }

  async #addRefreshToken({ id, root, refreshTokens }: NativeSession, jti: Identities): Promise<void> {
    const claims: RefreshClaims = { sid: id, generation: refreshTokens.length, jti };
    refreshTokens.push(await this.#signer.sign("native", root, REFRESH_LIFETIME_SECONDS, claims));
  }

  async #answer({ session, user }: SessionAccount, generation: number): Promise<TokenAnswer> {
    const expires_in = this.accessLifetimeSeconds;
    const access_token = await this.#signer.sign("access", session.root, expires_in, {
      sid: session.id,
      batch: this.#accessBatch,
      jti: createSessionId(),
      sub: String(user.userId),
      user_hash: user.userHash,
      users: session.userHashes.map((user_hash) => ({ user_id: findUser(user_hash)!.userId, user_hash })),
    });
    const refresh_token = session.refreshTokens[generation]!;
    return { access_token, refresh_token, user_hash: user.userHash, expires_in };
  }
}
