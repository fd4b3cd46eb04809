/*
 * Downloads an update, stages it and records it as ready to install. `UpdateDownloader` keeps the
 * running `DownloadAttempt` in the shared `UpdaterState`, and the client's progress and downloaded
 * events are matched against it there. An attempt owns a deadline, an abort signal and one
 * completion promise, and whichever of success, failure, timeout or cancellation comes first
 * decides its outcome. Staging starts with the downloaded event, but also waits for the download
 * promise, which supplies the file paths.
 */
import { BackgroundTimer } from "../lang/backgroundTimer.ts";
import { MS_PER_MINUTE } from "../lang/time.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { setUpdateDownloadProgress, setUpdateOperationStatus } from "../state/live/updateStatus.shared.ts";
import { setStagedUpdateVersion } from "../state/settings/updateSettings.shared.ts";
import { verifyStagedAppImage } from "./install/appImageSignature.ts";
import { MAC_NATIVE_UPDATE_STAGING_TIMEOUT_MS, waitForMacNativeStaging } from "./install/macStaging.ts";
import type { UpdateClient } from "./updateClient.ts";
import type { UpdaterState } from "./updaterState.ts";

const logger = createLogger("updates");

/**
 * Limits the time without progress, not the whole download: each valid progress event before
 * staging arms it again.
 */
const UPDATE_DOWNLOAD_STALL_TIMEOUT_MS = 5 * MS_PER_MINUTE;
/**
 * Set once for all of staging, so it has to cover the Mac wait and the AppImage verification
 * together.
 */
const UPDATE_STAGING_TIMEOUT_MS = MAC_NATIVE_UPDATE_STAGING_TIMEOUT_MS + MS_PER_MINUTE;

export class UpdateDownloadCancelledError extends Error {
  override readonly name = "UpdateDownloadCancelledError";

  constructor() {
    super("Update download was cancelled");
  }
}

/** One attempt to download and stage a version. */
export class DownloadAttempt {
  readonly #controller = new AbortController();
  readonly #outcome = Promise.withResolvers<void>();
  /** Aborted when the attempt ends, however it ends. This stops all of its remaining work. */
  readonly signal = this.#controller.signal;
  readonly #deadline = new BackgroundTimer(this.signal);
  readonly completion = this.#outcome.promise;
  readonly version: string;
  readonly remoteDownload: Promise<string[]>;
  /** True if the user started or joined the download, and so sees its progress and is asked to restart. */
  shouldPrompt: boolean;
  isStaging = false;

  constructor(client: UpdateClient, version: string, shouldPrompt: boolean) {
    this.version = version;
    this.shouldPrompt = shouldPrompt;
    // Armed before the client is called, so a download that never reports progress also ends.
    this.armStallDeadline();
    // `Promise.try` turns an exception thrown directly by the client into a rejection, which then
    // ends the attempt like any other failure.
    this.remoteDownload = Promise.try(() => client.downloadUpdate(this.signal));
    this.remoteDownload.catch((error) => this.fail(error));
  }

  armStallDeadline(): void {
    this.#armDeadline(UPDATE_DOWNLOAD_STALL_TIMEOUT_MS, "Update download stalled");
  }

  beginStaging(): void {
    this.isStaging = true;
    this.#armDeadline(UPDATE_STAGING_TIMEOUT_MS, "Update staging timed out");
  }

  /**
   * Resolves before aborting. Work that rejects because of the abort may still call `fail`, but by
   * then the promise is settled and the late error changes nothing.
   */
  succeed(): void {
    this.#outcome.resolve();
    this.#controller.abort(new Error("Update download attempt finished"));
  }

  fail(error: unknown): void {
    this.#outcome.reject(error);
    this.#controller.abort(error);
  }

  cancel(): void {
    this.fail(new UpdateDownloadCancelledError());
  }

  #armDeadline(delayMs: number, reason: string): void {
    this.#deadline.arm(delayMs, () => this.fail(new Error(reason)));
  }
}

/** Runs one download at a time, up to the point where the update is verified and can be installed. */
export class UpdateDownloader {
  readonly #state: UpdaterState;
  readonly #onStaged: (attempt: DownloadAttempt) => void;

  constructor(state: UpdaterState, onStaged: (attempt: DownloadAttempt) => void) {
    this.#state = state;
    this.#onStaged = onStaged;
    state.stopped.addEventListener("abort", () => state.activeDownload?.cancel());
  }

  /** Joins the active download if there is one. Without `shouldPrompt` the status does not show it. */
  async downloadAndStageUpdate(version: string, { shouldPrompt }: { shouldPrompt: boolean }): Promise<void> {
    const state = this.#state;
    // Set before the test for an active download, so that joining a silent download also makes it
    // visible.
    if (shouldPrompt) setUpdateOperationStatus("downloading");
    if (state.activeDownload) {
      // Joining can turn the prompt on but not off again.
      state.activeDownload.shouldPrompt ||= shouldPrompt;
      return state.activeDownload.completion;
    }
    const attempt = new DownloadAttempt(state.client, version, shouldPrompt);
    // No await lies between the test above and this assignment, so two calls in a row cannot both
    // start a download.
    state.activeDownload = attempt;
    setUpdateDownloadProgress(0);
    try {
      await attempt.completion;
    } finally {
      state.activeDownload = null;
      setUpdateDownloadProgress(null);
      // Reads the flag from the attempt, not from the parameter, because a later caller may have
      // joined and turned it on.
      if (attempt.shouldPrompt) setUpdateOperationStatus(state.stagedUpdateVersion ? "ready" : "idle");
    }
  }

  handleProgress(percent: number): void {
    const attempt = this.#state.activeDownload;
    if (!attempt || !Number.isFinite(percent)) return;
    // Late progress must not replace the staging deadline with the shorter stall deadline.
    if (!attempt.isStaging) attempt.armStallDeadline();
    setUpdateDownloadProgress(Math.min(100, Math.max(0, percent)));
  }

  handleDownloaded(version: string): void {
    const attempt = this.#state.activeDownload;
    // A repeated event, or one for another version, must not stage anything a second time.
    if (!attempt || attempt.isStaging || attempt.version !== version) {
      logger.info("ignoring unowned update-downloaded event", { version });
      return;
    }
    attempt.beginStaging();
    this.#stage(attempt).catch((error) => attempt.fail(error));
  }

  /** Leaves an abandoned attempt unsettled: its deadline, a cancellation or the shutdown ends it. */
  async #stage(attempt: DownloadAttempt): Promise<void> {
    const state = this.#state;
    const { version, signal } = attempt;
    const isAbandoned = () => signal.aborted || state.isUpdaterUnavailable();

    const [files] = await Promise.all([attempt.remoteDownload, waitForMacNativeStaging(signal)]);
    if (isAbandoned()) return;
    if (!state.policy.canInstallUpdates)
      throw new Error("Ignoring a downloaded update in an ineligible build");
    const appImage = process.platform === "linux" ? await verifyStagedAppImage(files, signal, version) : null;
    // Tested again because the updater may have stopped during the verification.
    if (isAbandoned()) return;

    state.stagedAppImage = appImage;
    // Recorded before `succeed`, because the waiting `downloadAndStageUpdate` reads it to choose
    // between "ready" and "idle".
    state.stagedUpdateVersion = version;
    state.stagedUpdateResumeVersion = null;
    setStagedUpdateVersion(version);
    setUpdateOperationStatus("ready");
    setUpdateDownloadProgress(null);
    attempt.succeed();
    this.#onStaged(attempt);
  }
}
