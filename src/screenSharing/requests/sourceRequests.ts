/*
 * Answers source requests that arrive as store actions, using response actions that carry the same
 * id. `#admit` opens the picker for the first id, queues or refuses later ones, and `#finish`
 * answers the active id with the selection and the queued ids with null. A user's choice, a
 * dismissal, a replacing dialog, the timeout and `close` all end in `#finish`, so each admitted id
 * is answered once per picker. Nothing is received until `start` has run.
 */
import { combineUndos, type Undo } from "../../lang/undo.shared.ts";
import { isBoundedString, isRecord } from "../../lang/values.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { isWindowOnScreen } from "../../platform/windowPresence.ts";
import { getLiveRootWindow } from "../../rootWindow/rootWindow.ts";
import { revealRootWindowForUserActivation } from "../../rootWindow/visibility.ts";
import type { ActionPayloads } from "../../store/actionPayloads.shared.ts";
import { isResponse } from "../../store/actionRecords.shared.ts";
import type { DesktopAction } from "../../store/actions.shared.ts";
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
const MAX_QUEUED_SOURCE_REQUESTS = 8;
const MAX_SOURCE_ID_LENGTH = 512;
/**
 * An id outside this limit is ignored without an answer.
 */
const MAX_REQUEST_ID_LENGTH = 128;

/** Actions that put another dialog in the picker's place. */
const SCREEN_PICKER_REPLACEMENT_ACTIONS: readonly string[] = [
  CLEAR_CACHE_TRIGGERED,
  EXTERNAL_MEETING_SETTINGS_DIALOG_OPENED,
  MENU_BAR_ABOUT_CLICKED,
  OVERLAY_DIALOG_UNAVAILABLE,
];

export type ScreenSharingSourceSelection = NonNullable<
  ActionPayloads[typeof WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_RESPONDED]
>;

/**
 * Dismissals come through here too and give null by their type, as does a response with malformed
 * fields.
 */
function readSelection({ type, payload }: DesktopAction): ScreenSharingSourceSelection | null {
  if (type !== WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_RESPONDED || !isRecord(payload)) return null;
  const { sourceId, includeSystemAudio } = payload;
  const isValid = isBoundedString(sourceId, MAX_SOURCE_ID_LENGTH) && typeof includeSystemAudio === "boolean";
  return isValid ? { sourceId, includeSystemAudio } : null;
}

/**
 * Answers the requests for a capture source with what the user picks in the overlay's dialog. Requests that
 * arrive while the picker is open get no source, so that a page cannot open one picker after another.
 */
export class SourceRequests {
  readonly #sources: CaptureSources;
  #active: { readonly id: string; readonly timer: NodeJS.Timeout } | undefined;
  /**
   * Holds ids in order of arrival, without duplicates and without the active id.
   */
  readonly #queuedIds = new Set<string>();
  #isClosed = false;

  constructor(sources: CaptureSources) {
    this.#sources = sources;
  }

  /** True while the picker may list sources. */
  get isPickerActive(): boolean {
    // Turns false as soon as `close` sets its flag, before the open request has been answered.
    return this.#active !== undefined && !this.#isClosed;
  }

  /**
   * The `!isResponse` filter skips the answers that `respond` dispatches under the same action
   * type. Without it, refusing a request while the queue is full would close the open picker with
   * no source.
   */
  start(): Undo {
    return combineUndos(
      listen(
        ({ type }) => SCREEN_PICKER_REPLACEMENT_ACTIONS.includes(type),
        () => this.cancel(),
      ),
      listen(WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_REQUESTED, ({ meta }) => this.#admit(meta?.id)),
      listen(
        (action) =>
          (action.type === WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_RESPONDED && !isResponse(action)) ||
          action.type === SCREEN_SHARING_DIALOG_DISMISSED,
        (action) => this.#finish(readSelection(action)),
      ),
    );
  }

  /** Answers the open picker's request without a source. */
  cancel(): void {
    this.#finish(null);
  }

  /** Refuses all requests from now on. */
  close(): void {
    // Set before cancelling, so that a request sent in reaction to the answer is refused instead
    // of opening a picker.
    this.#isClosed = true;
    this.cancel();
  }

  /**
   * With "a" open and "b" waiting, another "a" or "b" is dropped, because the pending answer
   * already carries that id. A new id waits while fewer than eight do, and is otherwise refused at
   * once.
   */
  #admit(id: unknown): void {
    if (!isBoundedString(id, MAX_REQUEST_ID_LENGTH, false)) return;
    if (this.#isClosed) respond(id, null);
    else if (!this.#active) this.#open(id);
    else if (id === this.#active.id || this.#queuedIds.has(id)) return;
    else if (this.#queuedIds.size < MAX_QUEUED_SOURCE_REQUESTS) this.#queuedIds.add(id);
    else respond(id, null);
  }

  #open(id: string): void {
    // Unreferenced, so that it does not keep the process running by itself. The requests are
    // answered before the notice is shown.
    const timer = setTimeout(() => {
      this.cancel();
      void showSourcePickerTimedOutNotice();
    }, SCREEN_SHARING_SOURCE_REQUEST_TIMEOUT_MS).unref();
    this.#active = { id, timer };
    this.#sources.resetScreenShareThumbnailCadence();
    const window = getLiveRootWindow();
    // A window that is already on screen needs no reveal.
    if (window && isWindowOnScreen(window)) return;
    revealRootWindowForUserActivation().catch((error) =>
      logger.warn("Failed to reveal the app window for the source picker", error),
    );
  }

  /**
   * Does nothing if no picker is open, so a second ending of the same request is harmless.
   */
  #finish(selection: ScreenSharingSourceSelection | null): void {
    const active = this.#active;
    if (!active) return;
    clearTimeout(active.timer);
    this.#active = undefined;
    // Copied and cleared before the first dispatch, since a response may prompt a new request.
    // That request then opens a picker with an empty queue, and the loop below still answers only
    // the old ids.
    const queuedIds = [...this.#queuedIds];
    this.#queuedIds.clear();
    respond(active.id, selection);
    for (const id of queuedIds) respond(id, null);
  }
}

/** Also closes the picker, through the open-dialog mirror. */
function respond(id: string, payload: ScreenSharingSourceSelection | null): void {
  dispatch({
    type: WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_RESPONDED,
    payload,
    meta: { response: true, id },
  });
}
