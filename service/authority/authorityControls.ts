import type { Authority, RefusedRequest } from "./authority.ts";
import type { BrowserSession } from "./browserSessions.ts";
import type { NativeSession, Revocation, Rotation } from "./nativeSessions.ts";

/** Lets tests inspect the authority, and make it misbehave. */
export interface AuthorityControls {
  /** Every session that an exchange has created, ended ones included. */
  readonly sessions: readonly Readonly<NativeSession>[];
  /** Every answered refresh, replays included. */
  readonly rotations: readonly Rotation[];
  readonly revocations: readonly Revocation[];
  /** Every request that broke a rule. Injected faults are not listed. */
  readonly refusals: readonly RefusedRequest[];
  listReplays(): Rotation[];
  /** Lists the sessions in which the account, or any account, is still signed in. */
  listLiveSessions(userHash?: string): Readonly<NativeSession>[];
  listLiveBrowserSessions(userHash?: string): Readonly<BrowserSession>[];
  /** Lists every refresh token ever issued, native or browser, to search logs and pages for. */
  listRefreshTokens(): string[];

  /** Signs the account out of all its sessions, as if from another device. */
  revoke(userHash: string): void;
  /** Ends the matching browser sessions. The application's own session stays, so it can hand off again. */
  endBrowserSessions(match?: { readonly userHash?: string; readonly origin?: string }): void;
  /** Answers sign-outs with "pending" until the returned function carries them out. */
  deferLogouts(): () => void;
  /** Signs with a new key. With `isPublished: false` the service accepts it, but no client can verify it. */
  rotateKey(options?: { readonly isPublished?: boolean }): Promise<void>;
  /** Issues tokens with a signature that nobody accepts, until the returned function is called. */
  signWrongly(): () => void;
  /** Moves the service's clock, which expires codes and tokens. Returns a function that moves it back. */
  shiftClock(milliseconds: number): () => void;
  /** Makes every access token issued so far count as expired. Refreshed ones are accepted again. */
  expireAccessTokens(): void;
  /** Applies to access tokens issued from now on. */
  setAccessTokenLifetime(seconds: number): void;
}

export function createAuthorityControls(authority: Authority): AuthorityControls {
  const { records, signer, nativeSessions, browserSessions } = authority;
  const listLiveSessions = (userHash?: string) =>
    records.sessions.filter(({ liveUserHashes }) => liveUserHashes.some((one) => one === (userHash ?? one)));
  const listLiveBrowserSessions = (userHash?: string) =>
    records.browserSessions.filter(
      (session) => session.userHash === (userHash ?? session.userHash) && browserSessions.isLive(session),
    );

  return {
    sessions: records.sessions,
    rotations: records.rotations,
    revocations: records.revocations,
    refusals: authority.refusals,
    listReplays: () => records.rotations.filter(({ isReplay }) => isReplay),
    listLiveSessions,
    listLiveBrowserSessions,
    listRefreshTokens: () => [
      ...records.sessions.flatMap(({ refreshTokens }) => refreshTokens),
      ...records.browserSessions.map(({ token }) => token),
    ],

    revoke(userHash) {
      for (const { id } of listLiveSessions(userHash))
        nativeSessions.revoke({ sessionId: id, userHash, proof: "elsewhere" });
    },
    endBrowserSessions({ userHash, origin } = {}) {
      for (const session of listLiveBrowserSessions(userHash))
        if (!origin || session.origin === new URL(origin).origin) session.hasEnded = true;
    },
    deferLogouts() {
      authority.isDeferringLogouts = true;
      return () => {
        authority.isDeferringLogouts = false;
        for (const { revocation } of records.logoutRequests) nativeSessions.revoke(revocation);
      };
    },
    rotateKey: (options) => signer.rotateKey(options),
    signWrongly() {
      signer.isSigningWrongly = true;
      return () => {
        signer.isSigningWrongly = false;
      };
    },
    shiftClock(milliseconds) {
      authority.clockShiftMs += milliseconds;
      return () => {
        authority.clockShiftMs -= milliseconds;
      };
    },
    expireAccessTokens: () => nativeSessions.expireAccessTokens(),
    setAccessTokenLifetime(seconds) {
      nativeSessions.accessLifetimeSeconds = seconds;
    },
  };
}
