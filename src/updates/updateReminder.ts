import { BackgroundTimer } from "../lang/backgroundTimer.ts";
import { MS_PER_DAY, MS_PER_HOUR } from "../lang/time.shared.ts";
import {
  setUpdateReminderDeadline,
  setUpdateReminderNextAttemptAt,
  updateReminderDeadlineAtom,
  updateReminderNextAttemptAtAtom,
} from "../state/settings/updateSettings.shared.ts";
import { desktopStore } from "../store/store.shared.ts";
import type { UpdaterState } from "./updaterState.ts";

export const REMIND_UPDATE_RETRY_DELAY_MS = MS_PER_HOUR;
const MAX_UPDATE_REMINDER_RETENTION_MS = 30 * MS_PER_DAY;
/** `setTimeout` fires at once for a delay above 24 days. */
const MAX_TIMER_DELAY_MS = MS_PER_DAY;

export function clearPersistedReminderState(): void {
  setUpdateReminderDeadline(null);
  setUpdateReminderNextAttemptAt(null);
}

/** Returns null for a time that a changed clock or a damaged setting has put out of range. */
function normalizeReminderDeadline(time: number | null): number | null {
  if (time === null) return null;
  const remaining = time - Date.now();
  const isInRange =
    -MAX_UPDATE_REMINDER_RETENTION_MS < remaining && remaining <= MAX_UPDATE_REMINDER_RETENTION_MS;
  return isInRange ? time : null;
}

/**
 * "Remind me later": checks at the deadline, and then hourly for 30 days until a definite result clears the
 * reminder. It is saved, so it continues after a restart.
 */
export class UpdateReminder {
  readonly #state: UpdaterState;
  readonly #runCheck: () => Promise<unknown>;
  readonly #timer: BackgroundTimer;

  constructor(state: UpdaterState, runCheck: () => Promise<unknown>) {
    this.#state = state;
    this.#runCheck = runCheck;
    this.#timer = new BackgroundTimer(state.stopped);
  }

  get hasPendingReminder(): boolean {
    return desktopStore.get(updateReminderDeadlineAtom) !== null;
  }

  /** True while the next attempt lies in the future. */
  get isWaiting(): boolean {
    return (normalizeReminderDeadline(desktopStore.get(updateReminderNextAttemptAtAtom)) ?? 0) > Date.now();
  }

  /** Continues the reminder of the previous process, if there is a valid one. */
  restorePersistedReminderState(): void {
    const deadline = normalizeReminderDeadline(desktopStore.get(updateReminderDeadlineAtom));
    if (deadline === null) {
      this.clearUpdateReminder();
      return;
    }
    const next = normalizeReminderDeadline(desktopStore.get(updateReminderNextAttemptAtAtom)) ?? deadline;
    const isWithinWindow = deadline <= next && next <= deadline + MAX_UPDATE_REMINDER_RETENTION_MS;
    this.#scheduleUpdateReminder(deadline, isWithinWindow ? next : deadline);
  }

  schedule(delayMs: number): void {
    const deadline = Date.now() + delayMs;
    setUpdateReminderDeadline(deadline);
    this.#scheduleUpdateReminder(deadline, deadline);
  }

  clearUpdateReminder(): void {
    this.#timer.cancel();
    clearPersistedReminderState();
  }

  #scheduleUpdateReminder(deadline: number, nextAttemptAt: number): void {
    this.#timer.cancel();
    setUpdateReminderNextAttemptAt(nextAttemptAt);
    if (this.#state.isUpdaterUnavailable()) return;
    const remaining = Math.max(0, nextAttemptAt - Date.now());
    if (Date.now() > deadline + MAX_UPDATE_REMINDER_RETENTION_MS) {
      this.clearUpdateReminder();
    } else if (remaining > MAX_TIMER_DELAY_MS) {
      this.#timer.arm(MAX_TIMER_DELAY_MS, () => this.#scheduleUpdateReminder(deadline, nextAttemptAt));
    } else {
      this.#timer.arm(remaining, () => void this.#attempt(deadline, nextAttemptAt));
    }
  }

  async #attempt(deadline: number, attemptAt: number): Promise<void> {
    await this.#runCheck();
    const isUnchanged =
      desktopStore.get(updateReminderDeadlineAtom) === deadline &&
      desktopStore.get(updateReminderNextAttemptAtAtom) === attemptAt;
    if (isUnchanged && !this.#state.isUpdaterUnavailable()) {
      this.#scheduleUpdateReminder(deadline, Date.now() + REMIND_UPDATE_RETRY_DELAY_MS);
    }
  }
}
