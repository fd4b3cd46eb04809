/*
 * Lets an account without a workspace create one, in a page hosted by the main process or in the
 * browser, and looks for the result by syncing. Opening a page starts a request, whose progress
 * then arrives as messages that move the hosted status on. A time-out, a failure or a hand-over
 * closes the page and drops the request. `show` must have run for these messages to be received,
 * and its undo ends the page with the screen.
 */
import type { DesktopIpcArgs } from "../../../ipc/contracts.shared.ts";
import { combineUndos, type Undo } from "../../../lang/undo.shared.ts";
import { isRecord } from "../../../lang/values.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import { isDefinitiveAccountRejection } from "../../../palvix/api/apiErrors.shared.ts";
import { PALVIX_WORKSPACE_ONBOARDING_STATE } from "../../../store/actions.shared.ts";
import { invokeMain } from "../../kit/invokeMain.ts";
import { listenToWindow } from "../../kit/windowEvents.ts";
import { resolveAuthSession } from "../workspaceSync/accountCalls.ts";
import type { SyncWorkspaces } from "../workspaceSync/workspaceSync.ts";
import { createScreenState } from "./screenState.ts";

const logger = createLogger("ui/WorkspaceOnboardingView");

const WORKSPACE_CHECK_INTERVAL_MS = 30_000;
/** How long the main process may take to report each step of loading the hosted page. */
const HOSTED_REPORT_TIMEOUT_MS = 20_000;

type Lane = DesktopIpcArgs<"palvix/start-workspace-onboarding">[0]["page"];
type HostedStatus = "idle" | "starting" | "loading" | "ready" | "failed";

export interface SetupState {
  readonly hostedStatus: HostedStatus;
  /** The hosted page that was last requested. */
  readonly lane: Lane;
  /**
   * Set before the browser has answered, and taken back if it does not open.
   */
  readonly didFallBackToBrowser: boolean;
  /**
   * Follows the checks made by `refresh`. The periodic ones leave it alone, so they cause no
   * flicker on the screen.
   */
  readonly workspaceCheck: "idle" | "checking" | "empty" | "failed";
}

/** Drives the set-up screen of one account: its hosted pages and its checks for a workspace. */
export class WorkspaceSetup {
  readonly state = createScreenState<SetupState>({
    hostedStatus: "idle",
    lane: "create-workspace",
    didFallBackToBrowser: false,
    workspaceCheck: "idle",
  });
  readonly #userHash: string;
  readonly #syncWorkspaces: SyncWorkspaces;
  /** Identifies the running request for a hosted page, so that late answers to an older one are ignored. */
  #request: symbol | undefined;
  #reportTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(userHash: string, syncWorkspaces: SyncWorkspaces) {
    this.#userHash = userHash;
    this.#syncWorkspaces = syncWorkspaces;
  }

  /** Called when the screen appears. The undo closes the hosted page, which must not outlive the screen. */
  show(): Undo {
    return combineUndos(
      () => this.closeHostedPage(),
      desktopIpc.on(PALVIX_WORKSPACE_ONBOARDING_STATE, (message) => this.#receive(message)),
    );
  }

  /**
   * Asks for the page and, if the session was not ready, asks once more after resolving it. A
   * second "SESSION_NOT_READY" is treated like any other refusal, so there are at most two starts.
   */
  async openHostedPage(lane: Lane): Promise<void> {
    if (!navigator.onLine || !this.#userHash) return;
    // A symbol is unique even when the same page is requested twice, which a comparison of lanes
    // could not tell apart.
    const request = Symbol(lane);
    const isCurrent = () => this.#request === request;
    this.#request = request;
    this.state.update({ lane, didFallBackToBrowser: false, workspaceCheck: "idle" });
    this.#setStatus("starting");

    let result = await startHostedPage(lane);
    if (isCurrent() && result.code === "SESSION_NOT_READY") {
      const recovery = await this.#recoverSession(isCurrent);
      if (recovery === "stop") return;
      // After "fail" the first refusal stays in `result`, and the code below turns it into the
      // failed status.
      if (recovery === "retry") result = await startHostedPage(lane);
    }
    // An accepted start leaves the status alone, because the main process reports the progress in
    // messages of its own.
    if (!isCurrent() || result.ok) return;
    const hasWorkspace = result.code === "WORKSPACE_AVAILABLE";
    if (!hasWorkspace) logger.info("[WorkspaceOnboarding] In-app hosted page is unavailable:", result.code);
    this.#setStatus(hasWorkspace ? "idle" : "failed");
  }

  /**
   * "retry" means that the session was resolved, and "fail" that this could not be determined, for
   * example on a 503. "stop" means that nothing is left to do, because the request was dropped or
   * the account's session has ended.
   */
  async #recoverSession(isCurrent: () => boolean): Promise<"retry" | "stop" | "fail"> {
    try {
      await resolveAuthSession(undefined, this.#userHash);
      return isCurrent() ? "retry" : "stop";
    } catch (error) {
      if (!isCurrent()) return "stop";
      if (!isDefinitiveAccountRejection(error)) {
        logger.warn("[WorkspaceOnboarding] Could not resolve session:", error);
        return "fail";
      }
      logger.info("[WorkspaceOnboarding] Account session ended; disconnecting");
      // Comes before the sync so that the report timer is stopped and cannot turn an ended session
      // into a failed page.
      this.#setStatus("idle");
      // The sync gets the same rejection, and disconnects the account.
      await this.#syncWorkspaces();
      return "stop";
    }
  }

  /**
   * Messages do not say which request they belong to. Those that arrive after a close are dropped
   * because no request is set.
   */
  #receive(message: unknown): void {
    if (!this.#request || !isRecord(message)) return;
    const { status, reason } = message;
    if (status === "loading" || status === "ready") {
      this.#setStatus(status);
    } else if (status === "failed") {
      logger.warn("[WorkspaceOnboarding] Hosted onboarding failed:", reason);
      this.closeHostedPage("failed");
    } else if (status === "handed-over") {
      this.closeHostedPage();
      void this.#syncWorkspaces();
    }
  }

  /**
   * A changed status replaces the timer, so "loading" gets its own 20 s after "starting". A
   * repeated status returns first and does not extend the time.
   */
  #setStatus(hostedStatus: HostedStatus): void {
    if (hostedStatus === this.state.get().hostedStatus) return;
    this.state.update({ hostedStatus });
    clearTimeout(this.#reportTimer);
    if (hostedStatus !== "starting" && hostedStatus !== "loading") return;
    this.#reportTimer = setTimeout(() => {
      logger.warn("[WorkspaceOnboarding] Hosted page did not report back in time:", hostedStatus);
      this.closeHostedPage("failed");
    }, HOSTED_REPORT_TIMEOUT_MS);
  }

  /**
   * Clears the request before anything else, so that a pending start or a late report can no
   * longer change the status. The stop is sent without waiting for its answer.
   */
  closeHostedPage(outcome: "idle" | "failed" = "idle"): void {
    this.#request = undefined;
    invokeMain("palvix/stop-workspace-onboarding").catch((error) =>
      logger.warn("[WorkspaceOnboarding] Could not stop the view:", error),
    );
    this.#setStatus(outcome);
  }

  async continueInBrowser(): Promise<void> {
    this.state.update({ didFallBackToBrowser: true });
    try {
      const page = this.state.get().lane;
      if ((await invokeMain("palvix/open-workspace-onboarding", { page })).success) return;
    } catch (error) {
      logger.error("[WorkspaceOnboarding] Could not open the browser:", error);
    }
    // Reached both when the main process reports no success and when the call itself was rejected.
    this.state.update({ didFallBackToBrowser: false });
    logger.warn("[WorkspaceOnboarding] The browser refused to open");
  }

  async refresh(): Promise<void> {
    this.state.update({ workspaceCheck: "checking" });
    // The sync is awaited before `update` reads the state, so changes made to other fields in the
    // meantime are kept.
    this.state.update({ workspaceCheck: (await this.#syncWorkspaces()) ? "empty" : "failed" });
  }

  /** Looks for a workspace that was created in the browser, or that the account was added to. */
  checkPeriodically(): Undo {
    const check = () => {
      if (navigator.onLine && document.visibilityState === "visible") void this.#syncWorkspaces();
    };
    // The interval first fires after 30 s, so the first check is made directly.
    check();
    const timer = setInterval(check, WORKSPACE_CHECK_INTERVAL_MS);
    return combineUndos(
      () => clearInterval(timer),
      listenToWindow("focus", check),
      listenToWindow("online", check),
    );
  }
}

/**
 * Turns a rejected call into an ordinary refusal, so that `openHostedPage` has a single kind of
 * result to handle and its status cannot be left at "starting" by an exception.
 */
async function startHostedPage(page: Lane): Promise<{ readonly ok: boolean; readonly code?: string }> {
  try {
    return await invokeMain("palvix/start-workspace-onboarding", { page });
  } catch (error) {
    logger.warn("[WorkspaceOnboarding] Could not start the view:", error);
    return { ok: false, code: "HANDOFF_FAILED" };
  }
}
