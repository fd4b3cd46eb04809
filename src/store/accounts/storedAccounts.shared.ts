/*
 * Validates account data read from storage and rebuilds a consistent slice from it. Accounts are
 * coerced and merged first, because the session fields and the workspaces are then checked against
 * the accounts that survived. Single records pass through zod schemas and per-record caches, and a
 * bad record is dropped without failing its list. Access tokens are cleared on the way, so a
 * restored account has just its refresh token. Other account code shares the helpers for
 * deduplicating workspaces and for choosing the current account.
 */
import * as z from "zod/mini";
import { memoizeByObject } from "../../lang/memoize.shared.ts";
import { haveSameFields, omitUndefined } from "../../lang/records.shared.ts";
import { areJsonValuesEqual, isBoundedString, isRecord } from "../../lang/values.shared.ts";
import {
  MAX_PALVIX_ACCESS_TOKEN_LENGTH,
  MAX_PALVIX_REFRESH_TOKEN_LENGTH,
} from "../../palvixProtocol/jsonWebTokens.shared.ts";
import {
  compareWorkspaceRefreshTokenFreshness,
  isWorkspaceNativeRefreshTokenStructurallyUsable,
} from "../../palvixProtocol/refreshTokens.shared.ts";
import { tryNormalizeHttpUrl } from "../../servers/serverIdentity.shared.ts";
import { normalizePalvixRootDomain } from "../../servers/serviceHosts.shared.ts";
import type { PalvixState, PendingLogin, StoredAccount, WorkspaceEntry } from "./accounts.shared.ts";

const MAX_PERSISTED_IDENTITY_LENGTH = 4096;
/**
 * Also caps the stored account lists, since `coerceList` uses it for every list it reads.
 */
export const MAX_PERSISTED_WORKSPACES = 1000;

const text = z.string().check(z.maxLength(MAX_PERSISTED_IDENTITY_LENGTH));
const accessToken = z.string().check(z.maxLength(MAX_PALVIX_ACCESS_TOKEN_LENGTH));
const refreshToken = z.string().check(z.maxLength(MAX_PALVIX_REFRESH_TOKEN_LENGTH));

/**
 * Checks the shape only: an empty `userHash` or token passes here and is judged by
 * `isUsableStoredAccount` or `ownsItsRefreshToken`.
 */
const storedAccountSchema = z.object({
  accessToken,
  refreshToken,
  userHash: text,
  email: text,
  expiresAt: z.int(),
});

/**
 * Staged `accounts` are not listed, so parsing strips them and `coercePendingLogin` has to read
 * them from the raw value.
 */
const pendingLoginSchema = z.object({
  pendingLoginId: text.check(z.minLength(1)),
  accessToken,
  refreshToken,
  userHash: text.check(z.minLength(1)),
  email: z.nullable(text),
  expiresAt: z.int(),
});

const workspaceSchema = z.object({
  serverId: text,
  partition: text,
  subdomain: text,
  workspaceName: text,
  chatUsername: text,
  chatUserId: text,
  domain: text,
  serverUrl: text,
  chatUrl: text,
  displayUrl: text,
  logoUrl: text,
  primaryColor: text,
  accountEmail: text,
  accountUserHash: text,
  workspaceId: z.int(),
  workspaceUserId: z.int(),
  unreadCount: z.int(),
  isOwner: z.boolean(),
});

/**
 * Memoizes `coerce` per record, because start-up coerces the same records several times. Returns the original
 * object if coercion changed nothing.
 */
function memoizeCoercion<Item extends object>(
  coerce: (record: object) => Item | null,
): (value: unknown) => Item | null {
  // A cached result is not recomputed, so a record must not be mutated once it has been coerced.
  // Returning the original record also means that coercing the result again finds the same cache
  // entry.
  const coerceOnce = memoizeByObject((record: object) => {
    const item = coerce(record);
    return item && haveSameFields(record, item) ? (record as Item) : item;
  });
  // Primitives cannot be keys of a cache by object, so they are rejected before reaching it.
  return (value) => (isRecord(value) ? coerceOnce(value) : null);
}

/**
 * Leaves the access token in place, unlike `coercePersistedStoredAccount`.
 */
export function coerceStoredAccount(value: unknown): StoredAccount | null {
  return storedAccountSchema.safeParse(value).data ?? null;
}

/**
 * One token of either kind is enough, but without a `userHash` the account cannot be looked up.
 */
export function isUsableStoredAccount(account: StoredAccount | null | undefined): account is StoredAccount {
  return Boolean(account?.userHash && (account.accessToken || account.refreshToken));
}

function ownsItsRefreshToken(account: { readonly refreshToken: string; readonly userHash: string }): boolean {
  return isWorkspaceNativeRefreshTokenStructurallyUsable(account.refreshToken, account.userHash);
}

/** Clears the access token: only refresh tokens are restored from storage. */
const coercePersistedStoredAccount = memoizeCoercion<StoredAccount>((record) => {
  const account = coerceStoredAccount(record);
  // An account whose access token is already empty has the same fields afterwards, so
  // `memoizeCoercion` returns the stored object itself. Otherwise the caller gets a new copy.
  return account && ownsItsRefreshToken(account) ? { ...account, accessToken: "" } : null;
});

/**
 * The cut comes before validation, which bounds the work on an oversized list. Invalid entries
 * therefore count towards the 1000. A value that is no array gives an empty list.
 */
function coerceList<Item>(value: unknown, coerce: (item: unknown) => Item | null): Item[] {
  if (!Array.isArray(value)) return [];
  return value
    .slice(0, MAX_PERSISTED_WORKSPACES)
    .map(coerce)
    .filter((item) => item !== null);
}

export function coercePendingLogin(value: unknown): PendingLogin | null {
  const pendingLogin = pendingLoginSchema.safeParse(value).data;
  if (!pendingLogin || !ownsItsRefreshToken(pendingLogin)) return null;
  // The cast holds because the schema has already accepted `value` as an object. Each staged
  // account must own its token too, and a bad one is dropped without rejecting the sign-in.
  const accounts = coerceList((value as { accounts?: unknown }).accounts, coercePersistedStoredAccount);
  return { ...pendingLogin, accessToken: "", ...(accounts.length > 0 && { accounts }) };
}

export const coerceWorkspace = memoizeCoercion<WorkspaceEntry>((record) => {
  const workspace = workspaceSchema.safeParse(record).data;
  const chatUrl = tryNormalizeHttpUrl(workspace?.chatUrl);
  const displayUrl = tryNormalizeHttpUrl(workspace?.displayUrl);
  // A workspace cannot be used without its chat and display URLs, so either one failing rejects
  // the record. A bad logo URL is merely cleared below.
  if (!workspace || !chatUrl || !displayUrl) return null;
  return { ...workspace, chatUrl, displayUrl, logoUrl: tryNormalizeHttpUrl(workspace.logoUrl) ?? "" };
});

export function dedupeWorkspaces(entries: readonly WorkspaceEntry[]): readonly WorkspaceEntry[] {
  const serverIds = new Set<string>();
  // `add` returns the set, which is truthy, so the first entry with an id is kept and recorded in
  // one step: ids a, b, a give a, b.
  return entries.filter(({ serverId }) => !serverIds.has(serverId) && serverIds.add(serverId));
}

/** Merges two records of one account, preferring the newer refresh token, then the later `expiresAt`. */
function mergeStoredAccounts(stored: StoredAccount, incoming: StoredAccount): StoredAccount {
  const freshness = compareWorkspaceRefreshTokenFreshness(incoming.refreshToken, stored.refreshToken);
  // Expiry matters only when the tokens do not decide. A full tie keeps `stored`, the record that
  // came first.
  const incomingWins = freshness > 0 || (freshness === 0 && incoming.expiresAt > stored.expiresAt);
  const winner = incomingWins ? incoming : stored;
  return { ...winner, email: winner.email || stored.email || incoming.email };
}

function collectPersistedAccounts(value: unknown): readonly StoredAccount[] {
  const accounts = new Map<string, StoredAccount>();
  for (const account of coerceList(value, coercePersistedStoredAccount)) {
    const stored = accounts.get(account.userHash);
    // Setting an existing key in a `Map` keeps its position, so a merged account stays where it
    // first appeared. That order matters because the first account is the fallback for the current
    // one.
    accounts.set(account.userHash, stored ? mergeStoredAccounts(stored, account) : account);
  }
  return [...accounts.values()];
}

type CurrentSession = Pick<
  PalvixState,
  "isAuthenticated" | "accessToken" | "refreshToken" | "userHash" | "email" | "expiresAt"
>;

/** Returns the slice's session fields for the given current account, or signed-out values for undefined. */
export function toCurrentSession(account: StoredAccount | undefined): CurrentSession {
  // `||` rather than `??` turns empty strings and a zero expiry into null, the slice's form for a
  // missing value.
  return {
    isAuthenticated: account !== undefined,
    accessToken: account?.accessToken || null,
    refreshToken: account?.refreshToken || null,
    userHash: account?.userHash || null,
    email: account?.email || null,
    expiresAt: account?.expiresAt || null,
  };
}

/** Returns the account with `userHash`, or else the first account. */
export function chooseCurrentAccount(
  accounts: readonly StoredAccount[],
  userHash: unknown,
): StoredAccount | undefined {
  return accounts.find((account) => account.userHash === userHash) ?? accounts[0];
}

function withoutForeignWorkspaces(
  workspaces: readonly WorkspaceEntry[],
  accounts: readonly StoredAccount[],
): readonly WorkspaceEntry[] {
  // The empty hash counts as an owner, so workspaces without a recorded account are kept.
  const owners = new Set(["", ...accounts.map((account) => account.userHash)]);
  return workspaces.filter((workspace) => owners.has(workspace.accountUserHash));
}

/**
 * `isAuthenticated` is left out on purpose of the check below: on its own it names no account to
 * restore.
 */
const SESSION_KEYS = ["accounts", "accessToken", "refreshToken", "userHash", "email", "expiresAt"];

function coerceSession(
  stored: Record<string, unknown>,
  accounts: readonly StoredAccount[],
): Partial<CurrentSession> {
  // Once one of these keys is present, the whole session is derived again from the chosen account,
  // so stored tokens cannot disagree with the account list.
  if (SESSION_KEYS.some((key) => Object.hasOwn(stored, key))) {
    return toCurrentSession(chooseCurrentAccount(accounts, stored.userHash));
  }
  return typeof stored.isAuthenticated === "boolean" ? { isAuthenticated: false } : {};
}

function coerceRootDomain(value: unknown): string | undefined {
  if (!isBoundedString(value, MAX_PERSISTED_IDENTITY_LENGTH)) return undefined;
  // The normalizer throws for a domain it does not accept. Undefined makes the field disappear
  // from the slice.
  try {
    return normalizePalvixRootDomain(value);
  } catch {
    return undefined;
  }
}

const keepBoolean = (value: unknown) => (typeof value === "boolean" ? value : undefined);
/**
 * Null is kept because it is the slice's value for "no error". Other invalid values become
 * undefined and are omitted.
 */
const keepError = (value: unknown) =>
  value === null || isBoundedString(value, MAX_PERSISTED_IDENTITY_LENGTH) ? value : undefined;

export interface CoercedPalvixState {
  /** True if the stored copy needed repair and must be rewritten. */
  readonly changed: boolean;
  /**
   * Partial, because a field that was missing or invalid may be left out.
   */
  readonly value: Partial<PalvixState>;
}

/** Validates a stored account slice of unknown shape. Invalid values are dropped. */
export function coercePersistedPalvixState(stored: unknown): CoercedPalvixState {
  // Undefined means that nothing is stored, so no rewrite is needed.
  if (!isRecord(stored)) return { changed: stored !== undefined, value: {} };
  const accounts = collectPersistedAccounts(stored.accounts);
  const coerceWorkspaces = (list: unknown) =>
    withoutForeignWorkspaces(coerceList(list, coerceWorkspace), accounts);
  const hiddenWorkspaceIds = Array.isArray(stored.hiddenWorkspaceIds) ? stored.hiddenWorkspaceIds : [];
  // Hidden ids are cut from the front, since newly hidden ones are appended. They are filtered
  // first so that invalid ids take no places. A pending sign-in stored as null stays null, while
  // an invalid one is omitted.
  const value = omitUndefined<Partial<PalvixState>>({
    ...coerceSession(stored, accounts),
    isLoading: keepBoolean(stored.isLoading),
    isSyncing: keepBoolean(stored.isSyncing),
    error: keepError(stored.error),
    workspaces: coerceWorkspaces(stored.workspaces),
    hiddenWorkspaceIds: hiddenWorkspaceIds
      .filter((id): id is string => isBoundedString(id, MAX_PERSISTED_IDENTITY_LENGTH))
      .slice(-MAX_PERSISTED_WORKSPACES),
    hiddenWorkspaces: dedupeWorkspaces(coerceWorkspaces(stored.hiddenWorkspaces)),
    accounts,
    rootDomain: coerceRootDomain(stored.rootDomain),
    pendingLogin:
      stored.pendingLogin === null ? null : (coercePendingLogin(stored.pendingLogin) ?? undefined),
  });
  // The comparison covers the whole slice, so one cleared access token is enough to request a
  // rewrite.
  return { changed: !areJsonValuesEqual(value, stored), value };
}
