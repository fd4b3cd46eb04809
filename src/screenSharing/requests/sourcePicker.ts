/*
 * Runs at most one source dialog at a time and turns its outcome into a promise. `pick` records
 * the open picker, dispatches the request action and returns the promise; the store listeners
 * registered by `start` settle it when a response, a dismissal or a replacing dialog arrives.
 * `cancel`, which the timeout and `shutDown` also use, only dispatches a dismissal and relies on
 * those listeners to do the closing. So `start` has to run before the first `pick`, and its undo
 * must not run while a picker is open.
 */
import { listForegroundPipWindows } from "../../calls/pictureInPicture/pipRegistry.ts";
import { createListeners } from "../../lang/listeners.shared.ts";
import { combineUndos, type Undo } from "../../lang/undo.shared.ts";
import { isBoundedString, isRecord } from "../../lang/values.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { isWindowOnScreen } from "../../platform/windowPresence.ts";
import { getLiveRootWindow } from "../../rootWindow/rootWindow.ts";
import { revealRootWindowForUserActivation } from "../../rootWindow/visibility.ts";
import { setScreenSharingCoveredWidth } from "../../state/live/screenSourcePresets.shared.ts";
import type { ActionPayloads } from "../../store/actionPayloads.shared.ts";
import {
  CLEAR_CACHE_TRIGGERED,
  EXTERNAL_MEETING_SETTINGS_DIALOG_OPENED,
  MENU_BAR_ABOUT_CLICKED,
  OVERLAY_DIALOG_UNAVAILABLE,
  SCREEN_SHARING_DIALOG_DISMISSED,
  WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_REQUESTED,
  WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_RESPONDED,
} from "../../store/actions.shared.ts";
import { dispatch, listen } from "../../store/store.shared.ts";
import type { CaptureSources } from "./captureSources.ts";
import { showSourcePickerTimedOutNotice } from "./sharingNotices.ts";

const logger = createLogger("screen-sharing/main");

const SCREEN_SHARING_SOURCE_REQUEST_TIMEOUT_MS = 120_000;
/**
 * Counts only the requests that wait behind the one that opened the picker, so up to nine callers
 * can be pending at once.
 */
const MAX_QUEUED_SOURCE_REQUESTS = 8;
const MAX_SOURCE_ID_LENGTH = 512;

/** Actions that put another dialog in the picker's place. */
const SCREEN_PICKER_REPLACEMENT_ACTIONS: readonly string[] = [
  CLEAR_CACHE_TRIGGERED,
  EXTERNAL_MEETING_SETTINGS_DIALOG_OPENED,
  MENU_BAR_ABOUT_CLICKED,
  OVERLAY_DIALOG_UNAVAILABLE,
];

/** How the picker opens. */
export type ScreenSharingPickerDefaults =
  ActionPayloads[typeof WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_REQUESTED];

export type ScreenSharingSourceSelection = NonNullable<
  ActionPayloads[typeof WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_RESPONDED]
>;

/**
 * Copies just the two checked fields into a new object. Anything malformed becomes null, which
 * closes the picker as if nothing had been picked.
 */
function readSelection(payload: unknown): ScreenSharingSourceSelection | null {
  if (!isRecord(payload)) return null;
  const { sourceId, includeSystemAudio } = payload;
  const isValid = isBoundedString(sourceId, MAX_SOURCE_ID_LENGTH) && typeof includeSystemAudio === "boolean";
  return isValid ? { sourceId, includeSystemAudio } : null;
}

/**
 * Exists exactly as long as the picker is open. Waiting callers share its `picked` promise.
 */
interface OpenPicker {
  readonly picked: PromiseWithResolvers<ScreenSharingSourceSelection | null>;
  readonly timer: NodeJS.Timeout;
  queuedRequests: number;
}

/** The overlay's dialog in which the user picks a screen or window to capture. */
export class SourcePicker {
  readonly #sources: CaptureSources;
  readonly #openListeners = createListeners((error) => logger.error("Source picker listener failed", error));
  #open: OpenPicker | undefined;
  /**
   * Is never reset, so each `pick` after `shutDown` gives null.
   */
  #isShutDown = false;

  constructor(sources: CaptureSources) {
    this.#sources = sources;
  }

  get isScreenSharingSourcePickerActive(): boolean {
    return this.#open !== undefined;
  }

  /** Calls the listener whenever `isScreenSharingSourcePickerActive` changes. */
  readonly onOpenChange = this.#openListeners.add;

  start(): Undo {
    return combineUndos(
      listen(
        ({ type }) => SCREEN_PICKER_REPLACEMENT_ACTIONS.includes(type),
        () => this.cancel(),
      ),
      listen(WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_RESPONDED, ({ payload }) =>
        this.#finishActiveSourceRequest(readSelection(payload)),
      ),
      listen(SCREEN_SHARING_DIALOG_DISMISSED, () => this.#finishActiveSourceRequest(null)),
    );
  }

  /**
   * Resolves to null if the user picks nothing. Requests that arrive while the picker is open also get null when it
   * closes, so that a page cannot open one picker after another.
   */
  async pick(defaults: ScreenSharingPickerDefaults): Promise<ScreenSharingSourceSelection | null> {
    if (this.#isShutDown) return null;
    if (this.#open) {
      // With eight requests already waiting, the next one gets null at once instead of when the
      // picker closes.
      if (this.#open.queuedRequests === MAX_QUEUED_SOURCE_REQUESTS) return null;
      this.#open.queuedRequests += 1;
      // Drops the selection: the user's choice goes to the first caller alone, and this one merely
      // learns that the picker has closed.
      return this.#open.picked.promise.then(() => null);
    }
    // Unreferenced, so that a forgotten picker does not by itself keep the process running for two
    // minutes.
    const timer = setTimeout(() => {
      this.cancel();
      void showSourcePickerTimedOutNotice();
    }, SCREEN_SHARING_SOURCE_REQUEST_TIMEOUT_MS).unref();
    const picked = Promise.withResolvers<ScreenSharingSourceSelection | null>();
    // Must be set before the notification and the dispatch below, because listeners read
    // `isScreenSharingSourcePickerActive` and the overlay may list sources only while it is true.
    this.#open = { picked, timer, queuedRequests: 0 };
    this.#openListeners.notify();
    this.#sources.resetScreenShareThumbnailCadence();
    // Measured before the dispatch, so that whatever reacts to the request finds the width for
    // this opening and not for an earlier one.
    setScreenSharingCoveredWidth(measureCoveredWidth());
    dispatch({ type: WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_REQUESTED, payload: defaults });
    revealRootWindowForSourcePicker();
    // Uses the local `picked`, since `#open` may already be cleared if something closed the picker
    // during the dispatch.
    return picked.promise;
  }

  /** Closes the picker without a selection. */
  cancel(): void {
    // The check keeps a replacing dialog from sending a stray dismissal when no picker is open.
    if (this.#open) dispatch({ type: SCREEN_SHARING_DIALOG_DISMISSED });
  }

  /** Closes the picker for good. */
  shutDown(): void {
    // Set before cancelling, so that a caller that asks again as soon as it is answered cannot
    // open a new picker.
    this.#isShutDown = true;
    this.cancel();
  }

  #finishActiveSourceRequest(selection: ScreenSharingSourceSelection | null): void {
    // The first outcome wins; a dismissal that follows a response finds nothing open and is
    // ignored.
    if (!this.#open) return;
    const { picked, timer } = this.#open;
    clearTimeout(timer);
    // Cleared before anyone is told, so that listeners see the picker as closed and may call
    // `pick` again.
    this.#open = undefined;
    picked.resolve(selection);
    this.#openListeners.notify();
  }
}

/** Ignores a call that the user has moved to the left half of the window, away from the picker's buttons. */
function measureCoveredWidth(): number {
  const area = getLiveRootWindow()?.getContentBounds();
  if (!area) return 0;
  // For a content area at x 0 that is 1200 wide, a call window at x 800 with width 300 has its
  // centre at 950, beyond 600, and covers 1200 - 800 = 400. One at x 100 has its centre at 250 and
  // is left out.
  const widths = listForegroundPipWindows()
    .filter(isWindowOnScreen)
    .map((window) => window.getBounds())
    .filter(({ x, width }) => x + width / 2 > area.x + area.width / 2)
    .map(({ x }) => area.x + area.width - x);
  // The 0 covers an empty list, for which `Math.max` would give -Infinity, and a window wholly
  // beyond the right edge, whose width is negative.
  return Math.max(0, ...widths);
}

/**
 * A failed reveal is only logged; the picker stays open until it is answered or times out.
 */
function revealRootWindowForSourcePicker(): void {
  const window = getLiveRootWindow();
  if (window && isWindowOnScreen(window)) return;
  revealRootWindowForUserActivation().catch((error) =>
    logger.warn("Failed to reveal the app window for the source picker", error),
  );
}
