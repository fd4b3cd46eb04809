import { createLogger } from "../../../logging/logger.shared.ts";
import { getRemainingTokenMs } from "../../../palvix/api/serviceTime.ts";
import { select } from "../../../store/store.shared.ts";
import { isWorkspaceIdentityCurrent } from "../../api/currentWorkspace.ts";
import { areWorkspaceIdentitiesEqual, type WorkspaceIdentity } from "../../api/workspaceIdentity.ts";
import { getMeetingCloseKey, type MeetingCloseContext, type MeetingCloser } from "./meetingCloser.ts";

const logger = createLogger("external-meeting");

/** The open card about a failed take. On it, the user can continue the meeting that is held. */
interface FailureCard {
  dismiss(): void;
}

/**
 * Keeps the meeting of an interrupted take live, so that "Try again" can continue in it. Closes it once that
 * chance has passed.
 */
export class HeldMeeting {
  readonly #closer: MeetingCloser;
  #heldOwnMeeting: MeetingCloseContext | undefined;
  heldMeetingFailureCard: FailureCard | undefined;

  constructor(closer: MeetingCloser) {
    this.#closer = closer;
  }

  /** Replaces the meeting that was held before, which is then closed. */
  holdOwnMeetingForRetry(context: MeetingCloseContext): void {
    if (this.#heldOwnMeeting && getMeetingCloseKey(this.#heldOwnMeeting) !== getMeetingCloseKey(context)) {
      void this.releaseHeldOwnMeeting("superseded-by-another-hold");
    }
    logger.debug("Keeping the interrupted meeting live for Try again");
    this.#heldOwnMeeting = context;
  }

  /** Hands the meeting to a new take. Returns false if another meeting, or none, is held. */
  adoptHeldOwnMeeting(meetingHash: string, identity: WorkspaceIdentity): boolean {
    const held = this.#heldOwnMeeting;
    if (held?.meetingHash !== meetingHash || !areWorkspaceIdentitiesEqual(held.workspaceIdentity, identity)) {
      return false;
    }
    this.#heldOwnMeeting = undefined;
    logger.debug("Retry adopted the interrupted meeting");
    return true;
  }

  /** Closes the held meeting. Never rejects. */
  async releaseHeldOwnMeeting(reason: string): Promise<void> {
    const held = this.#heldOwnMeeting;
    if (!held) return;
    this.#heldOwnMeeting = undefined;
    logger.debug("Closing the interrupted meeting", { reason });
    try {
      await this.#closer.closeMeetingOnBackend(held);
    } catch (error) {
      logger.error("Failed to close the interrupted meeting:", error);
    }
  }

  /** Closes the held meeting if it belongs to one of these accounts, or to any without a list. Never rejects. */
  async closeHeldMeetingForAccounts(accountUserHashes?: readonly string[]): Promise<void> {
    const userHash = this.#heldOwnMeeting?.workspaceIdentity.accountUserHash;
    if (!userHash || (accountUserHashes && !accountUserHashes.includes(userHash))) return;
    const released = this.releaseHeldOwnMeeting("account-signing-out");
    this.dismissHeldMeetingFailureCard();
    await released;
  }

  /** Returns undefined without a held meeting. */
  isHeldOwnMeetingWorkspaceCurrent(): boolean | undefined {
    return this.#heldOwnMeeting && isWorkspaceIdentityCurrent(this.#heldOwnMeeting.workspaceIdentity);
  }

  /** Closes the held meeting if its workspace has gone, as long as there is a credential to do it with. */
  releaseHeldOwnMeetingOfRemovedWorkspace(): void {
    if (!this.#heldOwnMeeting || this.isHeldOwnMeetingWorkspaceCurrent()) return;
    const { accessToken, workspaceIdentity } = this.#heldOwnMeeting;
    const { accountUserHash } = workspaceIdentity;
    const isSignedIn = select(
      ({ palvix }) =>
        palvix.userHash === accountUserHash ||
        palvix.accounts.some(({ userHash }) => userHash === accountUserHash),
    );
    const isExpired = (getRemainingTokenMs(accessToken) ?? Number.POSITIVE_INFINITY) <= 0;
    if (isSignedIn || !isExpired) {
      void this.releaseHeldOwnMeeting("workspace-identity-changed");
    } else {
      this.#heldOwnMeeting = undefined;
      logger.debug("Dropped the interrupted meeting: its account left and its credential expired");
    }
    this.dismissHeldMeetingFailureCard();
  }

  dismissHeldMeetingFailureCard(): void {
    const card = this.heldMeetingFailureCard;
    this.heldMeetingFailureCard = undefined;
    card?.dismiss();
  }
}
