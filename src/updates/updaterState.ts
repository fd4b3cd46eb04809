import { app } from "electron";
import { isTerminalActionActive } from "../lifecycle/terminalAction.ts";
import { setStagedUpdateVersion, stagedUpdateVersionAtom } from "../state/settings/updateSettings.shared.ts";
import { desktopStore } from "../store/store.shared.ts";
import { isNewerVersion } from "./availableUpdate.ts";
import type { VerifiedAppImage } from "./install/appImageSignature.ts";
import { createDeferredPromptGate } from "./promptGate.ts";
import type { UpdateClient } from "./updateClient.ts";
import type { UpdatePolicy } from "./updateConfiguration.ts";
import type { DownloadAttempt } from "./updateDownload.ts";

/** The state that checks, offers, downloads and installs share. */
export class UpdaterState {
  readonly #shutdown = new AbortController();
  /** Aborted when the updater shuts down, which is final. */
  readonly stopped = this.#shutdown.signal;
  readonly promptGate = createDeferredPromptGate(this.stopped);
  readonly client: UpdateClient;
  readonly policy: UpdatePolicy;

  /** True from the user's request for a check until its result has been reported. */
  #manualCheckPending = false;
  activeDownload: DownloadAttempt | null = null;
  /** The version that this process has downloaded and verified. */
  stagedUpdateVersion: string | null = null;
  stagedAppImage: VerifiedAppImage | null = null;
  /** The version that the previous process staged. It must be staged again before it can be installed. */
  stagedUpdateResumeVersion: string | null;

  constructor(client: UpdateClient, policy: UpdatePolicy) {
    this.client = client;
    this.policy = policy;
    this.stagedUpdateResumeVersion = resolveStagedUpdateResumeVersion(policy.canInstallUpdates);
  }

  /** Can become false again: a relaunch that fails early gives the shutdown back. */
  isUpdaterUnavailable(): boolean {
    return this.stopped.aborted || isTerminalActionActive();
  }

  isDownloadingOrStaged(): boolean {
    return this.activeDownload !== null || this.stagedUpdateVersion !== null;
  }

  get manualCheckPending(): boolean {
    return this.#manualCheckPending;
  }

  beginManualCheck(): void {
    this.#manualCheckPending = true;
  }

  /** Returns true if the user was waiting for the result of a check. */
  endManualCheck(): boolean {
    const wasPending = this.#manualCheckPending;
    this.#manualCheckPending = false;
    return wasPending;
  }

  forgetResumeVersion(): void {
    this.stagedUpdateResumeVersion = null;
    setStagedUpdateVersion(null);
  }

  /** Stops every timer and the download. The saved reminder and staged version are kept for the next run. */
  beginUpdaterShutdown(): void {
    this.endManualCheck();
    this.#shutdown.abort();
  }
}

function resolveStagedUpdateResumeVersion(canInstallUpdates: boolean): string | null {
  const version = desktopStore.get(stagedUpdateVersionAtom);
  if (version === null) return null;
  try {
    if (canInstallUpdates && isNewerVersion(version, app.getVersion())) return version;
  } catch {
    // The saved text is not a version.
  }
  setStagedUpdateVersion(null);
  return null;
}
