import type { WebContents, WebFrameMain } from "electron";
import { copyFrameIdentity, isMainFrame } from "../../ipc/pageSecurity.ts";

export type CaptureFailureReason = "permission-recovery-cancelled" | "stale-permission-recovery-cancelled";

interface Outcome {
  readonly frame: ReturnType<typeof copyFrameIdentity>;
  isSystemAudioDeclined: boolean;
  failureReason: CaptureFailureReason | null;
}

/**
 * The result of each page's last capture request. A page cannot learn this from `getDisplayMedia`, but may
 * ask for it once, to explain it to the user.
 */
export class CaptureOutcomes {
  readonly #outcomes = new WeakMap<WebContents, Outcome>();

  /** Call for each new request, which replaces what is known of the last one. */
  resetSystemAudioSelection(contents: WebContents, frame: WebFrameMain): void {
    const outcome = { isSystemAudioDeclined: false, failureReason: null };
    this.#outcomes.set(contents, { ...outcome, frame: copyFrameIdentity(frame) });
  }

  markSystemAudioDeclined(contents: WebContents): void {
    const outcome = this.#outcomes.get(contents);
    if (outcome) outcome.isSystemAudioDeclined = true;
  }

  rememberScreenCaptureFailure(contents: WebContents, reason: CaptureFailureReason): void {
    const outcome = this.#outcomes.get(contents);
    if (outcome) outcome.failureReason = reason;
  }

  consumeSystemAudioDeclined(contents: WebContents): boolean {
    const outcome = this.#find(contents);
    const isDeclined = outcome?.isSystemAudioDeclined ?? false;
    if (outcome) outcome.isSystemAudioDeclined = false;
    return isDeclined;
  }

  consumeScreenCaptureFailureReason(contents: WebContents): CaptureFailureReason | null {
    const outcome = this.#find(contents);
    const reason = outcome?.failureReason ?? null;
    if (outcome) outcome.failureReason = null;
    return reason;
  }

  /** The page's next document must not receive the outcome of this one. */
  #find(contents: WebContents): Outcome | undefined {
    const outcome = this.#outcomes.get(contents);
    return outcome && isMainFrame(outcome.frame, contents) ? outcome : undefined;
  }
}
