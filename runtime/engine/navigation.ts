import type { Protocol } from "devtools-protocol";
import type { LoadURLOptions } from "electron";
import { createEvent, emitSafely } from "../shell/events.ts";
import type { DevtoolsSession } from "./connection.ts";
import { ABORTED, type NetError, parseNetError } from "./netErrors.ts";
import type { Page } from "./page.ts";
import { fromBrowserUrl } from "./schemes.ts";

/** A navigation to a new document, from its start until it is committed or given up. */
interface Attempt {
  readonly frameId: string;
  readonly loaderId: string;
  readonly url: string;
  /** The page or the user began it, not the application. Only such a one can be vetoed at its start. */
  readonly byPage: boolean;
  error?: NetError;
  status?: { code: number; text: string };
}

export interface HistoryEntry {
  readonly id: number;
  readonly url: string;
  readonly title: string;
}

const HISTORY_ATTEMPTS = 50;

/** Follows a page through its documents, and tells of it in Electron's events and their order. */
export class Navigation {
  readonly #page: Page;
  readonly #attempts = new Map<string, Attempt>();
  /** What a page asked for, until the browser begins with it. */
  readonly #requested = new Map<string, string>();
  readonly #loadingFrames = new Set<string>();
  /** The application has asked for a page, and the browser has not begun yet. */
  #expected = false;
  #loading = false;
  /** Where the page is; it stays when the page's process dies. */
  url = "";
  entries: readonly HistoryEntry[] = [];
  activeIndex = -1;

  constructor(page: Page) {
    this.#page = page;
  }

  get isLoading(): boolean {
    return this.#expected || this.#loading;
  }

  get isLoadingMainFrame(): boolean {
    return this.#expected || [...this.#loadingFrames].some((frameId) => this.#page.frames.isMain(frameId));
  }

  load(url: string, { httpReferrer }: LoadURLOptions): void {
    this.#expect();
    const referrer = typeof httpReferrer === "string" ? httpReferrer : httpReferrer?.url;
    this.#page.devtools.send("Page.navigate", { url, referrer }).catch(() => this.#refuse(url));
  }

  reload(ignoreCache: boolean): void {
    this.#expect();
    this.#page.devtools.tell("Page.reload", { ignoreCache });
  }

  goToIndex(index: number): void {
    const entry = this.entries[index];
    if (!entry) return;
    this.#expect();
    this.#page.devtools.tell("Page.navigateToHistoryEntry", { entryId: entry.id });
  }

  /** Only the present entry stays. */
  clearHistory(): void {
    this.entries = this.entries.slice(this.activeIndex, this.activeIndex + 1);
    this.activeIndex = this.entries.length - 1;
    this.#page.devtools.tell("Page.resetNavigationHistory");
  }

  #expect(): void {
    this.#expected = true;
    // Otherwise a step that the page asked for and never made would be taken for this one.
    this.#requested.delete(this.#page.frames.mainFrameId);
  }

  /** The browser did not even begin: the address is none. */
  #refuse(url: string): void {
    this.#startLoading(this.#page.frames.mainFrameId);
    this.#emitFailure("did-fail-load", this.#page.frames.mainFrameId, url, parseNetError("ERR_INVALID_URL"));
    this.#stopLoading(this.#page.frames.mainFrameId);
  }

  follow(devtools: DevtoolsSession): void {
    // Requests are judged as they come, so what they are judged by must not wait behind a commit.
    devtools.watch("Page.frameRequestedNavigation", ({ frameId, url }) => this.#requested.set(frameId, url));
    devtools.watch("Page.frameStartedNavigating", (started) => this.#begin(started));

    devtools.on("Page.frameStartedNavigating", (started) => this.#announce(started));
    devtools.on("Page.frameStartedLoading", ({ frameId }) => this.#startLoading(frameId));
    devtools.on("Page.frameStoppedLoading", ({ frameId }) => this.#stopLoading(frameId));
    devtools.on("Network.responseReceived", ({ loaderId, type, response }) => {
      const attempt = this.#findAttempt(loaderId);
      if (type === "Document" && attempt) {
        attempt.status = { code: response.status, text: response.statusText };
      }
    });
    devtools.on("Network.loadingFailed", ({ requestId, errorText }) => this.#fail(requestId, errorText));
    devtools.on("Page.frameNavigated", ({ frame }) => {
      const address = frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? "");
      const known = this.#readHistory(devtools, frame.id, address);
      devtools.hold(known.then(() => this.#commit(frame)));
    });
    devtools.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      const known = this.#readHistory(devtools, frameId, url);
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

  /** Asked for each request of a document, before it leaves; false keeps the old document as it is. */
  allows(frameId: string, url: string, isRedirect: boolean): boolean {
    const attempt = this.#attempts.get(frameId);
    const isMainFrame = this.#page.frames.isMain(frameId);
    const frame = this.#page.frames.find(frameId) ?? null;
    const veto = (name: string) => {
      const event = createEvent({ url, isSameDocument: false, isMainFrame, frame, initiator: frame });
      this.#emit(name, event, url, false, isMainFrame, frame?.processId, frame?.routingId);
      return event.defaultPrevented;
    };
    if (isRedirect) return !veto("will-redirect");
    if (!attempt?.byPage) return true;
    return !veto("will-frame-navigate") && !(isMainFrame && veto("will-navigate"));
  }

  /** The page's process is gone: nothing loads any more. */
  reset(): void {
    this.#expected = false;
    this.#attempts.clear();
    this.#loadingFrames.clear();
    this.#settle();
  }

  #begin({ frameId, url, loaderId, navigationType }: Protocol.Page.FrameStartedNavigatingEvent): void {
    const byPage = this.#requested.get(frameId) === url;
    this.#requested.delete(frameId);
    if (isSameDocument(navigationType)) return;
    this.#attempts.set(frameId, { frameId, loaderId, url: fromBrowserUrl(url), byPage });
  }

  #announce({ frameId, url, navigationType }: Protocol.Page.FrameStartedNavigatingEvent): void {
    // A step within the document is announced when it has been made.
    if (isSameDocument(navigationType)) return;
    this.#startLoading(frameId);
    this.#emitStart(frameId, fromBrowserUrl(url), false);
  }

  #emitStart(frameId: string, url: string, isSameDocumentStep: boolean): void {
    const isMainFrame = this.#page.frames.isMain(frameId);
    const frame = this.#page.frames.find(frameId) ?? null;
    const details = { url, isSameDocument: isSameDocumentStep, isMainFrame, frame, initiator: frame };
    const { processId, routingId } = frame ?? {};
    this.#emit("did-start-navigation", details, url, isSameDocumentStep, isMainFrame, processId, routingId);
  }

  #startLoading(frameId: string): void {
    if (this.#page.frames.isMain(frameId)) this.#expected = false;
    this.#loadingFrames.add(frameId);
    if (this.#loading) return;
    this.#loading = true;
    this.#emit("did-start-loading", {});
  }

  #stopLoading(frameId: string): void {
    this.#loadingFrames.delete(frameId);
    this.#settle();
  }

  #settle(): void {
    if (!this.#loading || this.#loadingFrames.size > 0) return;
    this.#loading = false;
    this.#emit("did-stop-loading", {});
  }

  #findAttempt(loaderId: string): Attempt | undefined {
    return [...this.#attempts.values()].find((attempt) => attempt.loaderId === loaderId);
  }

  /** An error page will follow, unless the attempt was given up. */
  #fail(requestId: string, errorText: string): void {
    const attempt = this.#findAttempt(requestId);
    if (!attempt) return;
    attempt.error = parseNetError(errorText);
    if (attempt.error.number !== ABORTED.number) return;
    this.#attempts.delete(attempt.frameId);
    this.#emitFailure("did-fail-provisional-load", attempt.frameId, attempt.url, ABORTED);
  }

  #emitFailure(name: string, frameId: string, url: string, error: NetError): void {
    const frame = this.#page.frames.find(frameId);
    const isMainFrame = this.#page.frames.isMain(frameId);
    this.#emit(name, {}, error.number, error.name, url, isMainFrame, frame?.processId, frame?.routingId);
  }

  #commit(committed: Protocol.Page.Frame): void {
    const frame = this.#page.frames.commit(committed);
    const isMainFrame = this.#page.frames.isMain(committed.id);
    if (isMainFrame) this.#enterDocument(frame.url);
    else this.#page.reports.forget(committed.id);
    const attempt = this.#attempts.get(committed.id);
    this.#attempts.delete(committed.id);
    if (committed.unreachableUrl) {
      const error = attempt?.error ?? parseNetError("");
      this.#emitFailure("did-fail-provisional-load", committed.id, frame.url, error);
      this.#emitFailure("did-fail-load", committed.id, frame.url, error);
      return;
    }
    const { code, text } = attempt?.status ?? { code: -1, text: "" };
    const { url, processId, routingId } = frame;
    this.#emit("did-frame-navigate", {}, url, code, text, isMainFrame, processId, routingId);
    if (isMainFrame) this.#emit("did-navigate", {}, url, code, text);
  }

  #enterDocument(url: string): void {
    this.url = url;
    this.#page.reports.title = "";
    this.#page.reports.reset();
  }

  #moveWithinDocument(frameId: string, browserUrl: string): void {
    const frame = this.#page.frames.find(frameId);
    if (!frame) return;
    const url = fromBrowserUrl(browserUrl);
    const isMainFrame = this.#page.frames.isMain(frameId);
    this.#page.frames.move(frame, url);
    if (isMainFrame) this.url = url;
    this.#emitStart(frameId, url, true);
    this.#emit("did-navigate-in-page", {}, url, isMainFrame, frame.processId, frame.routingId);
  }

  /**
   * The page's process tells of a new document before the browser process has entered it in the history,
   * and for a moment the browser may know no history at all.
   */
  async #readHistory(devtools: DevtoolsSession, frameId: string, address: string): Promise<void> {
    for (let attempt = 0; attempt < HISTORY_ATTEMPTS; attempt += 1) {
      const history = await devtools.send("Page.getNavigationHistory").catch(() => undefined);
      if (!history) continue;
      const { currentIndex, entries } = history;
      this.activeIndex = currentIndex;
      this.entries = entries.map(({ id, url, title }) => ({ id, url: fromBrowserUrl(url), title }));
      if (!this.#page.frames.isMain(frameId) || entries[currentIndex]?.url === address) return;
    }
  }

  #emit(name: string, ...parameters: unknown[]): void {
    emitSafely(this.#page.contents, name, ...parameters);
  }
}

function isSameDocument(type: Protocol.Page.FrameStartedNavigatingEvent["navigationType"]): boolean {
  return type === "sameDocument" || type === "historySameDocument";
}
