import { getErrorMessage } from "../lang/errors.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import {
  notifyUpdateStillChecking,
  notifyUpToDate,
  warnAboutUpdateCheckError,
} from "../rootWindow/messageBoxes.ts";
import {
  setUpdateDownloadProgress,
  setUpdateOperationStatus,
  type UpdateOperationStatus,
  updateOperationStatusAtom,
} from "../state/live/updateStatus.shared.ts";
import { desktopStore } from "../store/store.shared.ts";
import type { UpdaterState } from "./updaterState.ts";

const logger = createLogger("updates");

export function dispatchUpdateError(error: unknown): void {
  logger.warn("Update operation failed", error);
  setUpdateOperationStatus("idle");
  setUpdateDownloadProgress(null);
}

/** Returns the first line of the message: the client appends response headers and stack traces to it. */
export function describeUpdateError(error: unknown): string {
  return getErrorMessage(error).replace(/\n.*/s, "");
}

/** Changes the status only if it still is `expected`. */
export function replaceUpdateStatus(expected: UpdateOperationStatus, next: UpdateOperationStatus): void {
  if (desktopStore.get(updateOperationStatusAtom) === expected) setUpdateOperationStatus(next);
}

/** The message boxes of a manual check. A result waits until the user has closed "Still Checking". */
export class CheckDialogs {
  readonly #state: UpdaterState;
  #slowCheckNotice: Promise<void> | null = null;

  constructor(state: UpdaterState) {
    this.#state = state;
  }

  showSlowCheckNotice(): void {
    if (this.#slowCheckNotice || this.#state.isUpdaterUnavailable()) return;
    this.#slowCheckNotice = notifyUpdateStillChecking()
      .catch((error) => logger.error("still-checking dialog failed", error))
      .finally(() => {
        this.#slowCheckNotice = null;
      });
  }

  /** Does nothing unless the user asked for the check. */
  reportUpToDate(): void {
    if (this.#state.endManualCheck()) void this.#showUpdaterDialog("up-to-date", () => notifyUpToDate());
  }

  /** Does nothing unless the user asked for the check. */
  reportCheckError(detail: string): void {
    if (!this.#state.endManualCheck()) return;
    void this.#showUpdaterDialog("update-error", () => warnAboutUpdateCheckError(detail));
  }

  async #showUpdaterDialog(name: string, show: () => Promise<void>): Promise<void> {
    await this.#slowCheckNotice;
    if (this.#state.isUpdaterUnavailable()) return;
    await show().catch((error) => logger.error(`${name} dialog failed`, error));
  }
}
