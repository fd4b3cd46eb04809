import { getAccessTokenExpiry, hasUsableAccessToken, readStoredAccount } from "./refreshableAccounts.ts";

const ROTATED_ACCESS_TOKEN_TRANSFER_WINDOW_MS = 20_000;

/** The last access token that each account got from a rotation. */
const recentlyRotatedAccessTokens = new Map<
  string,
  { readonly accessToken: string; readonly rotatedAt: number }
>();

export function noteRotatedAccessToken(userHash: string, accessToken: string): void {
  recentlyRotatedAccessTokens.set(userHash, { accessToken, rotatedAt: performance.now() });
}

/** Called on sign-out, without a user hash for all accounts. */
export function forgetRotatedAccessToken(userHash?: string): void {
  if (userHash === undefined) recentlyRotatedAccessTokens.clear();
  else recentlyRotatedAccessTokens.delete(userHash);
}

/** True if the service issued this token moments ago. */
export function isFreshlyRotatedAccessToken(userHash: string, accessToken: string): boolean {
  const rotated = recentlyRotatedAccessTokens.get(userHash);
  return (
    rotated?.accessToken === accessToken &&
    performance.now() - rotated.rotatedAt < ROTATED_ACCESS_TOKEN_TRANSFER_WINDOW_MS
  );
}

/** Returns the account's session if it was rotated so recently that rotating it again is pointless. */
export function getRecentlyRotatedStoredSession(
  userHash: string,
): { accessToken: string; expiresAt: number; userHash: string } | undefined {
  const account = readStoredAccount(userHash);
  if (!account || !isFreshlyRotatedAccessToken(userHash, account.accessToken)) return undefined;
  if (!hasUsableAccessToken(account)) return undefined;
  return { accessToken: account.accessToken, expiresAt: getAccessTokenExpiry(account), userHash };
}
