import { app } from "electron";
import { resolveTrustedAppImagePath } from "../../lifecycle/appImage.ts";
import { allowRootWindowCloseForUpdateInstall } from "../../lifecycle/closeGate.ts";
import { finishQuit } from "../../lifecycle/finishQuit.ts";
import { repersistUnroutedPendingLaunchIntent } from "../../lifecycle/pendingLaunchIntent.ts";
import { relaunchApp, requestManualRestart } from "../../lifecycle/relaunch.ts";
import {
  beginUpdateInstallShutdown,
  claimTerminalAction,
  isTerminalActionOwnedBy,
  prepareAppForQuit,
  replaceTerminalAction,
} from "../../lifecycle/terminalAction.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { isBundleMoved } from "../../platform/movedBundle.ts";
import { dispatchUpdateError } from "../updateDialogs.ts";
import type { UpdaterState } from "../updaterState.ts";
import { installAppImageAtomically } from "./appImageInstall.ts";
import { assertPinnedAppImageSignature, type VerifiedAppImage } from "./appImageSignature.ts";

const logger = createLogger("updates");

const UPDATE_INSTALL_QUIT_TIMEOUT_MS = 60_000;

/**
 * Installs the staged update as the process's terminal action, so at most once. The quit drain cannot be
 * undone: an install that fails after it has begun relaunches the old version, or quits.
 */
export class UpdateInstaller {
  readonly #state: UpdaterState;
  #isHandedToInstaller = false;
  #installQuitWatchdog: NodeJS.Timeout | undefined;
  #runAfterInstall = true;
  #shouldRelaunchAfterFailedInstall = true;

  constructor(state: UpdaterState) {
    this.#state = state;
  }

  installDownloadedUpdate({ runAfterInstall = true, fromConfirmedQuit = false } = {}): void {
    if (!this.#state.policy.canInstallUpdates) {
      dispatchUpdateError(new Error("This Zorbel build cannot install application updates"));
      return;
    }
    // If the application was moved while it ran, the update would be written to its old path.
    if (isBundleMoved() || (this.#state.stagedAppImage && !resolveTrustedAppImagePath())) {
      logger.warn("Not installing the update, because the application was moved");
      if (!fromConfirmedQuit) void requestManualRestart();
      return;
    }
    if (!beginUpdateInstallShutdown(fromConfirmedQuit)) {
      dispatchUpdateError(new Error("Another shutdown action is already in progress"));
      return;
    }
    this.#runAfterInstall = runAfterInstall;
    this.#shouldRelaunchAfterFailedInstall = runAfterInstall && !fromConfirmedQuit;
    try {
      repersistUnroutedPendingLaunchIntent();
      this.#state.beginUpdaterShutdown();
    } catch (error) {
      this.#fail("Update install failed after shutdown admission", error);
      return;
    }
    this.#drainAndInstall().catch((error) => this.#fail("Update-install quit preparation failed", error));
  }

  /** Returns true if the user's quit continues as an install. */
  installOnConfirmedQuit(): boolean {
    if (!this.#state.stagedUpdateVersion || !this.#state.policy.canInstallUpdates) return false;
    this.installDownloadedUpdate({
      runAfterInstall: process.platform === "darwin",
      fromConfirmedQuit: true,
    });
    return isTerminalActionOwnedBy("update-install");
  }

  /** Returns true if the error ended an install. */
  handleClientError(error: Error): boolean {
    if (!this.#isHandedToInstaller || !isTerminalActionOwnedBy("update-install")) return false;
    this.#fail("Native update install handoff failed", error);
    return true;
  }

  /** Called when the process is certain to exit. */
  forgetHandoff(): void {
    this.#isHandedToInstaller = false;
    clearTimeout(this.#installQuitWatchdog);
  }

  /** Must not call `finishQuit`, whose deadline would end the process before the installer has taken over. */
  async #drainAndInstall(): Promise<void> {
    await prepareAppForQuit();
    // An OS shutdown may have taken over during the drain.
    if (!isTerminalActionOwnedBy("update-install")) return;
    allowRootWindowCloseForUpdateInstall();
    // The installer closes the windows, and that must not start a quit of its own.
    app.removeAllListeners("window-all-closed");
    this.#installQuitWatchdog = setTimeout(
      () => this.#fail("Native update installer did not begin shutdown"),
      UPDATE_INSTALL_QUIT_TIMEOUT_MS,
    );
    const { client, stagedAppImage } = this.#state;
    if (stagedAppImage) return this.#replaceAppImage(stagedAppImage);
    this.#isHandedToInstaller = true;
    const runAfterInstall = this.#runAfterInstall;
    client.quitAndInstall({ isSilent: process.platform !== "win32" || !runAfterInstall, runAfterInstall });
  }

  async #replaceAppImage(appImage: VerifiedAppImage): Promise<void> {
    // The drain is complete, so nothing else stops a second quit request from cutting the install short.
    app.on("before-quit", (event) => {
      if (isTerminalActionOwnedBy("update-install")) event.preventDefault();
    });
    await assertPinnedAppImageSignature(appImage);
    if (!isTerminalActionOwnedBy("update-install")) return;
    const result = await installAppImageAtomically(appImage);
    if (result.installed) await this.#endProcess(this.#runAfterInstall);
    else this.#fail("Atomic AppImage install refused", result.reason);
  }

  #fail(message: string, ...details: unknown[]): void {
    if (!isTerminalActionOwnedBy("update-install")) return;
    logger.error(message, ...details);
    void this.#endProcess(this.#shouldRelaunchAfterFailedInstall);
  }

  /** Hands the shutdown over first, because a relaunch is refused while the install owns it. */
  async #endProcess(shouldRelaunch: boolean): Promise<void> {
    this.forgetHandoff();
    if (!replaceTerminalAction("update-install", shouldRelaunch ? "relaunch" : "quit")) return;
    if (shouldRelaunch && (await relaunchApp())) return;
    claimTerminalAction("quit");
    await prepareAppForQuit().catch((error) =>
      logger.error("Quit preparation failed after an install", error),
    );
    finishQuit();
  }
}
