import type { Protocol } from "devtools-protocol";
import type { LoadURLOptions } from "electron";
import { createEvent, emitSafely } from "../../shell/shellEvents.ts";
import { getApplication } from "../applicationHooks.ts";
import type { DevtoolsSession } from "../browser/connection.ts";
import { isBrowserScheme } from "../network/browserSchemes.shared.ts";
import { ABORTED, type NetError, parseNetError } from "../network/netErrors.ts";
import { fromBrowserUrl, toBrowserUrl } from "../network/schemes.ts";
import type { Page } from "../pages/chromiumPage.ts";
import { History } from "./history.ts";
import { LoadingState } from "./loadingState.ts";

/** A cross-document navigation, from its start until it commits or is aborted. */
interface Attempt {
  readonly frameId: string;
  readonly loaderId: string;
  readonly url: string;
  error?: NetError;
  status?: { code: number; text: string };
}

const CLIENT_REDIRECTS: readonly Protocol.Page.ClientNavigationReason[] = [
  "scriptInitiated",
  "metaTagRefresh",
  "httpHeaderRefresh",
];

/** Translates DevTools navigation events into Electron's events, in Electron's order. */
export class Navigation {
  readonly #page: Page;
  readonly history: History;
  readonly loading: LoadingState;
  readonly #attempts = new Map<string, Attempt>();
  /** URLs that the page has requested but Chromium has not started to load, by frame id. */
  readonly #requested = new Map<string, string>();
  /** Frames whose latest navigation the page or the user started. Only those get 'will-navigate'. */
  readonly #pageInitiated = new Set<string>();
  /** Frames whose latest navigation a script or a `<meta>` refresh requested. */
  readonly #clientRedirected = new Set<string>();
  /** URLs from `load` and `reload` that emitted 'did-start-navigation' before Chromium started them. */
  readonly #announced: string[] = [];
  /** The `blob:` URL that the main frame's own script may navigate to. Chromium has not started to load it. */
  #allowedBlobUrl: string | undefined;
  /** Set if the latest navigation that a page has requested for its main frame is one to a `blob:` URL. */
  #blobRequest: { readonly url: string; isAllowed?: boolean } | undefined;
  /** The URL of a navigation that the main process started and that `beforeunload` may still refuse. */
  #awaitingUnload: string | undefined;
  /** The request that delivers the main frame's current document. It can still fail after the commit. */
  #documentLoaderId: string | undefined;
  #renewal: Promise<void> = Promise.resolve();
  /** The URL of the main frame's document, which `getURL()` returns. Kept after a renderer crash. */
  url = "";

  constructor(page: Page) {
    this.#page = page;
    this.history = new History(page);
    this.loading = new LoadingState(page);
  }

  get isAwaitingDocument(): boolean {
    return this.#attempts.has(this.#page.frames.mainFrameId);
  }

  /**
   * Starts a load. 'did-start-loading' is emitted synchronously, and so is 'did-start-navigation' unless the
   * page has a `beforeunload` handler.
   */
  load(address: string, { httpReferrer }: LoadURLOptions): void {
    const browserUrl = URL.parse(toBrowserUrl(address))?.href ?? address;
    const url = fromBrowserUrl(browserUrl);
    const referrer = typeof httpReferrer === "string" ? httpReferrer : httpReferrer?.url;
    const isSameDocument = url.includes("#") && withoutFragment(url) === withoutFragment(this.url);
    this.#announce(url, isSameDocument);
    const navigate = () => this.#page.devtools.send("Page.navigate", { url: browserUrl, referrer });
    this.#start(navigate).catch(() => this.#refuse(url));
  }

  reload(ignoreCache: boolean): void {
    this.#announce(this.url, false);
    this.#start(() => this.#page.devtools.send("Page.reload", { ignoreCache })).catch(() => {});
  }

  /** Updates the bridge script before navigating, because a navigating page accepts no new scripts. */
  #start(navigate: () => Promise<unknown>): Promise<unknown> {
    const refused = this.#page.dialogs.refusal;
    const renewed = Promise.all([this.#renewal, refused]).then(() => this.#page.worlds.renewBridge());
    this.#renewal = renewed;
    return renewed.then(navigate);
  }

  follow(devtools: DevtoolsSession): void {
    // Use `watch`: `allows` needs this state as soon as a request arrives, even while events are held.
    devtools.watch("Page.frameRequestedNavigation", ({ frameId, url, reason }) => {
      this.#requested.set(frameId, url);
      if (CLIENT_REDIRECTS.includes(reason)) this.#clientRedirected.add(frameId);
      else this.#clientRedirected.delete(frameId);
      if (this.#page.frames.isMain(frameId))
        this.#blobRequest = url.startsWith("blob:") ? { url } : undefined;
    });
    devtools.watch("Page.frameStartedNavigating", (started) => this.#attribute(started));
    devtools.watch("Page.frameNavigated", ({ frame }) =>
      this.history.expect(frame.id, frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? "")),
    );
    devtools.watch("Page.navigatedWithinDocument", ({ frameId, url }) => this.history.expect(frameId, url));

    devtools.on("Page.frameStartedNavigating", (started) => this.#begin(started));
    devtools.on("Page.frameStartedLoading", ({ frameId }) => this.loading.start(frameId));
    devtools.on("Page.frameStoppedLoading", ({ frameId }) => this.#stopLoading(frameId));
    devtools.on("Network.requestWillBeSent", ({ type, frameId = "" }) => {
      if (type === "Document" && this.#page.frames.isMain(frameId)) this.#passBeforeUnload();
    });
    devtools.on("Network.responseReceived", ({ loaderId, type, response }) => {
      const attempt = this.#findAttempt(loaderId);
      if (type === "Document" && attempt) {
        attempt.status = { code: response.status, text: response.statusText };
      }
    });
    // A redirect to a scheme that Chromium cannot load is never paused, and shows only in this event.
    devtools.on("Network.requestWillBeSent", ({ frameId, type, redirectResponse, request }) => {
      if (type !== "Document" || !frameId || !redirectResponse || isBrowserScheme(request.url)) return;
      void this.#openExternal(frameId, request.url + (request.urlFragment ?? ""), true);
    });
    devtools.on("Network.loadingFailed", ({ requestId, errorText }) => this.#fail(requestId, errorText));
    devtools.on("Page.frameNavigated", ({ frame }) => {
      const known = this.history.read(devtools, frame.id);
      devtools.hold(known.then(() => this.#commit(frame)));
    });
    devtools.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      const known = this.history.read(devtools, frameId);
      devtools.hold(known.then(() => this.#moveWithinDocument(frameId, url)));
    });
    devtools.on("Page.domContentEventFired", () => {
      this.#emit("dom-ready", {});
      emitSafely(this.#page.frames.main, "dom-ready");
    });
    devtools.on("Page.loadEventFired", () => {
      const { processId, routingId } = this.#page.frames.main;
      this.#emit("did-frame-finish-load", {}, true, processId, routingId);
      this.#emit("did-finish-load", {});
    });
  }

  /** Emits the 'will-*' events before a document request is sent. False if a listener prevented it. */
  allows(frameId: string, url: string, isRedirect: boolean): boolean {
    if (url === this.#page.worlds.settings.refused) return false;
    const isAnnounced = isRedirect || this.#pageInitiated.has(frameId);
    return !isAnnounced || this.#ask(frameId, url, isRedirect);
  }

  /**
   * Returns the URL of the frame's document if that document's script is what sends the frame elsewhere.
   * Chromium counts this as a redirect by the page, and puts the document's URL first in a download's URL chain.
   */
  findRedirectingDocument(frameId: string): string | undefined {
    const isRedirected = this.#pageInitiated.has(frameId) && this.#clientRedirected.has(frameId);
    return isRedirected ? this.#page.frames.find(frameId)?.url || undefined : undefined;
  }

  /** Like `allows`, for a navigation to a `blob:` URL that the main frame is about to start. */
  allowsBlob(url: string): boolean {
    const isAllowed = this.#ask(this.#page.frames.mainFrameId, url, false);
    this.#allowedBlobUrl = isAllowed ? url : undefined;
    return isAllowed;
  }

  /**
   * Decides about a navigation of the main frame that a script in another frame has just requested, if it is
   * one to a `blob:` URL. See inPage/blobNavigation.ts.
   */
  allowsFromFrame(): boolean {
    const request = this.#blobRequest;
    if (!request) return true;
    // `#guardBlob` may have asked already: Chromium can report the start before the frame's question.
    request.isAllowed ??=
      request.url === this.#allowedBlobUrl || this.#ask(this.#page.frames.mainFrameId, request.url, false);
    return request.isAllowed;
  }

  /** Stops a refused navigation to a `blob:` URL that no script holds back. Chromium may commit it first. */
  #guardBlob(url: string): void {
    const isAllowed = this.#blobRequest?.url !== url || this.allowsFromFrame();
    this.#allowedBlobUrl = undefined;
    if (!isAllowed) this.#page.devtools.sendAndForget("Page.stopLoading");
  }

  #ask(frameId: string, url: string, isRedirect: boolean): boolean {
    const isMainFrame = this.#page.frames.isMain(frameId);
    const frame = this.#page.frames.find(frameId) ?? null;
    const veto = (name: string) => {
      const event = createEvent({ url, isSameDocument: false, isMainFrame, frame, initiator: frame });
      this.#emit(name, event, url, false, isMainFrame, frame?.processId, frame?.routingId);
      return event.defaultPrevented;
    };
    if (isRedirect) {
      if (veto("will-redirect")) return false;
      veto("did-redirect-navigation");
      return true;
    }
    return !veto("will-frame-navigate") && !(isMainFrame && veto("will-navigate"));
  }

  /** Emits the events of a navigation that inPage/externalNavigation.ts has kept from Chromium. */
  leaveFor(frameId: string, url: string): void {
    this.#pageInitiated.add(frameId);
    this.#emitStart(frameId, url, false);
    void this.#openExternal(frameId, url);
  }

  /** Ends the navigation that the page's `beforeunload` handler has just refused. */
  cancelUnload(): void {
    const url = this.#awaitingUnload;
    if (url === undefined) return;
    const { mainFrameId } = this.#page.frames;
    this.#awaitingUnload = undefined;
    this.#announced.length = 0;
    this.#attempts.delete(mainFrameId);
    this.#emitFailure("did-fail-load", mainFrameId, url, ABORTED);
    this.loading.stop(mainFrameId);
  }

  #passBeforeUnload(): void {
    const url = this.#awaitingUnload;
    this.#awaitingUnload = undefined;
    if (url !== undefined) this.#emitStart(this.#page.frames.mainFrameId, url, false);
  }

  /** For a navigation that the page did not start itself. The page has not run `beforeunload` for it yet. */
  #emitStartAfterBeforeUnload(url: string): void {
    this.#awaitingUnload = url;
    if (!this.#page.reports.hasBeforeUnloadHandler) this.#passBeforeUnload();
  }

  /** Drops the navigation state of a detached frame. */
  forget(frameId: string): void {
    this.#attempts.delete(frameId);
    this.#pageInitiated.delete(frameId);
    this.#clientRedirected.delete(frameId);
    this.loading.stop(frameId);
  }

  /** Abandons all navigations. Called when the renderer has crashed. */
  reset(): void {
    this.#attempts.clear();
    this.#announced.length = 0;
    this.#awaitingUnload = undefined;
    this.loading.reset();
  }

  #announce(url: string, isSameDocument: boolean): void {
    const { mainFrameId } = this.#page.frames;
    // Otherwise a navigation that the page requested but never started could be mistaken for this one.
    this.#requested.delete(mainFrameId);
    this.#blobRequest = undefined;
    this.#announced.push(url);
    this.loading.start(mainFrameId);
    if (isSameDocument) this.#emitStart(mainFrameId, url, true);
    else this.#emitStartAfterBeforeUnload(url);
  }

  /** True if `load` or `reload` started this navigation. Drops its entry and any older, superseded ones. */
  #wasAnnounced(frameId: string, url: string): boolean {
    const index = this.#page.frames.isMain(frameId) ? this.#announced.indexOf(url) : -1;
    this.#announced.splice(0, index + 1);
    return index !== -1;
  }

  /** Fails a load whose `Page.navigate` was rejected, which happens for an invalid URL. */
  #refuse(url: string): void {
    const { mainFrameId } = this.#page.frames;
    if (!this.#wasAnnounced(mainFrameId, url)) return;
    this.#emitFailure("did-fail-load", mainFrameId, url, parseNetError("ERR_INVALID_URL"));
    this.#stopLoading(mainFrameId);
  }

  #attribute({ frameId, url, navigationType }: Protocol.Page.FrameStartedNavigatingEvent): void {
    const isRequested = this.#requested.get(frameId) === url;
    this.#requested.delete(frameId);
    if (isWithinDocument(navigationType)) return;
    if (isRequested) this.#pageInitiated.add(frameId);
    else this.#pageInitiated.delete(frameId);
  }

  #begin({ frameId, url, loaderId, navigationType }: Protocol.Page.FrameStartedNavigatingEvent): void {
    // Same-document navigations are reported once they complete, in `#moveWithinDocument`.
    if (isWithinDocument(navigationType)) return;
    if (url === this.#page.worlds.settings.refused) {
      this.#replace(frameId, loaderId);
      return;
    }
    const address = fromBrowserUrl(url);
    this.#attempts.set(frameId, { frameId, loaderId, url: address });
    if (this.#wasAnnounced(frameId, address)) return;
    this.loading.start(frameId);
    const isTraversal = this.#page.frames.isMain(frameId) && navigationType === "historyDifferentDocument";
    if (isTraversal) this.#emitStartAfterBeforeUnload(address);
    else this.#emitStart(frameId, address, false);
    if (!isBrowserScheme(url)) void this.#openExternal(frameId, address);
    else if (url.startsWith("blob:") && this.#page.frames.isMain(frameId)) this.#guardBlob(url);
  }

  /** Lets the refused navigation fail together with the one that has replaced it. */
  #replace(frameId: string, loaderId: string): void {
    const refused = this.#attempts.get(frameId);
    if (refused) this.#attempts.set(frameId, { ...refused, loaderId });
  }

  /** Passes a URL whose scheme Chromium cannot load to the OS, if the application allows it. */
  async #openExternal(frameId: string, url: string, isRedirect = false): Promise<void> {
    const frame = this.#page.frames.find(frameId);
    if (!frame || !this.allows(frameId, url, isRedirect)) return;
    const granted = await this.#page.permissions.request(frame, "openExternal", { externalURL: url });
    if (granted) getApplication().openExternal(url);
  }

  #emitStart(frameId: string, url: string, isSameDocument: boolean): void {
    const isMainFrame = this.#page.frames.isMain(frameId);
    const frame = this.#page.frames.find(frameId) ?? null;
    const details = { url, isSameDocument, isMainFrame, frame, initiator: frame };
    const { processId, routingId } = frame ?? {};
    this.#emit("did-start-navigation", details, url, isSameDocument, isMainFrame, processId, routingId);
  }

  #stopLoading(frameId: string): void {
    // The old document stopped while the next one is pending, so the page is still loading.
    const isReplaced = this.#attempts.has(frameId) || this.#announced.length > 0;
    if (isReplaced && this.#page.frames.isMain(frameId)) return;
    this.loading.stop(frameId);
  }

  #findAttempt(loaderId: string): Attempt | undefined {
    return [...this.#attempts.values()].find((attempt) => attempt.loaderId === loaderId);
  }

  /** Records the error for `#commit` to emit with the error page. An aborted load has no error page and no event. */
  #fail(requestId: string, errorText: string): void {
    const error = parseNetError(errorText);
    const isAborted = error.number === ABORTED.number;
    if (requestId === this.#documentLoaderId && !isAborted) {
      this.#emitFailure("did-fail-load", this.#page.frames.mainFrameId, this.url, error);
    }
    const attempt = this.#findAttempt(requestId);
    if (!attempt) return;
    attempt.error = error;
    if (isAborted) this.#attempts.delete(attempt.frameId);
  }

  #emitFailure(name: string, frameId: string, url: string, error: NetError): void {
    const frame = this.#page.frames.find(frameId);
    const isMainFrame = this.#page.frames.isMain(frameId);
    this.#emit(name, {}, error.number, error.name, url, isMainFrame, frame?.processId, frame?.routingId);
  }

  #commit(committed: Protocol.Page.Frame): void {
    if (this.#page.isClosed) return;
    if (this.#page.frames.isMain(committed.id)) this.#passBeforeUnload();
    const frame = this.#page.frames.commit(committed);
    const isMainFrame = this.#page.frames.isMain(committed.id);
    // A blank popup's frame reports an empty URL, but its page and the events do not.
    const url = frame.url || "about:blank";
    if (isMainFrame) this.#enterDocument(url);
    else this.#page.reports.forget(committed.id);
    if (isMainFrame) this.#documentLoaderId = committed.unreachableUrl ? undefined : committed.loaderId;
    const attempt = this.#attempts.get(committed.id);
    this.#attempts.delete(committed.id);
    if (committed.unreachableUrl) {
      const error = attempt?.error ?? parseNetError("");
      this.#emitFailure("did-fail-provisional-load", committed.id, url, error);
      this.#emitFailure("did-fail-load", committed.id, url, error);
      return;
    }
    const { code, text } = attempt?.status ?? { code: -1, text: "" };
    const { processId, routingId } = frame;
    this.#emit("did-frame-navigate", {}, url, code, text, isMainFrame, processId, routingId);
    if (isMainFrame) this.#emit("did-navigate", {}, url, code, text);
  }

  #enterDocument(url: string): void {
    this.url = url;
    this.#page.appearance.followZoom();
    this.#page.reports.title = "";
    this.#page.reports.reset();
    if (this.#page.preferences.focusOnNavigation !== false) this.#page.host.focusWithinWindow();
  }

  #moveWithinDocument(frameId: string, browserUrl: string): void {
    const frame = this.#page.frames.find(frameId);
    if (!frame) return;
    const url = fromBrowserUrl(browserUrl);
    const isMainFrame = this.#page.frames.isMain(frameId);
    this.#page.frames.move(frame, url);
    if (isMainFrame) this.url = url;
    if (!this.#wasAnnounced(frameId, url)) this.#emitStart(frameId, url, true);
    this.#emit("did-navigate-in-page", {}, url, isMainFrame, frame.processId, frame.routingId);
  }

  #emit(name: string, ...parameters: unknown[]): void {
    emitSafely(this.#page.contents, name, ...parameters);
  }
}

function isWithinDocument(type: Protocol.Page.FrameStartedNavigatingEvent["navigationType"]): boolean {
  return type === "sameDocument" || type === "historySameDocument";
}

function withoutFragment(url: string): string {
  return url.split("#")[0]!;
}
