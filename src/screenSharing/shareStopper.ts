import { createLogger } from "../logging/logger.shared.ts";
import { restartRenderer } from "../serverView/views/loading/hungRenderer.ts";
import { takeLeavingAttempt } from "../workspaceContents/pageConsent.ts";
import { isFormAnswer } from "../workspaceContents/pageState.ts";
import type { CaptureGrant } from "./captureGrant.ts";
import type { CaptureSession } from "./captureSession.ts";

const logger = createLogger("screen-sharing/overlay");

const SCREEN_SHARING_STOP_CHANNEL = "screen-sharing/stop";
/** How long a page has to confirm a stop, and to reload after a forced one. */
const SCREEN_SHARING_STOP_FALLBACK_DELAY = 1500;
const SCREEN_SHARING_STOP_FAILED_NOTICE_MS = 4000;

/** Whether a forced stop ends the capture even if the page wants to keep its document. */
type ForcedStopIntent = "fail-closed" | "user-quit";

/** Asks the capturing page to stop. A page that must not go on is reloaded, and then terminated. */
export class ShareStopper {
  readonly #session: CaptureSession;
  /** Ends the wait for the page's answer, or the notice that it did not stop. */
  #timer: NodeJS.Timeout | undefined;
  #isForcing = false;
  /** The pending stop may not end with the page still capturing. */
  #mustEnd = false;
  #detachForcedUnloadListener = () => {};

  constructor(session: CaptureSession) {
    this.#session = session;
    session.onGrantChange((change) => {
      if (change !== "purpose-changed") this.#enter("idle");
    });
  }

  /** With `forceOnFailure`, a page that does not confirm the stop in time is stopped by force. */
  requestStopActiveScreenShare({ forceOnFailure = false } = {}): void {
    const session = this.#session;
    const { grant } = session;
    if (!grant) {
      session.endGrant();
      return;
    }
    if (session.stopState === "pending") {
      if (forceOnFailure)
        this.forceStopSharingWorkspace(grant, "System boundary escalated an unconfirmed screen-share Stop.");
      return;
    }
    this.#enter("pending");
    this.#mustEnd = forceOnFailure;
    session.broadcastOverlayState();
    // Publishing can force the stop, if the pill cannot be created.
    if (this.#isForcing || session.grant !== grant) return;
    try {
      grant.frame.send(SCREEN_SHARING_STOP_CHANNEL);
    } catch (error) {
      logger.error("Failed to send screen sharing stop request:", error);
      if (forceOnFailure) {
        this.forceStopSharingWorkspace(
          grant,
          "Screen share Stop could not reach the sharing frame; reloading its workspace.",
        );
      } else this.#showStopFailedNotice();
      return;
    }
    this.#timer = setTimeout(
      () => this.#giveUpWaiting(grant, forceOnFailure),
      SCREEN_SHARING_STOP_FALLBACK_DELAY,
    ).unref();
  }

  #giveUpWaiting(grant: CaptureGrant, forceOnFailure: boolean): void {
    if (!grant.isAlive) this.#session.endGrant(grant);
    else if (forceOnFailure) {
      this.forceStopSharingWorkspace(
        grant,
        "Screen share Stop was not confirmed at a system boundary; reloading the sharing workspace.",
      );
    } else {
      logger.warn("Screen share Stop was not confirmed; re-enabling the native control.");
      this.#showStopFailedNotice();
    }
  }

  /** Lets the user try again, and says for a while that the last attempt has failed. */
  #showStopFailedNotice(): void {
    this.#enter("failed");
    this.#timer = setTimeout(() => {
      this.#enter("idle");
      this.#session.broadcastOverlayState();
    }, SCREEN_SHARING_STOP_FAILED_NOTICE_MS).unref();
    this.#session.broadcastOverlayState();
  }

  /** Reloads the capturing page, and terminates its process if that does not end the capture. */
  forceStopSharingWorkspace(
    grant: CaptureGrant,
    reason: string,
    intent: ForcedStopIntent = "fail-closed",
  ): void {
    const session = this.#session;
    if (session.grant !== grant) {
      session.endGrant(grant);
      return;
    }
    if (this.#isForcing) return;
    this.#enter("pending");
    this.#isForcing = true;
    this.#mustEnd = intent === "fail-closed";
    try {
      session.broadcastOverlayStateOrThrow();
    } catch (error) {
      logger.error("Failed to update screen sharing controls before teardown", error);
    }
    logger.warn(reason);
    this.#answerUnloadRefusal(grant, intent);
    this.#timer = setTimeout(() => this.#terminate(grant), SCREEN_SHARING_STOP_FALLBACK_DELAY).unref();
    const { owner } = grant;
    try {
      // The navigation ends the grant. A reload would send a form again.
      if (isFormAnswer(owner)) owner.loadURL(owner.getURL()).catch(() => {});
      else owner.reloadIgnoringCache();
    } catch (error) {
      logger.error("Failed to reload sharing workspace:", error);
    }
  }

  /** Handles 'will-prevent-unload' before `askBeforeLosingWork`, which would ask the user about this reload. */
  #answerUnloadRefusal({ owner }: CaptureGrant, intent: ForcedStopIntent): void {
    const onRefusal = (event: Electron.Event) => {
      takeLeavingAttempt(owner);
      if (intent === "fail-closed") {
        event.preventDefault();
        return;
      }
      logger.warn("Sharing workspace held on to unsaved work at quit; leaving its document alone.");
      clearTimeout(this.#timer);
    };
    owner.prependOnceListener("will-prevent-unload", onRefusal);
    this.#detachForcedUnloadListener = () => owner.removeListener("will-prevent-unload", onRefusal);
  }

  #terminate(grant: CaptureGrant): void {
    this.#detachForcedUnloadListener();
    if (!grant.isAlive) {
      this.#session.endGrant(grant);
      return;
    }
    logger.error("Sharing workspace did not reload; terminating its renderer to stop capture.");
    // 'render-process-gone' ends the grant.
    if (this.#session.isScreenSharingShutdownPending) grant.owner.forcefullyCrashRenderer();
    else restartRenderer(grant.owner);
  }

  /** Call after the computer has woken up, when the timers of a stop may be long overdue. */
  retryScreenSharingStopAfterResume({ forceOnFailure }: { readonly forceOnFailure: boolean }): void {
    if (this.#session.stopState !== "pending" || !this.#session.grant) return;
    // 'unlock-screen' can follow 'resume' at once, and must not weaken the stop that 'resume' has begun.
    const mustEnd = forceOnFailure || this.#mustEnd;
    this.#enter("idle");
    this.requestStopActiveScreenShare({ forceOnFailure: mustEnd });
  }

  #enter(state: CaptureSession["stopState"]): void {
    clearTimeout(this.#timer);
    this.#detachForcedUnloadListener();
    this.#isForcing = false;
    this.#mustEnd = false;
    this.#session.stopState = state;
  }
}
