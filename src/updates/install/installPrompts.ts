/*
 * Leads the user from a staged update to the restart that installs it. The prompt asks first, and
 * a yes goes on to a confirmation about disrupting a meeting before the installer is called. A
 * direct restart skips the prompt when the gate allows it, but not that confirmation. A dialog can
 * stay open for long, so the updater's availability is read again after each answer.
 */
import { createLogger } from "../../logging/logger.shared.ts";
import { askUpdateInstall } from "../../rootWindow/messageBoxes.ts";
import { getLiveRootWindow } from "../../rootWindow/rootWindow.ts";
import { confirmMeetingDisruption } from "../../workspaceContents/disruptionGuard.ts";
import { isDisruptiveUpdatePromptSafe } from "../promptGate.ts";
import { dispatchUpdateError } from "../updateDialogs.ts";
import type { UpdaterState } from "../updaterState.ts";
import type { UpdateInstaller } from "./updateInstall.ts";

const logger = createLogger("updates");

/** Asks the user whether to restart for the staged update. */
export class InstallPrompts {
  readonly #state: UpdaterState;
  readonly #installer: UpdateInstaller;
  #isStagedInstallPromptActive = false;

  constructor(state: UpdaterState, installer: UpdateInstaller) {
    this.#state = state;
    this.#installer = installer;
  }

  /** Prompts even during a meeting, because the user has just asked about the update. */
  promptNow(): void {
    this.#promptStagedUpdateInstall().catch((error) => logger.error("ready-to-install dialog failed", error));
  }

  /**
   * The staged version is checked when the gate runs the callback, not now, so an update dropped
   * in the meantime opens no dialog.
   */
  promptWhenSafe(): void {
    this.#state.promptGate.show(() => this.promptNow());
  }

  /** Handles "Restart to Update", which needs no prompt unless the restart would interrupt something. */
  restartToUpdate(): void {
    if (!isDisruptiveUpdatePromptSafe()) {
      this.promptNow();
      return;
    }
    this.#confirmAndInstall().catch((error) => {
      logger.error("restart-to-update failed", error);
      if (!this.#state.isUpdaterUnavailable()) dispatchUpdateError(error);
    });
  }

  async #promptStagedUpdateInstall(): Promise<void> {
    const state = this.#state;
    // A request made while the prompt is open is dropped, not queued.
    if (state.isUpdaterUnavailable() || !state.stagedUpdateVersion || this.#isStagedInstallPromptActive)
      return;
    state.promptGate.clear();
    // Set before the first await, so a second call cannot slip in, and held until the meeting
    // confirmation has been answered too.
    this.#isStagedInstallPromptActive = true;
    try {
      const installsNow = await askUpdateInstall(state.stagedUpdateVersion);
      if (state.isUpdaterUnavailable() || !installsNow) return;
      await this.#confirmAndInstall();
    } finally {
      this.#isStagedInstallPromptActive = false;
    }
  }

  async #confirmAndInstall(): Promise<void> {
    const isConfirmed = await confirmMeetingDisruption("restart", { parentWindow: getLiveRootWindow() });
    if (isConfirmed && !this.#state.isUpdaterUnavailable()) this.#installer.installDownloadedUpdate();
  }
}
