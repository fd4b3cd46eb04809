/*
 * Validates account actions proposed by the page and commits them with credentials held by the
 * main process. A request first passes a strict schema. Sign-ins and loaded accounts are then
 * matched against the held tokens and committed in the same turn, while disconnects first stop the
 * account's work. Refusals and errors both come back as success: false, with the details going
 * only to the log.
 */
import * as z from "zod/mini";
import type { DesktopIpcResult } from "../../ipc/contracts.shared.ts";
import { createLogger, errorLogFields } from "../../logging/logger.shared.ts";
import { MAX_PALVIX_ACCESS_TOKEN_LENGTH } from "../../palvixProtocol/jsonWebTokens.shared.ts";
import { assertAccountCanBeRemoved } from "../../state/accountActions.ts";
import { findAccount } from "../../store/accounts/accountList.shared.ts";
import type { PalvixState, StoredAccount } from "../../store/accounts/accounts.shared.ts";
import {
  type DesktopAction,
  PALVIX_ACCOUNT_DISCONNECTED,
  PALVIX_ACCOUNTS_LOADED,
  PALVIX_LOGIN_SUCCEEDED,
  PALVIX_LOGOUT,
} from "../../store/actions.shared.ts";
import { getState } from "../../store/store.shared.ts";
import { commitAccountAction, type RequestingPage } from "../tokens/accountCommit.ts";
import { isBeingReplaced } from "../tokens/sessionRevocation.ts";
import { type Disconnection, removeAccountLocally, withAccountWorkStopped } from "./accountRemoval.ts";
import {
  countIdentityMatches,
  getCredentialOfListedUser,
  getMainOwnedAuthCredential,
} from "./mainCredentials.ts";

const logger = createLogger("palvix/ipc");

const text = (least: number, most: number) => z.string().check(z.minLength(least), z.maxLength(most));

const userHash = text(1, 512);
const pendingLoginId = z.optional(text(1, 4096));
/**
 * The refresh token is typed as never, so supplying one fails validation, even an empty string.
 */
const accountFields = {
  userHash,
  email: text(0, 4096),
  expiresAt: z.int(),
  refreshToken: z.optional(z.never()),
};
/**
 * The access token may be empty here, meaning that the page has none to compare. A sign-in needs
 * at least one character.
 */
const loadedAccount = z.object({ ...accountFields, accessToken: text(0, MAX_PALVIX_ACCESS_TOKEN_LENGTH) });
const signedIn = z.object({
  ...accountFields,
  accessToken: text(1, MAX_PALVIX_ACCESS_TOKEN_LENGTH),
  pendingLoginId,
});
/**
 * At least one account is required. An empty list would satisfy the length comparison in
 * secureAccountsLoadedCommit, 0 against 0, and commit an empty set.
 */
const loadedAccounts = z.object({
  accounts: z.array(loadedAccount).check(z.minLength(1), z.maxLength(1000)),
  pendingLoginId,
});
const disconnection = z.object({
  userHash,
  partitions: z.optional(z.array(text(1, 4096)).check(z.maxLength(1000))),
});

/** The account actions that the root page may have committed. */
const durablePageAction = z.discriminatedUnion("type", [
  z.object({ type: z.literal(PALVIX_LOGOUT), payload: z.optional(z.never()) }),
  z.object({ type: z.literal(PALVIX_LOGIN_SUCCEEDED), payload: signedIn }),
  z.object({ type: z.literal(PALVIX_ACCOUNTS_LOADED), payload: loadedAccounts }),
  z.object({ type: z.literal(PALVIX_ACCOUNT_DISCONNECTED), payload: disconnection }),
]);

type CommitResult = DesktopIpcResult<"palvix/commit-auth-action">;

/** Commits an account action that the page decided on, with the tokens that the main process holds. */
export async function commitPageAction(
  page: RequestingPage,
  request: { readonly type: string },
): Promise<CommitResult> {
  const { data: action } = durablePageAction.safeParse(request);
  if (!action) {
    logger.warn("Rejected invalid durable renderer action", { actionType: request.type });
    return { success: false };
  }
  // No await separates this snapshot from the commit of a sign-in or a loaded set, so the tokens
  // that were compared are still the current ones.
  const state = getState().palvix;
  try {
    switch (action.type) {
      case PALVIX_LOGIN_SUCCEEDED:
        return commit(page, secureLoginSucceededCommit(state, action.payload));
      case PALVIX_ACCOUNTS_LOADED:
        return commit(page, secureAccountsLoadedCommit(state, action.payload));
      case PALVIX_ACCOUNT_DISCONNECTED:
        // The await keeps a rejection inside this try block. Returning the bare promise would let
        // it bypass the catch and reject the page's request.
        return await disconnect(page, action.payload);
      case PALVIX_LOGOUT:
        // Without an active user there is nothing to disconnect, so the plain logout is committed.
        // Otherwise it becomes a disconnect, and committedType tells the page which action took
        // place.
        if (!state.userHash) return commit(page, { type: PALVIX_LOGOUT });
        return await disconnect(page, { userHash: state.userHash });
    }
  } catch (error) {
    logger.error("Durable renderer action commit failed", {
      actionType: action.type,
      ...errorLogFields(error),
    });
    return { success: false };
  }
}

function commit(page: RequestingPage, action: DesktopAction | undefined): CommitResult {
  // An undefined action is how the functions that check tokens signal a refusal.
  if (!action) return { success: false };
  commitAccountAction(action, page);
  return { success: true, committedType: action.type };
}

/** Does not revoke the account's own session: the page asks for this when the service has already rejected it. */
async function disconnect(page: RequestingPage, payload: Disconnection): Promise<CommitResult> {
  // Both checks run before any work is stopped, so a refused request leaves the account's work
  // running. The second is also handed to the removal, because a new sign-in can arrive in the
  // meantime.
  assertAccountCanBeRemoved();
  assertNotSigningInAgain(payload.userHash);
  await withAccountWorkStopped(payload.userHash, () =>
    removeAccountLocally(page, payload, assertNotSigningInAgain),
  );
  return {
    success: true,
    committedType: PALVIX_ACCOUNT_DISCONNECTED,
    disconnectedUserHash: payload.userHash,
  };
}

/** The browser may answer between the rejection of the old session and the removal of the account. */
function assertNotSigningInAgain(userHash: string): void {
  // Reads the store at each call, since an earlier snapshot would miss a sign-in that has just
  // begun.
  const { palvix } = getState();
  const account = findAccount(palvix.accounts, userHash);
  if (account && isBeingReplaced(account, palvix)) throw new Error("The user is signing in again");
}

function secureLoginSucceededCommit(state: PalvixState, payload: z.infer<typeof signedIn>) {
  const credential = getMainOwnedAuthCredential(state, payload.userHash);
  // The access token must equal the held one exactly, which proves that the page is describing the
  // same session.
  if (!credential?.refreshToken || credential.accessToken !== payload.accessToken) return undefined;
  // The e-mail address and expiry come from the page, the refresh token from the main process.
  return { type: PALVIX_LOGIN_SUCCEEDED, payload: { ...payload, refreshToken: credential.refreshToken } };
}

/** Refuses the whole set if the page's view of any account is out of date. */
function secureAccountsLoadedCommit(state: PalvixState, payload: z.infer<typeof loadedAccounts>) {
  const accounts: StoredAccount[] = [];
  const refusals = { missingAuthorityCount: 0, accessTokenMismatchCount: 0 };
  for (const account of payload.accounts) {
    const held = getCredentialOfListedUser(state, account.userHash, payload.pendingLoginId);
    // Each account is either counted under one reason or accepted. A missing refresh token is
    // counted first, whatever the access token.
    if (!held?.refreshToken) refusals.missingAuthorityCount += 1;
    else if (account.accessToken && account.accessToken !== held.accessToken)
      refusals.accessTokenMismatchCount += 1;
    else accounts.push({ ...held, email: account.email });
  }
  // With three accounts and one mismatch, two are accepted, 2 differs from 3, and none is
  // committed.
  if (accounts.length === payload.accounts.length)
    return { type: PALVIX_ACCOUNTS_LOADED, payload: { accounts } };
  // Only counts are logged, which show why the set was refused without exposing hashes, addresses
  // or tokens.
  logger.warn("Rejected durable account-set commit", {
    accountCount: payload.accounts.length,
    ...refusals,
    ...countIdentityMatches(state, payload.accounts),
  });
  return undefined;
}
