/*
 * Takes a display-media request through admission, the OS permission, the choice of a source and
 * the grant, and passes the result to Electron's callback. A stage refuses by returning nothing,
 * and an error on the way is logged and becomes a refusal as well. The page can navigate or lose
 * its claim during a wait, so admission creates a check that later stages repeat. On Wayland the
 * system's picker does the choosing; elsewhere the app's own picker returns an id, which is looked
 * up in a fresh listing. The grant is activated last, and withdrawn if the callback throws.
 */
import {
  BrowserWindow,
  type DisplayMediaRequestHandlerHandlerRequest,
  type Streams,
  type WebContents,
  type WebFrameMain,
  webContents,
} from "electron";
import { ensureScreenCaptureAccessResult } from "../../calls/permissions/screenCaptureAccess.ts";
import { isMainFrame } from "../../ipc/pageSecurity.ts";
import { withPromiseTimeout } from "../../lang/time.shared.ts";
import { tryParseUrl } from "../../lang/urls.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import {
  supportsScreenShareSystemAudio,
  usesWaylandScreenCapture,
} from "../../platform/captureSupport.shared.ts";
import { isSessionLocked } from "../../platform/sessionLock.ts";
import { getLiveRootWindow } from "../../rootWindow/rootWindow.ts";
import { isWorkspaceNavigationUrlAllowed } from "../../servers/workspaceUrls.shared.ts";
import {
  captureWorkspacePermissionLifetime,
  onWorkspacePermissionsInvalidated,
} from "../../workspaceContents/documentLifetimes.ts";
import { markWorkspaceNativeMediaContinuation } from "../../workspaceContents/userGestures.ts";
import {
  getServerUrlByWebContentsId,
  isActiveWorkspaceTabContents,
} from "../../workspaceContents/workspaceContents.ts";
import type { CaptureGrants, PickedSource } from "../captureGrants.ts";
import type { CaptureOutcomes } from "./captureOutcomes.ts";
import type { CaptureSources } from "./captureSources.ts";
import {
  showScreenSharingAlreadyActiveDialog,
  showScreenSharingSourceGoneDialog,
  showScreenSharingStillStoppingDialog,
} from "./sharingNotices.ts";
import type {
  ScreenSharingPickerDefaults,
  ScreenSharingSourceSelection,
  SourcePicker,
} from "./sourcePicker.ts";

const logger = createLogger("screen-sharing/display-media");

/**
 * Limits the lookup after a pick, in which nobody has to choose anything.
 */
const SELECTION_CHECK_TIMEOUT_MS = 15_000;
/**
 * Longer, because the user is choosing in the system's picker while this runs.
 */
const PORTAL_SELECTION_TIMEOUT_MS = 120_000;

type Request = DisplayMediaRequestHandlerHandlerRequest;

/**
 * Used when the page has set no preference, or an earlier request has used it up.
 */
const DEFAULT_PICKER_DEFAULTS: ScreenSharingPickerDefaults = { kind: "screen", includeSystemAudio: false };

interface Dependencies {
  readonly grants: CaptureGrants;
  readonly sources: CaptureSources;
  readonly picker: Pick<SourcePicker, "pick" | "cancel">;
  readonly outcomes: CaptureOutcomes;
  /** Returns a function that stops what is shared now, unless something else is shared by then. */
  readonly captureScreenSharingStopAction: () => () => void;
}

/** A request from the main frame of a hosted page. */
interface DisplayMediaRequestState {
  readonly requestingWebContents: WebContents;
  /**
   * The grant is activated for this frame, and withdrawn from it if the answer fails.
   */
  readonly requestingFrame: WebFrameMain;
  /**
   * Tells sound that the user declined from sound that the page never wanted.
   */
  readonly isAudioRequested: boolean;
  readonly requestedPickerDefaults: ScreenSharingPickerDefaults;
  /** Call after every wait. */
  isRequestStillEligible(): boolean;
}

/** Decides what `getDisplayMedia` returns to a hosted page: the source that the user picks, or nothing. */
export class DisplayMediaRequests {
  readonly #grants: CaptureGrants;
  readonly #sources: CaptureSources;
  readonly #picker: Dependencies["picker"];
  readonly #outcomes: CaptureOutcomes;
  readonly #captureScreenSharingStopAction: () => () => void;
  /**
   * An entry serves one request. The keys are weak, so an unused entry does not keep a closed page
   * alive.
   */
  readonly #preferredScreenSourceKind = new WeakMap<WebContents, ScreenSharingPickerDefaults>();
  /**
   * Stays true until the enumeration itself settles, even if the request has timed out before
   * that.
   */
  #isPortalOpen = false;
  #isExplaining = false;

  constructor({ grants, sources, picker, outcomes, captureScreenSharingStopAction }: Dependencies) {
    this.#grants = grants;
    this.#sources = sources;
    this.#picker = picker;
    this.#outcomes = outcomes;
    this.#captureScreenSharingStopAction = captureScreenSharingStopAction;
  }

  /** Sets how the picker opens for the page's next request. */
  setPickerDefaults(contents: WebContents, defaults: ScreenSharingPickerDefaults): void {
    this.#preferredScreenSourceKind.set(contents, defaults);
  }

  /**
   * An arrow function, so it keeps its `this` when it is passed on as a bare handler.
   */
  readonly handleDisplayMediaRequest = async (
    request: Request,
    answer: (streams: Streams) => void,
  ): Promise<void> => {
    // Declared outside the `try`, because the last `catch` needs the frame.
    let page: DisplayMediaRequestState | undefined;
    let streams: Streams | null = null;
    try {
      page = this.#admit(request);
      streams = page ? await this.#resolveDisplayMediaRequest(page) : null;
    } catch (error) {
      logger.error("[screen-share] Display-media request failed:", error);
    }
    // Separate from the block above, so that an error while deciding still leads to an answer,
    // which is then null.
    try {
      // The type lacks null, which refuses the request. Electron throws for an empty object.
      answer(streams as Streams);
    } catch (error) {
      logger.error("[screen-share] Display-media request failed:", error);
      // Streams exist only once the grant is active, so a failed answer would leave the page
      // holding a share that never started. They also imply an admitted page, hence the `!`.
      if (streams) this.#grants.withdrawSource(page!.requestingFrame);
    }
  };

  /** Returns undefined if the page may not capture at all, and tells the user if it is for another share. */
  #admit({
    frame,
    securityOrigin,
    userGesture,
    audioRequested,
  }: Request): DisplayMediaRequestState | undefined {
    const contents = frame && webContents.fromFrame(frame);
    const serverUrl = contents && getServerUrlByWebContentsId(contents.id);
    const origin = tryParseUrl(securityOrigin)?.origin;
    if (!contents || !serverUrl || !isMainFrame(frame, contents)) {
      logger.debug("[screen-share] Rejected a display-media request from outside a hosted page");
      return undefined;
    }
    this.#outcomes.resetSystemAudioSelection(contents, frame);
    const requestedPickerDefaults = this.#preferredScreenSourceKind.get(contents) ?? DEFAULT_PICKER_DEFAULTS;
    // Removed before the checks below, so a refused request uses up the preference too.
    this.#preferredScreenSourceKind.delete(contents);
    // Taken before the first wait, so that it stands for the document that made the request.
    const hasSameDocument = captureWorkspacePermissionLifetime(contents);
    // Compares the present state of the page with the origin and server URL noted at admission, so
    // it can turn false between two calls.
    const isTrusted = () =>
      hasSameDocument() &&
      isActiveWorkspaceTabContents(contents) &&
      isMainFrame(frame, contents) &&
      frame.origin === origin &&
      getServerUrlByWebContentsId(contents.id) === serverUrl &&
      isWorkspaceNavigationUrlAllowed(frame.url, serverUrl);
    // Kept apart from `isTrusted` because the refusals differ: an untrusted page is turned away
    // silently, while a trusted one that cannot get the grant may get an explanation.
    const canGrant = () => this.#grants.canGrantScreenSharingForFrame(frame);
    if (userGesture && isTrusted() && canGrant()) {
      // Leaves out the user gesture, which matters only at the moment of asking.
      const isRequestStillEligible = () => isTrusted() && canGrant();
      return {
        requestingWebContents: contents,
        requestingFrame: frame,
        isAudioRequested: audioRequested,
        requestedPickerDefaults,
        isRequestStillEligible,
      };
    }
    logger.debug("[screen-share] Rejected display-media request", { userGesture, isTrusted: isTrusted() });
    // Not awaited, so the page gets its refusal while the notice is still open.
    if (userGesture && isTrusted() && this.#grants.isTaken) void this.#explainRunningShare(contents);
    return undefined;
  }

  /** Shows one notice at a time, because a page can repeat its request for as long as a click counts. */
  async #explainRunningShare(contents: WebContents): Promise<void> {
    if (this.#isExplaining) return;
    // Set before the first wait, so two requests that arrive together cannot both get past the
    // check.
    this.#isExplaining = true;
    try {
      // The stop action is captured before the notice opens, so a late press cannot stop a share
      // that began in the meantime.
      if (this.#grants.isScreenSharingHeldBy(contents)) await showScreenSharingStillStoppingDialog();
      else await showScreenSharingAlreadyActiveDialog(this.#captureScreenSharingStopAction());
    } finally {
      this.#isExplaining = false;
    }
  }

  async #resolveDisplayMediaRequest(page: DisplayMediaRequestState): Promise<Streams | null> {
    const { requestingWebContents } = page;
    const access = await ensureScreenCaptureAccessResult(
      getLiveRootWindow() ?? BrowserWindow.getFocusedWindow() ?? undefined,
    );
    // Recorded before eligibility is looked at, so the reason is kept even if the page has changed
    // during the wait.
    if (access !== "granted") this.#outcomes.rememberScreenCaptureFailure(requestingWebContents, access);
    if (access !== "granted" || !page.isRequestStillEligible()) return null;

    if (usesWaylandScreenCapture(process.platform, process.env)) {
      // A capture through the system's picker is answered without sound, so a wish for it counts
      // as declined whatever is picked.
      if (page.isAudioRequested) this.#outcomes.markSystemAudioDeclined(requestingWebContents);
      return this.#respondWithDisplayMediaSource(page, await this.#requestPortalSource(), false);
    }
    const selection = await this.#askUser(page);
    // Checked here as well as at the end, which spares a listing for a page that can no longer
    // capture.
    if (!selection || !page.isRequestStillEligible()) return null;
    return this.#respondToDisplayMediaSelection(page, selection);
  }

  async #askUser({
    requestingWebContents,
    requestedPickerDefaults,
  }: DisplayMediaRequestState): Promise<ScreenSharingSourceSelection | null> {
    // The picker must close then, for example when the user minimises the window: a choice would be refused.
    const stopWatching = onWorkspacePermissionsInvalidated(requestingWebContents, () =>
      this.#picker.cancel(),
    );
    try {
      // The `await` matters: without it, `finally` would stop the watching while the picker is
      // still open.
      return await this.#picker.pick(requestedPickerDefaults);
    } finally {
      // Needed on failure too, or a later change of this page could cancel the picker of another
      // request.
      stopWatching();
    }
  }

  /** Enumerating sources on Wayland opens the system's own picker, of which there can be only one. */
  async #requestPortalSource(): Promise<PickedSource | undefined> {
    // A second request is refused at once and does not queue.
    if (this.#isPortalOpen) return undefined;
    this.#isPortalOpen = true;
    // Attached to the enumeration and not to the timeout below, since the system's picker may
    // still be open after the two minutes.
    const picking = this.#sources.findAll().finally(() => {
      this.#isPortalOpen = false;
    });
    const message = "System screen source selection timed out";
    const [source, ...others] = await withPromiseTimeout(picking, PORTAL_SELECTION_TIMEOUT_MS, message);
    // With no source or several, there is no single choice to hand over, so the request is
    // refused.
    return source && others.length === 0 ? { source, isPortalCapture: true } : undefined;
  }

  /** The picker's list can be some seconds old, so looks the source up again. */
  async #respondToDisplayMediaSelection(
    page: DisplayMediaRequestState,
    { sourceId, includeSystemAudio }: ScreenSharingSourceSelection,
  ): Promise<Streams | null> {
    const sources = await withPromiseTimeout(
      this.#sources.findAll(),
      SELECTION_CHECK_TIMEOUT_MS,
      "Selected screen source validation timed out",
    );
    // Comes before the source is looked for, so the choice is kept even if the window has gone.
    if (page.isAudioRequested && !includeSystemAudio)
      this.#outcomes.markSystemAudioDeclined(page.requestingWebContents);
    const source = sources.find(({ id }) => id === sourceId);
    if (!source) {
      // A page that has lost its claim in the meantime gets no notice.
      if (page.isRequestStillEligible()) void showScreenSharingSourceGoneDialog();
      return null;
    }
    // If the page and the user both want sound but the OS cannot capture it, the share goes ahead
    // with video alone and nothing is marked as declined.
    const hasSystemAudio =
      page.isAudioRequested &&
      includeSystemAudio &&
      supportsScreenShareSystemAudio(process.platform, process.getSystemVersion());
    return this.#respondWithDisplayMediaSource(page, { source, isPortalCapture: false }, hasSystemAudio);
  }

  async #respondWithDisplayMediaSource(
    page: DisplayMediaRequestState,
    picked: PickedSource | undefined,
    hasSystemAudio: boolean,
  ): Promise<Streams | null> {
    // The lock screen ends a running capture, so none may start after it.
    if (!picked || (await isSessionLocked()) || !page.isRequestStillEligible()) return null;
    // No wait lies between the last check and this call, so the page cannot change in between. It
    // can still refuse, which ends the request without streams.
    if (!this.#grants.activateScreenSharingOverlayForGrantedFrame(page.requestingFrame, picked)) return null;
    // The page may add a microphone or camera to the share without another click.
    markWorkspaceNativeMediaContinuation(page.requestingWebContents);
    // Without sound, the `audio` key is left out altogether.
    return { video: picked.source, ...(hasSystemAudio && { audio: "loopback" as const }) };
  }
}
