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

/** Calls `listener` whenever the main frame commits a new document, including an error page. */
export function onMainFrameDocumentCommitted(contents: WebContents, listener: () => void): Undo {
  const page = listenTo(contents);
  page.on("did-navigate", () => listener());
  page.on("did-fail-provisional-load", (_event, errorCode, _description, _url, isInMainFrame) => {
    if (isInMainFrame && errorCode !== LOAD_ABORTED) listener();
  });
  return page.stop;
}

/** Calls `listener` whenever the page's document is replaced, or lost in a crash or with the page. */
export function onDocumentGone(contents: WebContents, listener: () => void): Undo {
  const page = listenTo(contents);
  page.on("render-process-gone", () => listener());
  page.once("destroyed", () => listener());
  return combineUndos(page.stop, onMainFrameDocumentCommitted(contents, listener));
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
  const url = contents.getURL();
  const isAtSameUrl = () => !contents.isDestroyed() && contents.getURL() === url;
  if (contents.isCrashed()) return () => isAtSameUrl() && contents.isCrashed();
  const frame = copyFrameIdentity(contents.mainFrame);
  const hasSameDocument = captureWorkspaceDocumentLifetime(contents);
  return () => isAtSameUrl() && hasSameDocument() && isMainFrame(frame, contents);
}
