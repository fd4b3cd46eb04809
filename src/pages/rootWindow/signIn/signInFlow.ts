import { t } from "../../../i18n/translate.shared.ts";
import { createRandomId } from "../../../lang/randomId.shared.ts";
import { sleep } from "../../../lang/time.shared.ts";
import { combineUndos, type Undo } from "../../../lang/undo.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { PRODUCTION_ROOT } from "../../../palvixProtocol/serviceHostNames.shared.ts";
import type { Server } from "../../../servers/server.shared.ts";
import { getServerId } from "../../../servers/serverIdentity.shared.ts";
import { findAccount } from "../../../store/accounts/accountList.shared.ts";
import {
  PALVIX_LOGIN_FAILED,
  PALVIX_LOGIN_REQUESTED,
  PALVIX_LOGIN_SURFACE_NOTICE,
} from "../../../store/actions.shared.ts";
import type { RootState } from "../../../store/rootState.shared.ts";
import { desktopStore, getState, select, watch } from "../../../store/store.shared.ts";
import { invokeMain } from "../../kit/invokeMain.ts";
import { pageDispatch, selectWorkspace } from "../pageDispatch.ts";
import { type CompleteLogin, loginFlowActiveAtom } from "./loginCompletion.ts";
import { pauseWorkspaceNetwork, resumeWorkspaceNetwork } from "./networkPause.ts";
import { createScreenState } from "./screenState.ts";
import { describeError, describeErrorText, isCancellation } from "./signInErrorTexts.ts";
import { getReconnectName, isAddingAccountAtom, reconnectTargetAtom } from "./signInTargets.ts";

const logger = createLogger("ui/LoginView");

const SIGN_IN_STALL_MS = 45_000;

export type Provider = "zorbel" | "apple" | "google" | "microsoft";

export interface SignInState {
  readonly pendingProvider?: Provider;
  /** True once the main process has reported that the sign-in continues in the browser. */
  readonly handoffNoticeReceived?: boolean;
  readonly isStalled?: boolean;
  readonly copyResult?: "copied" | "unavailable";
  readonly shownError?: string;
  readonly mismatchText?: string;
}

interface Attempt {
  readonly provider: Provider;
  /** Identifies this attempt's pause of the workspaces' network to the main process. */
  readonly suspensionOwner: string;
  tokensReceived: boolean;
}

export const selectRootDomain = ({ palvix }: RootState) => palvix.rootDomain || PRODUCTION_ROOT;

/** Drives the sign-in screen's browser sign-ins, one at a time. */
export class SignInFlow {
  readonly state = createScreenState<SignInState>({});
  readonly #completeLogin: CompleteLogin;
  #attempt: Attempt | undefined;
  /** The attempt that `restart` is waiting to repeat. Any other action clears it. */
  #retryMarker: Attempt | undefined;
  #stallTimer: ReturnType<typeof setTimeout> | undefined;
  #isShown = false;

  constructor(completeLogin: CompleteLogin) {
    this.#completeLogin = completeLogin;
  }

  get isPending(): boolean {
    return this.#attempt !== undefined;
  }

  /** Called when the screen appears. The undo cancels a sign-in that is still waiting for the browser. */
  show(): Undo {
    this.#isShown = true;
    return combineUndos(
      () => this.#leave(),
      desktopIpc.on(PALVIX_LOGIN_SURFACE_NOTICE, () => this.state.update({ handoffNoticeReceived: true })),
      watch(
        ({ palvix }) => palvix.error,
        (error) => {
          if (!error) return;
          const text = describeErrorText(error, "login.error.signInFailed");
          this.state.update({ shownError: isCancellation(error) ? undefined : text });
        },
      ),
    );
  }

  #leave(): void {
    if (!this.#attempt?.tokensReceived) void this.cancel();
    desktopStore.set(loginFlowActiveAtom, false);
    this.#isShown = false;
  }

  async start(provider: Provider): Promise<void> {
    if (!navigator.onLine || getState().palvix.isLoading || this.#attempt) return;
    const attempt: Attempt = { provider, suspensionOwner: createRandomId(), tokensReceived: false };
    const isCurrent = () => this.#attempt === attempt;
    this.dropRetry();
    pageDispatch({ type: PALVIX_LOGIN_REQUESTED });
    this.#setAttempt(attempt);
    this.state.update({ shownError: undefined, mismatchText: undefined, copyResult: undefined });

    let isPaused = false;
    let hasOutcome = false;
    try {
      const target = desktopStore.get(reconnectTargetAtom);
      // The account's other workspaces stay in use. They are paused once their sessions are about to be replaced.
      await pauseWorkspaceNetwork(attempt.suspensionOwner, target?.partition ? [target.partition] : []);
      isPaused = true;
      if (isCurrent()) hasOutcome = await this.#signIn(attempt, target);
    } catch (error) {
      hasOutcome = true;
      if (isCurrent()) this.#showFailure(error);
    }
    if (isPaused) {
      await resumeWorkspaceNetwork(attempt.suspensionOwner).catch((error) =>
        logger.warn("Failed to resume workspace network after sign-in:", error),
      );
    }
    if (!isCurrent()) return;
    this.#setAttempt(undefined);
    if (!hasOutcome) endLoading();
  }

  /** Resolves to true if the session was committed. */
  async #signIn(attempt: Attempt, target: Server | undefined): Promise<boolean> {
    const isStale = () => this.#attempt !== attempt;
    const session = await invokeMain("palvix/oauth-auth", select(selectRootDomain), attempt.provider);
    if (isStale()) return false;
    attempt.tokensReceived = true;

    const isOtherAccount = target?.accountUserHash && target.accountUserHash !== session.userHash;
    // The set-up screen of an account without a workspace would hide that the wrong one was picked.
    if (isOtherAccount) desktopStore.set(isAddingAccountAtom, true);
    const isTakenOver = await this.#completeLogin(session, {
      isStale,
      networkSuspensionOwner: attempt.suspensionOwner,
      selectWorkspace: !isOtherAccount,
    });
    if (!isTakenOver || !isOtherAccount) return isTakenOver;

    if (isSignedInAgain(target)) {
      // Its account is linked to the one that the user picked.
      if (this.#isShown) selectWorkspace(getServerId(target));
    } else {
      // The code exchange returns no email address. The commit has stored the one from the account list.
      const email = session.email ?? findAccount(getState().palvix.accounts, session.userHash)?.email;
      this.state.update({ mismatchText: describeMismatch(target, email) });
    }
    return true;
  }

  #showFailure(error: unknown): void {
    if (isCancellation(error)) {
      endLoading();
      return;
    }
    logger.error("Zorbel sign-in failed:", error);
    const shownError = describeError(error, "login.error.signInFailed");
    this.state.update({ shownError });
    endLoading(shownError);
  }

  #setAttempt(attempt: Attempt | undefined): void {
    this.#attempt = attempt;
    clearTimeout(this.#stallTimer);
    if (attempt)
      this.#stallTimer = setTimeout(() => this.state.update({ isStalled: true }), SIGN_IN_STALL_MS);
    this.state.update({ pendingProvider: attempt?.provider, handoffNoticeReceived: false, isStalled: false });
    // An attempt can outlive its screen, and by then the flag may belong to a newer one.
    if (this.#isShown) desktopStore.set(loginFlowActiveAtom, attempt !== undefined);
  }

  /** Stops a `restart` that is under way. */
  dropRetry(): void {
    this.#retryMarker = undefined;
  }

  /** Also clears the error that the store holds, which the next sign-in screen would show again. */
  async cancel(): Promise<void> {
    this.dropRetry();
    if (this.#attempt) await this.#abandonAttempt();
    else endLoading();
  }

  async #abandonAttempt(): Promise<void> {
    this.#setAttempt(undefined);
    this.state.update({ shownError: undefined });
    endLoading();
    await invokeMain("palvix/oauth-auth-cancel").catch((error) =>
      logger.warn("Failed to cancel pending Zorbel sign-in:", error),
    );
  }

  /** Cancels the pending sign-in and starts another with the same provider. */
  async restart(): Promise<void> {
    const attempt = this.#attempt;
    if (!attempt) return;
    this.#retryMarker = attempt;
    await this.#abandonAttempt();
    // Lets the cancelled attempt release its network pause before the next one takes it.
    await sleep(0);
    if (this.#retryMarker === attempt) await this.start(attempt.provider);
  }

  async copyLink(): Promise<void> {
    const attempt = this.#attempt;
    let isCopied = false;
    try {
      isCopied = (await invokeMain("palvix/oauth-copy-sign-in-link")).success;
    } catch (error) {
      logger.warn("Failed to copy the sign-in link:", error);
    }
    if (this.#attempt === attempt) this.state.update({ copyResult: isCopied ? "copied" : "unavailable" });
  }

  goBackTo(serverId: string): void {
    void this.cancel();
    selectWorkspace(serverId);
  }

  /** Returns to the set-up screen, on which the user chose "Add Another Account". */
  goBackToSetup(): void {
    void this.cancel();
    desktopStore.set(isAddingAccountAtom, false);
  }
}

/** Ends the store's loading state. An empty `error` shows nothing. */
function endLoading(error = ""): void {
  pageDispatch({ type: PALVIX_LOGIN_FAILED, payload: { error } });
}

function isSignedInAgain(target: Server): boolean {
  return getState().servers.some(
    (server) => getServerId(server) === getServerId(target) && server.userLoggedIn === true,
  );
}

function describeMismatch(target: Server, signedInAs: string | undefined): string {
  const workspace = getReconnectName(target);
  const expected = target.accountEmail?.trim();
  return signedInAs && expected
    ? t("login.reconnectMismatch", { expected, signedInAs, workspace })
    : t("login.reconnectMismatchOtherAccount", { workspace });
}
