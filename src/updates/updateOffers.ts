/*
 * Decides what happens when a check finds a version or finds none, and carries out what the user
 * answers. Client events enter through `handleUpdateAvailable` and `handleUpdateNotAvailable`,
 * which turn the result into a status, an offered version and, where needed, a dialog. User
 * actions enter through the other returned functions, which act on the same offered version in the
 * store. `UpdaterState` tells them whether a download or a staged update already exists, and in
 * that case a new check result does not replace it. Several steps end a manual check first, since
 * its result should be reported to the user once.
 */
import { app } from "electron";
import { getElapsedMs, MS_PER_DAY, MS_PER_HOUR } from "../lang/time.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { withdrawWaitingUpdateOffer } from "../rootWindow/overlay/openDialogMirror.ts";
import {
  newUpdateVersionAtom,
  setNewUpdateVersion,
  setUpdateOperationStatus,
} from "../state/live/updateStatus.shared.ts";
import {
  setSkippedUpdateVersion,
  skippedUpdateVersionAtom,
} from "../state/settings/updateSettings.shared.ts";
import { UPDATE_DIALOG_DISMISSED, UPDATES_NEW_VERSION_AVAILABLE } from "../store/actions.shared.ts";
import { desktopStore, dispatch } from "../store/store.shared.ts";
import { classifyAvailableUpdate, type UpdateOffer } from "./availableUpdate.ts";
import type { InstallPrompts } from "./install/installPrompts.ts";
import type { UpdateChecks } from "./updateChecks.ts";
import { type CheckDialogs, dispatchUpdateError, replaceUpdateStatus } from "./updateDialogs.ts";
import type { DownloadAttempt, UpdateDownloader } from "./updateDownload.ts";
import type { UpdateReminder } from "./updateReminder.ts";
import type { UpdaterState } from "./updaterState.ts";

const logger = createLogger("updates");

/**
 * How long background checks leave a closed offer closed. It applies to the same version only.
 */
const DISMISSED_UPDATE_OFFER_QUIET_MS = MS_PER_DAY;
const REMIND_UPDATE_LATER_DELAY_MS = 4 * MS_PER_HOUR;

interface Dependencies {
  readonly state: UpdaterState;
  readonly checks: UpdateChecks;
  readonly dialogs: CheckDialogs;
  readonly reminder: UpdateReminder;
  readonly downloader: UpdateDownloader;
  readonly prompts: InstallPrompts;
}

/** Handles the result of a check and the user's answer to an offer. The updater must be available. */
export function createUpdateOffers({ state, checks, dialogs, reminder, downloader, prompts }: Dependencies) {
  // Held in memory, so after a restart the offer may open again at once.
  let dismissedOffer: { readonly version: string; readonly at: number } | null = null;

  function offerAvailableUpdate(version: string, deferUntilSafe: boolean): void {
    logger.info("opening UpdateDialog for new version", { version, deferUntilSafe });
    state.endManualCheck();
    setUpdateOperationStatus("idle");
    setNewUpdateVersion(version);
    const open = () => dispatch({ type: UPDATES_NEW_VERSION_AVAILABLE, payload: version });
    // An offer nobody asked for goes through the prompt gate. One the user is waiting for opens
    // immediately, after the gate has been cleared so that an older prompt does not follow it.
    if (deferUntilSafe) {
      state.promptGate.show(open);
    } else {
      state.promptGate.clear();
      open();
    }
  }

  function wasRecentlyDismissed(version: string): boolean {
    // A check the user asked for must show its result, even for an offer closed a minute ago. If
    // 3.1.0 was closed ten hours ago, a background check stays quiet about 3.1.0 but opens 3.2.0.
    if (state.manualCheckPending || !checks.isBackgroundCheckRunning) return false;
    return (
      dismissedOffer?.version === version && getElapsedMs(dismissedOffer.at) < DISMISSED_UPDATE_OFFER_QUIET_MS
    );
  }

  function handleOffer({ version, discardsStaleStagedMarker, deferUntilSafe }: UpdateOffer): void {
    if (discardsStaleStagedMarker) {
      logger.info("discarding stale staged-update marker");
      state.forgetResumeVersion();
    }
    if (wasRecentlyDismissed(version)) {
      logger.info("not reopening an update offer the user recently closed");
      // The version is still published, so the update stays known although no dialog opens.
      setNewUpdateVersion(version);
    } else {
      offerAvailableUpdate(version, deferUntilSafe);
    }
  }

  /** The client reuses the file that the previous process downloaded, if its checksum still matches. */
  async function restoreStagedUpdate(version: string): Promise<void> {
    logger.info("restoring verified staged update after restart", { version });
    // Remembered here because the call ends the manual check, and both the success and the failure
    // path need to know whether the user is waiting.
    const wasManual = state.endManualCheck();
    setNewUpdateVersion(version);
    // The download below runs without `shouldPrompt` and shows no status of its own, so a waiting
    // user keeps seeing the check.
    if (wasManual) setUpdateOperationStatus("checking");
    try {
      await downloader.downloadAndStageUpdate(version, { shouldPrompt: false });
      if (wasManual) prompts.promptNow();
    } catch (error) {
      // Leaves before the resume version is forgotten, so stopping the updater during the download
      // does not discard it.
      if (state.isUpdaterUnavailable()) return;
      state.forgetResumeVersion();
      dispatchUpdateError(error);
      // Falls back to an ordinary offer after a failed restore. It opens at once for a manual
      // check and otherwise goes through the gate.
      offerAvailableUpdate(version, !wasManual);
    }
  }

  // The version comes from the update feed and is therefore `unknown` until
  // `classifyAvailableUpdate` has judged it.
  function handleUpdateAvailable(version: unknown): void {
    const currentVersion = app.getVersion();
    const { outcome, restoresSkippedVersion } = classifyAvailableUpdate({
      ...state.policy,
      version,
      currentVersion,
      skippedUpdateVersion: desktopStore.get(skippedUpdateVersionAtom),
      stagedUpdateResumeVersion: state.stagedUpdateResumeVersion,
      manualCheckPending: state.manualCheckPending,
      isDownloadingOrStaged: state.isDownloadingOrStaged(),
    });
    // Returns before the gate, the status and the reminder are touched, since those now belong to
    // the download or the staged update.
    if (outcome.kind === "owned-by-download") {
      logger.info("ignoring update metadata while download/staging is owned");
      state.endManualCheck();
      return;
    }
    state.promptGate.clear();
    setUpdateOperationStatus("idle");
    logger.info("update-available event", { version, currentVersion });
    if (restoresSkippedVersion) {
      logger.info("manual check is restoring a skipped update");
      setSkippedUpdateVersion(null);
    }
    // Unusable metadata is no definite answer, so a pending reminder survives it and tries again.
    if (outcome.kind !== "invalid-metadata") reminder.clearUpdateReminder();

    switch (outcome.kind) {
      case "invalid-metadata":
        state.forgetResumeVersion();
        setNewUpdateVersion(null);
        dispatchUpdateError(outcome.error);
        dialogs.reportCheckError(outcome.error.message);
        break;
      case "skipped":
      case "not-newer":
        // A resume version that is now skipped or no longer newer has nothing left to resume. A
        // marker for any other version is kept.
        if (outcome.version === state.stagedUpdateResumeVersion) state.forgetResumeVersion();
        setNewUpdateVersion(null);
        dialogs.reportUpToDate();
        break;
      case "ineligible-build":
        setNewUpdateVersion(null);
        dialogs.reportCheckError("Updates can only be installed from a packaged Zorbel build");
        break;
      case "restore-staged":
        void restoreStagedUpdate(outcome.version);
        break;
      case "offer":
        handleOffer(outcome);
    }
  }

  function handleUpdateNotAvailable(): void {
    if (state.isDownloadingOrStaged()) return;
    state.promptGate.clear();
    logger.info("update-not-available event");
    state.forgetResumeVersion();
    reminder.clearUpdateReminder();
    setNewUpdateVersion(null);
    setUpdateOperationStatus("up-to-date");
    dialogs.reportUpToDate();
  }

  async function joinDownload({ version, shouldPrompt, completion }: DownloadAttempt): Promise<void> {
    logger.info("manual check joined update download already in progress");
    state.endManualCheck();
    // The download is already visible, so opening the dialog is enough. A silent one is awaited
    // below, with "checking" as its status.
    if (shouldPrompt) return dispatch({ type: UPDATES_NEW_VERSION_AVAILABLE, payload: version });
    setUpdateOperationStatus("checking");
    // `restoreStagedUpdate` started this download, and handles its failure.
    await completion.catch(() => {});
    if (state.isUpdaterUnavailable()) return;
    // Success has already set "ready", which must not be overwritten.
    replaceUpdateStatus("checking", "idle");
    const offered = desktopStore.get(newUpdateVersionAtom);
    if (state.stagedUpdateVersion) prompts.promptNow();
    else if (offered) offerAvailableUpdate(offered, false);
  }

  async function handleCheckRequest(): Promise<void> {
    logger.info("UPDATES_CHECK_FOR_UPDATES_REQUESTED received");
    // Tested first, so a request during a download neither starts a second check nor clears the
    // reminder.
    if (state.activeDownload) return joinDownload(state.activeDownload);
    reminder.clearUpdateReminder();
    if (!state.stagedUpdateVersion) return checks.startManualCheck();
    state.endManualCheck();
    setNewUpdateVersion(state.stagedUpdateVersion);
    prompts.promptNow();
  }

  /** Returns the offered version, unless the user has already chosen to install it. */
  const getOpenOffer = () => (state.isDownloadingOrStaged() ? null : desktopStore.get(newUpdateVersionAtom));

  function skip(version: string): void {
    // A click from a dialog whose version is no longer on offer is ignored, as is one made after
    // the installation was chosen.
    if (!state.policy.isEachUpdatesSettingConfigurable || !version || version !== getOpenOffer()) return;
    state.promptGate.clear();
    reminder.clearUpdateReminder();
    state.forgetResumeVersion();
    setUpdateOperationStatus("idle");
    // Cleared before the dismissal is dispatched. `recordDismissal` then finds no open offer and
    // does not record the skipped version as merely closed.
    setNewUpdateVersion(null);
    setSkippedUpdateVersion(version);
    dispatch({ type: UPDATE_DIALOG_DISMISSED });
  }

  function remindLater(): void {
    if (!getOpenOffer()) return;
    state.promptGate.clear();
    // Scheduled before the dispatch, so `recordDismissal` sees a pending reminder. Otherwise the
    // offer could be silenced for 24 hours although the user asked for it again in 4.
    reminder.schedule(REMIND_UPDATE_LATER_DELAY_MS);
    dispatch({ type: UPDATE_DIALOG_DISMISSED });
  }

  /**
   * Called when the user has picked a screen or window to share. An offer that opened as the picker closes would cancel
   * the page's request. After 30 s the share is running, so the offer waits for its end.
   */
  function postponeWaitingOffer(): void {
    const version = desktopStore.get(newUpdateVersionAtom);
    // Stops if no offer was waiting to be withdrawn, so one that is already open is not scheduled
    // a second time.
    if (!version || !withdrawWaitingUpdateOffer()) return;
    state.promptGate.showLater(() => dispatch({ type: UPDATES_NEW_VERSION_AVAILABLE, payload: version }));
  }

  /** "Remind me later" also closes the dialog, but must not silence the offer for longer than the reminder. */
  function recordDismissal(): void {
    const version = getOpenOffer();
    // With no open offer the earlier record stays as it is.
    if (version) dismissedOffer = reminder.hasPendingReminder ? null : { version, at: Date.now() };
  }

  return {
    handleUpdateAvailable,
    handleUpdateNotAvailable,
    handleCheckRequest,
    skip,
    remindLater,
    postponeWaitingOffer,
    recordDismissal,
  };
}
