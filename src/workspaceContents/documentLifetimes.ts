import type { WebContents } from "electron";
import { copyFrameIdentity, isMainFrame } from "../ipc/pageSecurity.ts";
import { LOAD_ABORTED } from "../ipc/workspaceViewEvent.shared.ts";
import { createListeners } from "../lang/listeners.shared.ts";
import { listenTo } from "../lang/listenTo.ts";
import { combineUndos, type Undo } from "../lang/undo.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";

const logger = createLogger("serverView");

/**
 * Returns true while the page still shows the same document. Async operations on a hosted page capture one up
 * front and call it after every wait. Once false, it stays false.
 */
type LifetimeCheck = () => boolean;

const documentGenerations = new WeakMap<WebContents, number>();
let lifecycleGeneration = 0;
const invalidationListeners = createListeners((error) =>
  logger.warn("Permission invalidation listener failed", error),
);

const documentGenerationOf = (contents: WebContents) => documentGenerations.get(contents) ?? 0;

/** "error page" is Chromium's own, "server error" what the service answers while it is down. */
type DocumentKind = "page" | "error page" | "server error";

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

const latestDocuments = new WeakMap<WebContents, DocumentKind>();
const loadTargets = new WeakMap<WebContents, string>();
/** Pages that have sent a form whose load has not started yet. */
const formSenders = new WeakSet<WebContents>();
/** Pages whose latest load sends a form. */
const formLoaders = new WeakSet<WebContents>();

/** Must be called before the page's first load, for the functions below. */
export function trackDocuments(contents: WebContents): Undo {
  const page = listenTo(contents);
  const endLoad = () => void loadTargets.delete(contents);
  page.on("did-start-navigation", ({ url, isMainFrame, isSameDocument }) => {
    if (!isMainFrame || isSameDocument) return;
    loadTargets.set(contents, url);
    formLoaders.delete(contents);
    if (formSenders.delete(contents)) formLoaders.add(contents);
  });
  page.on("will-prevent-unload", () => formSenders.delete(contents));
  // The form has arrived, and the page that follows is loaded with GET.
  page.on("did-redirect-navigation", ({ isMainFrame }) => isMainFrame && formLoaders.delete(contents));
  page.on("did-navigate", endLoad);
  page.on("did-stop-loading", endLoad);
  const stopTracking = onMainFrameDocumentCommitted(contents, (kind) => latestDocuments.set(contents, kind));
  return combineUndos(page.stop, stopTracking);
}

/**
 * Returns the URL that a hosted page is loading, or else the one that it shows. `getURL()` never names the target of
 * a running load.
 */
export function getTargetUrl(contents: WebContents): string {
  return loadTargets.get(contents) ?? contents.getURL();
}

/** Call before each load that the page starts itself. `isForm` is true if it sends a form with POST. */
export function notePageLeaving(contents: WebContents, isForm: boolean): void {
  if (isForm) formSenders.add(contents);
  else formSenders.delete(contents);
}

/** True if the page was reached by sending a form, which must never be repeated without the user's wish. */
export function isFormAnswer(contents: WebContents): boolean {
  return formLoaders.has(contents);
}

/**
 * True once a hosted page has shown a document, or an error page in its place. Before that there is nothing to
 * lose, to ask or to reload.
 */
export function hasCommittedDocument(contents: WebContents): boolean {
  return latestDocuments.has(contents);
}

/** True for a hosted page without a document, or with an error page, which is empty in Electron. */
export function isBlank(contents: WebContents): boolean {
  const document = latestDocuments.get(contents);
  return document === undefined || document === "error page";
}

/** True for a hosted page that shows the web app, and no error in its place. */
export function showsWebApp(contents: WebContents): boolean {
  return latestDocuments.get(contents) === "page";
}

/**
 * Returns the URL of the document that is running now, or "" without one. Use it to judge what the page asks for:
 * after a crash or a failed load, `getURL()` returns the URL of a document that is not running.
 */
export function getDocumentUrl(contents: WebContents): string {
  try {
    return contents.mainFrame.url;
  } catch {
    // Reading `mainFrame` of a destroyed page throws, and so does reading the frame's URL after a crash.
    return "";
  }
}

/** Calls `listener` whenever the page's document is replaced, or lost in a crash or with the page. */
export function onDocumentGone(contents: WebContents, listener: () => void): Undo {
  const page = listenTo(contents);
  page.on("render-process-gone", () => listener());
  page.once("destroyed", () => listener());
  return combineUndos(page.stop, onMainFrameDocumentCommitted(contents, listener));
}

/**
 * Runs a script in the page's document. Unlike `contents.executeJavaScript`, this does not wait until the page
 * has loaded its last image. Rejects when the document is gone, as Electron's own promise may then never settle.
 */
export async function runInDocument(contents: WebContents, code: string): Promise<unknown> {
  const gone = Promise.withResolvers<never>();
  const stopWatching = onDocumentGone(contents, () => gone.reject(new Error("The document is gone")));
  try {
    return await Promise.race([contents.mainFrame.executeJavaScript(code), gone.promise]);
  } finally {
    stopWatching();
  }
}

/** Ends the page's captured lifetimes. Call when its document may have been replaced. */
export function invalidateWorkspaceDocumentPermissions(contents: WebContents): void {
  documentGenerations.set(contents, documentGenerationOf(contents) + 1);
}

/** Cancels the pending permission requests of all pages. */
export function invalidateAllWorkspacePermissions(): void {
  lifecycleGeneration += 1;
  invalidationListeners.notify();
}

export function captureWorkspaceDocumentLifetime(contents: WebContents): LifetimeCheck {
  const generation = documentGenerationOf(contents);
  return () => !contents.isDestroyed() && documentGenerationOf(contents) === generation;
}

export function captureWorkspacePermissionLifetime(contents: WebContents): LifetimeCheck {
  const generation = lifecycleGeneration;
  const hasSameDocument = captureWorkspaceDocumentLifetime(contents);
  return () => lifecycleGeneration === generation && hasSameDocument();
}

/** Calls `listener` when the lifetimes that `captureWorkspacePermissionLifetime` returns for the page end. */
export function onWorkspacePermissionsInvalidated(contents: WebContents, listener: () => void): Undo {
  return combineUndos(onDocumentGone(contents, listener), invalidationListeners.add(listener));
}

/** Like `captureWorkspaceDocumentLifetime`, but also requires the same main frame and the same URL. */
export function captureShownDocument(contents: WebContents): () => boolean {
  if (contents.isCrashed()) {
    const url = contents.getURL();
    return () => !contents.isDestroyed() && contents.getURL() === url && contents.isCrashed();
  }
  const { url } = contents.mainFrame;
  const frame = copyFrameIdentity(contents.mainFrame);
  const hasSameDocument = captureWorkspaceDocumentLifetime(contents);
  return () => hasSameDocument() && contents.mainFrame.url === url && isMainFrame(frame, contents);
}
