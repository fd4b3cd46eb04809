import { app, type Display, Notification } from "electron";
import { t } from "../../i18n/translate.shared.ts";
import { combineUndos, type Undo } from "../../lang/undo.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { getBannerBody } from "../../notifications/presentation/nativeOptions.ts";
import { chooseDisplay } from "../../rootWindow/floatingWindow/chooseDisplay.ts";
import {
  FloatingWindow,
  type FloatingWindowFailure,
} from "../../rootWindow/floatingWindow/floatingWindow.ts";
import {
  emitTranscriptionIndicatorCommand,
  setTranscriptionIndicatorState,
  subscribeTranscriptionIndicatorLevel,
  subscribeTranscriptionIndicatorState,
  type TranscriptionIndicatorState,
} from "../../state/live/transcriptionIndicator.ts";
import { computeLayout } from "./computeLayout.ts";
import {
  DOCK_LAYOUT_CHANNEL,
  DOCK_LEVEL_CHANNEL,
  DOCK_LINES_CHANNEL,
  DOCK_STATE_CHANNEL,
} from "./dockProtocol.shared.ts";
import { TranscriptPoll } from "./transcriptPoll.ts";

const logger = createLogger("transcription-dock");

const BACKGROUND = "#131318";
const MAX_RECOVERIES = 3;
const UNRESPONSIVE_GRACE_MS = 5000;
/** The audio levels, from 0 to 1, that light the first, second and third dot. */
const DOCK_DOT_THRESHOLDS = [0.06, 0.28, 0.55];

/** The small control at the screen's right edge that shows a running transcription. */
class TranscriptionDock {
  #undo: Undo | undefined;
  #window: FloatingWindow | undefined;
  #state: TranscriptionIndicatorState | null = null;
  #isExpanded = false;
  #litDots = 0;
  /** Where the user has dragged the pill, as a fraction of the work area's height. */
  #pillPosition: number | undefined;
  /** The dock stays on one display during a transcription. */
  #displayId: number | undefined;
  #recoveries = 0;
  /** Kept, because a notification without a reference loses its events. */
  #unavailableNotice: Notification | undefined;
  readonly #transcript = new TranscriptPoll({
    canRead: () => this.#state?.pausedAt === null && this.#state.status !== "finishing",
    publish: (lines) => this.#window?.send(DOCK_LINES_CHANNEL, lines),
  });

  setUp(): void {
    this.#undo ??= combineUndos(
      subscribeTranscriptionIndicatorState((state) => this.#handleIndicatorState(state)),
      subscribeTranscriptionIndicatorLevel((level) => this.#showLevel(level)),
    );
  }

  tearDown(): void {
    if (!this.#undo) return;
    // Also hides the transcription in the tray and the toolbar.
    setTranscriptionIndicatorState(null);
    this.#undo();
    this.#undo = undefined;
    this.#pillPosition = undefined;
  }

  #handleIndicatorState(state: TranscriptionIndicatorState | null): void {
    this.#state = state;
    if (state) {
      this.#window?.send(DOCK_STATE_CHANNEL, state);
      this.#refreshVisibility();
      return;
    }
    this.#destroyWindow();
    this.#litDots = 0;
    this.#recoveries = 0;
    this.#unavailableNotice = undefined;
    this.#displayId = undefined;
  }

  #showLevel(level: number): void {
    const litDots = DOCK_DOT_THRESHOLDS.filter((threshold) => level >= threshold).length;
    if (litDots === this.#litDots) return;
    this.#litDots = litDots;
    this.#window?.send(DOCK_LEVEL_CHANNEL, litDots);
  }

  #refreshVisibility(): void {
    if (!this.#window && this.#recoveries < MAX_RECOVERIES) this.#createWindow();
    if (!this.#window?.isReady) return;
    this.#layOut();
    this.#window.show();
  }

  #layOut(): void {
    if (!this.#window?.isAlive) return;
    const { bounds, shape, ...layout } = computeLayout(
      this.#resolveDisplay().workArea,
      this.#isExpanded,
      this.#pillPosition,
    );
    this.#window.placeAt(bounds);
    if (process.platform !== "darwin") this.#window.window.setShape(shape);
    this.#window.send(DOCK_LAYOUT_CHANNEL, layout);
  }

  #resolveDisplay(): Display {
    const display = chooseDisplay(this.#displayId);
    this.#displayId = display.id;
    return display;
  }

  #createWindow(): void {
    const { bounds } = computeLayout(this.#resolveDisplay().workArea, false, this.#pillPosition);
    const floating = new FloatingWindow({
      page: "transcription-dock.html",
      bridge: "transcriptionDock.bridge.js",
      readyChannel: "transcription-dock/ready",
      unresponsiveTimeoutMs: UNRESPONSIVE_GRACE_MS,
      appearance: { ...bounds, opaqueColor: BACKGROUND },
      onReady: () => {
        floating.send(DOCK_STATE_CHANNEL, this.#state);
        floating.send(DOCK_LEVEL_CHANNEL, this.#litDots);
        this.#refreshVisibility();
      },
      onFailure: (failure) => this.#handleFailure(failure),
      onDisplayChange: () => this.#layOut(),
    });
    floating.on("transcription-dock/command", emitTranscriptionIndicatorCommand);
    floating.on("transcription-dock/hover", (isHovered) => this.#setExpanded(isHovered));
    floating.on("transcription-dock/move", (pillTop) => this.#movePill(pillTop));
    this.#window = floating;
  }

  #destroyWindow(): void {
    this.#transcript.stop();
    this.#transcript.forgetPublished();
    this.#isExpanded = false;
    const window = this.#window;
    this.#window = undefined;
    window?.destroy();
  }

  #setExpanded(isExpanded: boolean): void {
    if (isExpanded === this.#isExpanded) return;
    this.#isExpanded = isExpanded;
    this.#layOut();
    if (isExpanded) this.#transcript.start();
    else this.#transcript.stop();
  }

  #movePill(pillTop: number): void {
    const { workArea } = this.#resolveDisplay();
    if (workArea.height <= 0) return;
    this.#pillPosition = (pillTop - workArea.y) / workArea.height;
    this.#layOut();
  }

  #handleFailure(failure: FloatingWindowFailure): void {
    if (failure.kind === "closed") {
      // The next change of the state creates a new window.
      this.#destroyWindow();
      return;
    }
    if (failure.kind === "load-failed") logger.warn("Failed to load the transcription dock", failure.error);
    logger.warn(`${describeFailure(failure)}; recreating the dock`);
    this.#destroyWindow();
    if (this.#recoveries >= MAX_RECOVERIES) {
      this.#notifyDockUnavailable();
      return;
    }
    this.#recoveries += 1;
    this.#createWindow();
  }

  #notifyDockUnavailable(): void {
    if (this.#unavailableNotice || !Notification.isSupported()) return;
    try {
      this.#unavailableNotice = new Notification({
        title: t("screenSharing.transcriptionDock.unavailableTitle"),
        body: getBannerBody({
          body: t("screenSharing.transcriptionDock.unavailableBody", { appName: app.getName() }),
        }),
        silent: true,
      });
      this.#unavailableNotice.show();
    } catch (error) {
      logger.warn("Could not say the transcription dock is unavailable", error);
    }
  }
}

function describeFailure(failure: FloatingWindowFailure): string {
  if (failure.kind === "crashed") return `Dock renderer exited (${failure.reason})`;
  return failure.kind === "unresponsive" ? "Dock stayed unresponsive" : "Dock failed to load";
}

const dock = new TranscriptionDock();

export const setupTranscriptionDock = (): void => dock.setUp();
export const cleanupTranscriptionDock = (): void => dock.tearDown();
