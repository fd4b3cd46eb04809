/*
 * Arms timers for start-up, periodic, resume and manual checks and leads them into
 * `runUpdateCheck`, which shares a single running check among its callers. The timers and the
 * power listener end with the state's `stopped` signal. Results travel as events of the client, so
 * a check is awaited here just to learn that it ended or failed. A failure goes to the status and
 * the dialogs, and gives the time of the last check its old value back. A reminder can hold
 * automatic checks back.
 */
import { app, powerMonitor } from "electron";
import { BackgroundTimer } from "../lang/backgroundTimer.ts";
import { getElapsedMs, MS_PER_HOUR } from "../lang/time.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { setUpdateOperationStatus } from "../state/live/updateStatus.shared.ts";
import {
  doCheckForUpdatesOnStartupAtom,
  updateChannelAtom,
} from "../state/settings/updateSettings.shared.ts";
import { desktopStore } from "../store/store.shared.ts";
import { UpdateClientLoadError } from "./lazyUpdateClient.ts";
import { UPDATE_FEED_URL } from "./updateBuildSettings.ts";
import {
  type CheckDialogs,
  describeUpdateError,
  dispatchUpdateError,
  replaceUpdateStatus,
} from "./updateDialogs.ts";
import { REMIND_UPDATE_RETRY_DELAY_MS, type UpdateReminder } from "./updateReminder.ts";
import type { UpdaterState } from "./updaterState.ts";

const logger = createLogger("updates");

const STARTUP_UPDATE_CHECK_DELAY_MS = 30_000;
const BACKGROUND_UPDATE_CHECK_INTERVAL_MS = 6 * MS_PER_HOUR;
/** Gives the network time to come back. */
const RESUME_UPDATE_CHECK_DELAY_MS = 20_000;
const SLOW_UPDATE_CHECK_MS = 30_000;
const MANUAL_UPDATE_CHECK_DELAY_MS = 100;

type UpdateCheckReason = "startup" | "periodic" | "resume" | "manual" | "remind-later" | "restore-staged";

/**
 * `remind-later` and `restore-staged` are left out, although the user does not ask for those
 * checks at the moment they run.
 */
const BACKGROUND_UPDATE_CHECK_REASONS: readonly UpdateCheckReason[] = ["startup", "periodic", "resume"];

interface RunningCheck {
  readonly reason: UpdateCheckReason;
  readonly finished: Promise<void>;
  isSlow: boolean;
}

/** Decides when to check, and runs one check at a time. `UpdateOffers` handles the results. */
export class UpdateChecks {
  readonly #state: UpdaterState;
  readonly #reminder: UpdateReminder;
  readonly #dialogs: CheckDialogs;
  readonly #timers: Record<"startup" | "periodic" | "resume" | "manual" | "slow", BackgroundTimer>;
  #running: RunningCheck | null = null;
  /** Failed checks do not count. */
  #lastUpdateCheckStartedAt = 0;

  constructor(state: UpdaterState, reminder: UpdateReminder, dialogs: CheckDialogs) {
    this.#state = state;
    this.#reminder = reminder;
    this.#dialogs = dialogs;
    const timer = () => new BackgroundTimer(state.stopped);
    this.#timers = { startup: timer(), periodic: timer(), resume: timer(), manual: timer(), slow: timer() };
  }

  /**
   * Goes by the reason that started the check: a manual request that joins a periodic check leaves
   * this true.
   */
  get isBackgroundCheckRunning(): boolean {
    return this.#running !== null && BACKGROUND_UPDATE_CHECK_REASONS.includes(this.#running.reason);
  }

  /** Must be called after the reminder has been restored, because a reminder replaces the start-up check. */
  scheduleAutomaticChecks(): void {
    this.#scheduleStartupCheck();
    this.#schedulePeriodicCheck();
    const onResume = () => this.#scheduleResumeCheck();
    powerMonitor.on("resume", onResume);
    this.#state.stopped.addEventListener("abort", () => powerMonitor.off("resume", onResume));
  }

  startManualCheck(): void {
    this.#state.beginManualCheck();
    setUpdateOperationStatus("checking");
    this.#timers.manual.arm(MANUAL_UPDATE_CHECK_DELAY_MS, () => {
      // A check that was already running may have reported its result in the meantime.
      if (this.#state.manualCheckPending) void this.runUpdateCheck("manual");
    });
  }

  /** Joins the running check if there is one. Never rejects. */
  async runUpdateCheck(reason: UpdateCheckReason): Promise<void> {
    const state = this.#state;
    // Any check makes the one at start-up redundant, even a request that is turned away below.
    this.#timers.startup.cancel();
    if (state.isUpdaterUnavailable()) return replaceUpdateStatus("checking", "idle");
    if (state.isDownloadingOrStaged()) {
      logger.info("suppressing update check while update is downloading/staged", { reason });
      state.endManualCheck();
      return replaceUpdateStatus("checking", state.activeDownload ? "downloading" : "ready");
    }
    // A joined check keeps the reason of its first caller, also when its failure is handled.
    this.#running ??= this.#startCheck(reason);
    // Serves a caller that joins after the 30 s have passed: the timer has already fired and will
    // not announce the delay again.
    this.#noticeIfSlow();
    await this.#running.finished;
  }

  #startCheck(reason: UpdateCheckReason): RunningCheck {
    const channel = desktopStore.get(updateChannelAtom);
    logger.info("checking for updates", {
      reason,
      feed: UPDATE_FEED_URL,
      channel,
      version: app.getVersion(),
    });
    // Restored on failure, so that a failed check does not postpone the one after a resume. With a
    // success at 1 h and a failure at 8 h, a resume at 9 h sees 8 hours elapsed instead of 1, and
    // checks.
    const previousStart = this.#lastUpdateCheckStartedAt;
    this.#lastUpdateCheckStartedAt = Date.now();
    // Not started synchronously: the client's events must find this check in `#running`.
    const finished = Promise.resolve()
      .then(async () => void (await this.#state.client.checkForUpdates()))
      .catch((error) => {
        this.#lastUpdateCheckStartedAt = previousStart;
        this.#handleFailure(reason, error);
      })
      .finally(() => {
        this.#timers.slow.cancel();
        // Cleared after the failure handler has run, so `isBackgroundCheckRunning` still answers
        // for this check while its error is reported.
        this.#running = null;
      });
    const check = { reason, finished, isSlow: false };
    this.#timers.slow.arm(SLOW_UPDATE_CHECK_MS, () => {
      check.isSlow = true;
      this.#noticeIfSlow();
    });
    return check;
  }

  #noticeIfSlow(): void {
    if (this.#running?.isSlow && this.#state.manualCheckPending) this.#dialogs.showSlowCheckNotice();
  }

  #handleFailure(reason: UpdateCheckReason, error: unknown): void {
    logger.warn("update check failed", { reason });
    if (this.#state.isUpdaterUnavailable()) {
      replaceUpdateStatus("checking", "idle");
      return;
    }
    // The user may have started a download while this check was running. The status then belongs to it.
    if (!this.#state.isDownloadingOrStaged()) dispatchUpdateError(error);
    // Comes after `dispatchUpdateError`, so that `unavailable` is set last. The lazy client keeps
    // its failed load, so later checks in this process would fail as well.
    if (error instanceof UpdateClientLoadError) setUpdateOperationStatus("unavailable");
    this.#dialogs.reportCheckError(describeUpdateError(error));
    if (
      reason === "restore-staged" &&
      this.#state.stagedUpdateResumeVersion &&
      !this.#reminder.hasPendingReminder
    ) {
      // The staged update still awaits its check, so the attempt is repeated through the reminder,
      // unless one is already pending with a time of its own.
      this.#reminder.schedule(REMIND_UPDATE_RETRY_DELAY_MS);
    }
  }

  /**
   * A pending reminder takes precedence. Without one, a staged version from the previous process
   * is checked even if the start-up setting is off.
   */
  #scheduleStartupCheck(): void {
    const { stagedUpdateResumeVersion, policy } = this.#state;
    if (
      this.#reminder.hasPendingReminder ||
      !(stagedUpdateResumeVersion || policy.doCheckForUpdatesOnStartup)
    ) {
      logger.info("skipping startup check");
      return;
    }
    logger.info(
      stagedUpdateResumeVersion
        ? "revalidating a staged update from the previous process"
        : "scheduling startup check (toggle is on)",
    );
    const reason = stagedUpdateResumeVersion ? "restore-staged" : "startup";
    this.#timers.startup.arm(STARTUP_UPDATE_CHECK_DELAY_MS, () => void this.runUpdateCheck(reason));
  }

  #schedulePeriodicCheck(): void {
    this.#timers.periodic.arm(BACKGROUND_UPDATE_CHECK_INTERVAL_MS, () => {
      // Armed again first, without waiting for the check, which keeps the rhythm of 6 h, 12 h, 18
      // h even when a check hangs or is held back.
      this.#schedulePeriodicCheck();
      this.#runBackgroundCheck("periodic");
    });
  }

  /** Timers do not advance while the machine sleeps, so the periodic check may be long overdue. */
  #scheduleResumeCheck(): void {
    // Several resume events within 20 s lead to one check, timed from the first.
    if (this.#timers.resume.isArmed) return;
    this.#timers.resume.arm(RESUME_UPDATE_CHECK_DELAY_MS, () => {
      // Measured when the timer fires, so a check that started during the 20 s counts. Before the
      // first success the start time is 0, the epoch, which is long overdue.
      const isDue = getElapsedMs(this.#lastUpdateCheckStartedAt) >= BACKGROUND_UPDATE_CHECK_INTERVAL_MS;
      if (isDue) this.#runBackgroundCheck("resume");
    });
  }

  #runBackgroundCheck(reason: "periodic" | "resume"): void {
    if (this.#state.isUpdaterUnavailable() || this.#state.stagedUpdateVersion) return;
    // The setting is read at each run and not taken from the policy, so a change takes effect at
    // the next tick without touching the timers.
    if (!desktopStore.get(doCheckForUpdatesOnStartupAtom) || this.#reminder.isWaiting) return;
    void this.runUpdateCheck(reason);
  }
}
