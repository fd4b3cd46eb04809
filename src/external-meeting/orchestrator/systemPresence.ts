/*
 * Turns the power events of the OS into calls of `onAway` and `onBack`. Sleep and locks set the
 * away state; waking up clears it only if the session is not locked. While it waits for an unlock,
 * a timer also checks the session, so a missed event delays the return by about 30 seconds at
 * most.
 */
import { powerMonitor } from "electron";
import { runEvery } from "../../lang/backgroundTimer.ts";
import { listenTo } from "../../lang/listenTo.ts";
import { combineUndos, type Undo } from "../../lang/undo.shared.ts";
import { isSystemSessionLocked } from "../../platform/sessionLock.ts";
import type { SystemInterruption } from "./take/stopReasons.ts";

const LOCK_RECHECK_INTERVAL_MS = 30_000;

interface SystemPresenceOptions {
  readonly onAway: (reason: SystemInterruption) => void;
  readonly onBack: () => void;
  readonly onUserActive: () => void;
}

/** Knows whether the computer is asleep or locked, also if the OS does not report the unlock. */
export class SystemPresence {
  readonly #options: SystemPresenceOptions;
  #isAway = false;
  #recheck: AbortController | undefined;

  constructor(options: SystemPresenceOptions) {
    this.#options = options;
  }

  get isAway(): boolean {
    return this.#isAway;
  }

  start(): Undo {
    // A session that is locked from the beginning counts as away without a call of `onAway`, so
    // `onBack` can come first.
    if (isSystemSessionLocked()) this.#waitForUnlock();
    const power = listenTo(powerMonitor);
    power.on("suspend", () => this.#leave("system-suspend"));
    power.on("lock-screen", () => this.#leave("system-lock"));
    power.on("resume", () => {
      if (isSystemSessionLocked()) this.#waitForUnlock();
      else this.#return();
    });
    power.on("unlock-screen", () => this.#return());
    power.on("user-did-become-active", () => {
      if (this.#isAway && !isSystemSessionLocked()) this.#return();
      else this.#options.onUserActive();
    });
    return combineUndos(power.stop, () => this.#recheck?.abort());
  }

  #leave(reason: SystemInterruption): void {
    this.#isAway = true;
    if (reason === "system-lock") this.#waitForUnlock();
    this.#options.onAway(reason);
  }

  #return(): void {
    this.#isAway = false;
    this.#recheck?.abort();
    this.#options.onBack();
  }

  #waitForUnlock(): void {
    this.#isAway = true;
    // The previous timer is aborted first, because a lock and a wake-up can both get here and only
    // one timer may run.
    this.#recheck?.abort();
    this.#recheck = new AbortController();
    runEvery(LOCK_RECHECK_INTERVAL_MS, this.#recheck.signal, () => {
      if (!isSystemSessionLocked()) this.#return();
    });
  }
}
