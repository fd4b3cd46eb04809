import { BackgroundTimer } from "../lang/backgroundTimer.ts";
import { isTerminalActionActive } from "../lifecycle/terminalAction.ts";
import { isCallStarting } from "../workspaceContents/callIntents.ts";
import { isMeetingDisruptionRisk } from "../workspaceContents/disruptionRisk.ts";

export const DISRUPTIVE_UPDATE_PROMPT_RETRY_MS = 30_000;

/**
 * False during a meeting, a capture, a screen share or a transcription, and while a clip is unsaved. Also false while a
 * call starts, because its page does not get the microphone under a dialog.
 */
export function isDisruptiveUpdatePromptSafe(): boolean {
  return !isMeetingDisruptionRisk() && !isCallStarting();
}

/** Holds back one prompt that the user did not ask for, until it would interrupt nothing. */
export interface PromptGate {
  /** Replaces the prompt that is waiting. */
  show(prompt: () => void): void;
  /** Like `show`, but the prompt waits for at least 30 s. */
  showLater(prompt: () => void): void;
  clear(): void;
}

export function createDeferredPromptGate(stopped: AbortSignal): PromptGate {
  const retryTimer = new BackgroundTimer(stopped);
  let pending: (() => void) | undefined;

  function clear(): void {
    pending = undefined;
    retryTimer.cancel();
  }

  function showPending(): void {
    const prompt = pending;
    if (!isTerminalActionActive() && isDisruptiveUpdatePromptSafe()) {
      clear();
      prompt?.();
    } else if (!retryTimer.isArmed) {
      retryTimer.arm(DISRUPTIVE_UPDATE_PROMPT_RETRY_MS, showPending);
    }
  }

  return {
    show(prompt) {
      if (stopped.aborted) return;
      pending = prompt;
      showPending();
    },
    showLater(prompt) {
      pending = prompt;
      retryTimer.arm(DISRUPTIVE_UPDATE_PROMPT_RETRY_MS, showPending);
    },
    clear,
  };
}
