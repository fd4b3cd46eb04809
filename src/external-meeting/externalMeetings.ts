import { combineUndos, type Undo } from "../lang/undo.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { supportsExternalMeetingTranscription } from "../platform/meetingSupport.shared.ts";
import {
  EXTERNAL_TRANSCRIPTION_BUTTON_CLICKED,
  EXTERNAL_TRANSCRIPTION_STOP_CLICKED,
} from "../store/actions.shared.ts";
import { listen } from "../store/store.shared.ts";
import { getActiveWorkspaceTabContents } from "../workspaceContents/workspaceContents.ts";
import type { ExternalMeetingOrchestrator } from "./orchestrator/externalMeetingOrchestrator.ts";

const logger = createLogger("main");

type Operation<Result> = (orchestrator: ExternalMeetingOrchestrator) => Result | Promise<Result>;

/** Returns undefined where meetings cannot be transcribed. */
export function createExternalMeetings(): ExternalMeetings | undefined {
  return supportsExternalMeetingTranscription(process.platform) ? new ExternalMeetings() : undefined;
}

/** Loads the orchestrator when it is first needed, and lets a quit wait for what it is doing. */
export class ExternalMeetings {
  #loading: Promise<ExternalMeetingOrchestrator> | undefined;
  readonly #activeExternalMeetingTasks = new Set<Promise<unknown>>();
  #shutdown: Promise<void> | undefined;

  /** Resolves to undefined, without having run `operation`, if the application is quitting. */
  async runExternalMeetingTask<Result>(operation: Operation<Result>): Promise<Result | undefined> {
    if (this.#shutdown) return undefined;
    const task = this.#load().then((orchestrator) => (this.#shutdown ? undefined : operation(orchestrator)));
    this.#activeExternalMeetingTasks.add(task);
    try {
      return await task;
    } finally {
      this.#activeExternalMeetingTasks.delete(task);
    }
  }

  /** Like `runExternalMeetingTask`, for what only concerns a running take: does not load the orchestrator. */
  async runIfLoaded<Result>(operation: Operation<Result>): Promise<Result | undefined> {
    return this.#loading && this.runExternalMeetingTask(operation);
  }

  /**
   * Like `runExternalMeetingTask`, for a request to start a take. Users can ask before the start-up has started the
   * orchestrator, without which the dock's buttons and a screen lock have no effect on the take.
   */
  runStartRequest<Result>(operation: Operation<Result>): Promise<Result | undefined> {
    return this.runExternalMeetingTask((orchestrator) => {
      orchestrator.start();
      return operation(orchestrator);
    });
  }

  async startExternalMeetingOrchestrator(): Promise<void> {
    await this.runExternalMeetingTask((orchestrator) => orchestrator.start());
  }

  /** Follows the buttons of the toolbar, the menus and the tray. */
  listenForTranscriptionClicks(): Undo {
    return combineUndos(
      listen(EXTERNAL_TRANSCRIPTION_BUTTON_CLICKED, () => {
        const activePage = getActiveWorkspaceTabContents();
        this.runStartRequest(({ requests }) => requests.startFromToolbar(activePage)).catch((error) =>
          logger.error("Failed to start external transcription:", error),
        );
      }),
      listen(EXTERNAL_TRANSCRIPTION_STOP_CLICKED, () => {
        this.runIfLoaded((orchestrator) => orchestrator.stopTranscription("toolbar-stop-click")).catch(
          (error) => logger.error("Failed to stop external transcription:", error),
        );
      }),
    );
  }

  /** Refuses new takes. Resolves once the running one has been sent and closed. Never rejects. */
  prepareExternalMeetingForShutdown(): Promise<void> {
    this.#shutdown ??= this.#prepareForShutdown();
    return this.#shutdown;
  }

  stopExternalMeetingOrchestrator(): void {
    this.#loading?.then(
      (orchestrator) => orchestrator.stop(),
      () => {},
    );
  }

  #load(): Promise<ExternalMeetingOrchestrator> {
    this.#loading ??= import("./orchestrator/externalMeetingOrchestrator.ts")
      .then(({ ExternalMeetingOrchestrator }) => new ExternalMeetingOrchestrator())
      .catch((error) => {
        this.#loading = undefined;
        throw error;
      });
    return this.#loading;
  }

  async #prepareForShutdown(): Promise<void> {
    const orchestrator = await this.#loading?.catch((error) => {
      logger.error("[Main before-quit] External meeting orchestrator import failed:", error);
      return undefined;
    });
    const results = await Promise.allSettled([
      orchestrator?.prepareForShutdown(),
      ...this.#activeExternalMeetingTasks,
    ]);
    for (const result of results) {
      if (result.status === "rejected")
        logger.error("[Main before-quit] External meeting shutdown task failed:", result.reason);
    }
  }
}
