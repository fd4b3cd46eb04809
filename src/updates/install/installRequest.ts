/*
 * Carries out a click on the dialog's install button. The handler clears any waiting prompt and
 * reminder, then downloads and stages the offered version, or goes straight to the restart prompt
 * if that version is already staged. A failure closes the dialog, tells the user, and then
 * announces the version again.
 */
import { createLogger } from "../../logging/logger.shared.ts";
import { warnAboutUpdateDownloadError } from "../../rootWindow/messageBoxes.ts";
import { newUpdateVersionAtom } from "../../state/live/updateStatus.shared.ts";
import {
  UPDATES_INSTALL_REQUEST_SETTLED,
  UPDATES_NEW_VERSION_AVAILABLE,
} from "../../store/actions.shared.ts";
import { desktopStore, dispatch } from "../../store/store.shared.ts";
import { describeUpdateError, dispatchUpdateError } from "../updateDialogs.ts";
import { UpdateDownloadCancelledError, type UpdateDownloader } from "../updateDownload.ts";
import type { UpdateReminder } from "../updateReminder.ts";
import type { UpdaterState } from "../updaterState.ts";
import type { InstallPrompts } from "./installPrompts.ts";

const logger = createLogger("updates");

interface Dependencies {
  readonly state: UpdaterState;
  readonly reminder: UpdateReminder;
  readonly downloader: UpdateDownloader;
  readonly prompts: InstallPrompts;
}

/** Returns the handler of the dialog's install button. After a failure, the offer opens again. */
export function createInstallRequestHandler({ state, reminder, downloader, prompts }: Dependencies) {
  // Held until the whole request has settled, including the error dialog, so further clicks start
  // neither a second download nor a second warning.
  let isInstallRequestPending = false;

  const closeDialog = () => dispatch({ type: UPDATES_INSTALL_REQUEST_SETTLED });

  async function stage(version: string | null): Promise<void> {
    if (!state.policy.canInstallUpdates)
      throw new Error("This Zorbel build cannot download application updates");
    if (!version) throw new Error("No update version is available to download");
    if (version === state.stagedUpdateVersion) {
      closeDialog();
      prompts.promptNow();
      return;
    }
    await downloader.downloadAndStageUpdate(version, { shouldPrompt: true });
    // Once the updater is shutting down or otherwise unavailable, the dialog is left as it is.
    if (!state.isUpdaterUnavailable()) closeDialog();
  }

  async function reportFailure(error: unknown, version: string | null): Promise<void> {
    // After a cancel the dialog is still open, and shows the offer again by itself.
    if (state.isUpdaterUnavailable() || error instanceof UpdateDownloadCancelledError) return;
    closeDialog();
    dispatchUpdateError(error);
    await warnAboutUpdateDownloadError(describeUpdateError(error)).catch((dialogError) =>
      logger.error("update-error dialog failed", dialogError),
    );
    // The offer may have changed while the error dialog was open. If 9.0.0 failed and the store
    // now holds 9.1.0, the old version is not announced again.
    if (version && desktopStore.get(newUpdateVersionAtom) === version) {
      dispatch({ type: UPDATES_NEW_VERSION_AVAILABLE, payload: version });
    }
  }

  return async (): Promise<void> => {
    if (isInstallRequestPending) return;
    isInstallRequestPending = true;
    // Read once, so that the download and the failure report concern the same version even if the
    // store changes in between.
    const version = desktopStore.get(newUpdateVersionAtom);
    try {
      state.promptGate.clear();
      reminder.clearUpdateReminder();
      await stage(version);
    } catch (error) {
      await reportFailure(error, version);
    } finally {
      isInstallRequestPending = false;
    }
  };
}
