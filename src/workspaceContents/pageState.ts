import type { WebContents } from "electron";
import { LOAD_ABORTED, type LoadError, type WorkspaceViewEvent } from "../ipc/workspaceViewEvent.shared.ts";
import { listenTo } from "../lang/listenTo.ts";
import { combineUndos, type Undo } from "../lang/undo.shared.ts";

/*
 * Knows what each hosted page shows now. Ask here instead of following the page's load events.
 *
 * The root page shows its error screen in place of a page with a `failure`, but not while `initialLoad.ts` retries the
 * load. The Home tab keeps the screen until its next document is ready. Without a page, the root page shows it if the
 * view could not be mounted, or was destroyed too often (`unexpectedDestroy.ts`).
 *
 * `getTargetUrl` returns the URL of a tab's page, and the store saves it without credentials. `registry.ts` keeps the
 * one to load if the view has to be recreated, and `discardedPages.ts` the one that a tab without a view will load.
 */

/** "error page" is Chromium's own, "server error" what the service answers while it is down. */
type DocumentKind = "page" | "error page" | "server error";

interface PageState {
  /** Undefined until the first load has committed. */
  document?: DocumentKind;
  /** The URL that the page is loading, until that load commits or ends. */
  loadingUrl?: string;
  /**
   * Set if the latest load failed or was given up, or the page crashed, until another load starts or commits. This is
   * the event that makes the root page show its error screen.
   */
  failure?: Pick<WorkspaceViewEvent, "event" | "data">;
  /** True once the page has sent a form, until the load that this causes starts. */
  isSendingForm: boolean;
  /** True if the latest load sent a form. */
  isFormAnswer: boolean;
}

const states = new WeakMap<WebContents, PageState>();

/** Must be called before the page's first load, and before other listeners are added that use the functions below. */
export function trackPageState(contents: WebContents): Undo {
  const state: PageState = { isSendingForm: false, isFormAnswer: false };
  states.set(contents, state);
  const endLoad = () => {
    state.loadingUrl = undefined;
  };
  const page = listenTo(contents);
  page.on("did-start-navigation", ({ url, isMainFrame, isSameDocument }) => {
    if (!isMainFrame || isSameDocument) return;
    state.loadingUrl = url;
    state.failure = undefined;
    state.isFormAnswer = state.isSendingForm;
    state.isSendingForm = false;
  });
  page.on("will-prevent-unload", () => {
    state.isSendingForm = false;
  });
  page.on("did-redirect-navigation", ({ isMainFrame }) => {
    // The form has arrived, and the page that follows is loaded with GET.
    if (isMainFrame) state.isFormAnswer = false;
  });
  page.on("did-navigate", endLoad);
  page.on("did-stop-loading", endLoad);
  page.on("did-fail-load", (_event, errno, code, _url, isMainFrame) => {
    if (!isMainFrame || errno === LOAD_ABORTED) return;
    const { isFormAnswer } = state;
    state.failure = { event: "load-retry-exhausted", data: { code, errno, isFormAnswer } };
  });
  page.on("render-process-gone", (_event, { reason, exitCode }) => {
    const { isFormAnswer } = state;
    state.failure = { event: "render-process-gone", data: { reason, exitCode, isFormAnswer } };
  });
  const stopWatching = onMainFrameDocumentCommitted(contents, (kind) => {
    state.document = kind;
    // The load that this one replaced can fail after 'did-start-navigation'. An error page emits 'did-fail-load' next.
    state.failure = undefined;
  });
  return combineUndos(page.stop, stopWatching);
}

/** Calls `listener` whenever the main frame commits a new document, including an error page. */
export function onMainFrameDocumentCommitted(
  contents: WebContents,
  listener: (kind: DocumentKind) => void,
): Undo {
  const page = listenTo(contents);
  page.on("did-navigate", (_event, _url, httpResponseCode) =>
    listener(httpResponseCode >= 500 ? "server error" : "page"),
  );
  page.on("did-fail-provisional-load", (_event, errorCode, _description, _url, isInMainFrame) => {
    if (isInMainFrame && errorCode !== LOAD_ABORTED) listener("error page");
  });
  return page.stop;
}

/** Call when a load is given up that Chromium itself has not reported as failed. */
export function noteLoadGivenUp(contents: WebContents, error: LoadError): void {
  const state = states.get(contents);
  if (state) state.failure ??= { event: "load-retry-exhausted", data: { ...error } };
}

export function getPageFailure(contents: WebContents): PageState["failure"] {
  return states.get(contents)?.failure;
}

/**
 * Returns the URL that a hosted page is loading, or else the one that it shows. `getURL()` never names the target of
 * a running load.
 */
export function getTargetUrl(contents: WebContents): string {
  return states.get(contents)?.loadingUrl ?? contents.getURL();
}

/** Call before each load that the page starts itself. `isForm` is true if it sends a form with POST. */
export function notePageLeaving(contents: WebContents, isForm: boolean): void {
  const state = states.get(contents);
  if (state) state.isSendingForm = isForm;
}

/** True if the page was reached by sending a form, which must never be repeated without the user's wish. */
export function isFormAnswer(contents: WebContents): boolean {
  return states.get(contents)?.isFormAnswer === true;
}

/**
 * True once a hosted page has shown a document, or an error page in its place. Before that there is nothing to
 * lose, to ask or to reload.
 */
export function hasCommittedDocument(contents: WebContents): boolean {
  return states.get(contents)?.document !== undefined;
}

/** True for a hosted page without a document, or with an error page, which is empty in Electron. */
export function isBlank(contents: WebContents): boolean {
  return !hasCommittedDocument(contents) || showsErrorPage(contents);
}

/** True for a hosted page that shows Chromium's error page. */
export function showsErrorPage(contents: WebContents): boolean {
  return states.get(contents)?.document === "error page";
}

/** True for a hosted page that shows the web app, and no error in its place. */
export function showsWebApp(contents: WebContents): boolean {
  return states.get(contents)?.document === "page";
}
