import type { DesktopIpcResult } from "../../ipc/contracts.shared.ts";
import { withPromiseTimeout } from "../../lang/time.shared.ts";
import type { Undo } from "../../lang/undo.shared.ts";
import { createLogger, errorLogFields } from "../../logging/logger.shared.ts";
import { getZorbelAuthRootDomainForProductRoot } from "../../servers/serviceHosts.shared.ts";
import { waitForClosingPages } from "../../serverView/views/unmount.ts";
import { assertAccountCanBeRemoved } from "../../state/accountActions.ts";
import { hasUnreadableSignIns } from "../../state/database/stateRow.ts";
import { PALVIX_LOGOUT_ALL } from "../../store/actions.shared.ts";
import { getState } from "../../store/store.shared.ts";
import { getKnownOnboardingUserHashes } from "../onboarding/onboardingPartitions.ts";
import { clearWorkspaceOnboardingSession } from "../onboarding/onboardingView.ts";
import { clearAllWorkspaceSessions } from "../partitions/storage/clearPartitions.ts";
import { cancelPendingPalvixOAuth } from "../signIn/browserSignIn.ts";
import type { RequestingPage } from "../tokens/accountCommit.ts";
import { queueAndDrainPalvixRevocations, type RevocationResult } from "../tokens/revocationQueue.ts";
import { forgetRotatedAccessToken } from "../tokens/rotatedAccessTokens.ts";
import {
  getCredentialsForRevocation,
  isBeingReplaced,
  readQueuedSignOuts,
  sessionsToRevoke,
} from "../tokens/sessionRevocation.ts";
import {
  commitSignOut,
  type Disconnection,
  removeAccountLocally,
  withAccountWorkStopped,
} from "./accountRemoval.ts";
import { cancelPendingLogin } from "./pendingLogin.ts";

const logger = createLogger("palvix/ipc");

const HELD_MEETING_CLOSE_BEFORE_SIGN_OUT_TIMEOUT_MS = 5000;

type SignOutResult = DesktopIpcResult<"palvix/logout-all">;

/** Ends what runs for these accounts, or for any account if `userHashes` is undefined. */
export type SignOutPreparation = (userHashes: readonly string[] | undefined) => Promise<void> | void;

const preparations = new Set<SignOutPreparation>();

/** `prepare` is awaited for a few seconds at the start of each sign-out, while the tokens are still valid. */
export function prepareForSignOut(prepare: SignOutPreparation): Undo {
  preparations.add(prepare);
  return () => void preparations.delete(prepare);
}

/**
 * Signs one account out at the service and on this computer. The account leaves the state last, so that a
 * failure never leaves a session on disk that no listed account owns.
 */
export async function disconnectAccount(
  page: RequestingPage,
  request: Disconnection,
): Promise<SignOutResult> {
  const { userHash } = request;
  assertAccountCanBeRemoved();
  return withAccountWorkStopped(userHash, async () => {
    cancelPendingPalvixOAuth("Zorbel account disconnect started.");
    // Removing the account would drop its pending login, but not clear the partitions seeded for its linked accounts.
    const { pendingLogin } = getState().palvix;
    if (pendingLogin?.userHash === userHash) cancelPendingLogin(pendingLogin.pendingLoginId);
    await closeHeldMeetingBeforeRevocation([userHash]);
    const remoteRevocation = await revokeSessions(userHash);
    await removeAccountLocally(page, request);
    return { success: true, remoteRevocation };
  });
}

/** Works without the credential store and the revocation queue, so that the user can always sign out. */
export function logoutAllAccounts(page: RequestingPage): Promise<SignOutResult> {
  return withAccountWorkStopped(undefined, async () => {
    cancelPendingPalvixOAuth("Signed out of all Zorbel accounts.");
    await closeHeldMeetingBeforeRevocation(undefined);
    const remoteRevocation = await revokeAllSessions();
    await Promise.all([
      clearAllWorkspaceSessions(),
      clearWorkspaceOnboardingSession(getKnownOnboardingUserHashes()),
    ]);
    commitSignOut({ type: PALVIX_LOGOUT_ALL }, page);
    forgetRotatedAccessToken();
    return { success: true, remoteRevocation };
  });
}

/**
 * A sign-out queues its revocation before it removes the account. If the process died in between, the
 * account or pending login would look signed in until the queue ends its session. If the user is already
 * signing in again, the account stays until the new sign-in replaces it.
 */
export async function finishInterruptedSignOuts(): Promise<void> {
  const { palvix } = getState();
  const held = getCredentialsForRevocation(palvix).filter((account) => !isBeingReplaced(account, palvix));
  if (held.length === 0) return;
  for (const userHash of new Set(held.filter(readQueuedSignOuts()).map((session) => session.userHash))) {
    logger.info("Finishing an interrupted sign-out");
    await withAccountWorkStopped(userHash, () => removeAccountLocally(undefined, { userHash })).catch(
      (error) => logger.warn("Could not finish an interrupted sign-out", errorLogFields(error)),
    );
  }
}

async function closeHeldMeetingBeforeRevocation(userHashes: readonly string[] | undefined): Promise<void> {
  try {
    await withPromiseTimeout(
      // The root page has just closed the workspaces, whose pages can only save while the session is valid.
      Promise.all([waitForClosingPages(), ...[...preparations].map(async (prepare) => prepare(userHashes))]),
      HELD_MEETING_CLOSE_BEFORE_SIGN_OUT_TIMEOUT_MS,
      "Closing the held meeting timed out",
    );
  } catch (error) {
    logger.warn("Could not close the held meeting before sign-out", errorLogFields(error));
  }
}

async function revokeSessions(userHash?: string): Promise<RevocationResult["state"]> {
  const { palvix } = getState();
  const { all, own } = sessionsToRevoke.onSignOut(palvix, userHash);
  const authRoot = getZorbelAuthRootDomainForProductRoot(palvix.rootDomain);
  // The service refuses to end the others if they have ended before, which the user need not hear about.
  return (await queueAndDrainPalvixRevocations(all, authRoot, own)).state;
}

/** "credential-rejected" makes the page tell the user that the server session is still active. */
async function revokeAllSessions(): Promise<RevocationResult["state"]> {
  try {
    const state = await revokeSessions();
    return hasUnreadableSignIns() ? "credential-rejected" : state;
  } catch (error) {
    logger.warn("Could not queue the session revocations; signing out here only", errorLogFields(error));
    return "credential-rejected";
  }
}
