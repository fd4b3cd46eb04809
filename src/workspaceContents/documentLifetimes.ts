import type { WebContents } from "electron";
import { copyFrameIdentity, isMainFrame } from "../ipc/pageSecurity.ts";
import { createListeners } from "../lang/listeners.shared.ts";
import { listenTo } from "../lang/listenTo.ts";
import { combineUndos, type Undo } from "../lang/undo.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { onMainFrameDocumentCommitted } from "./pageState.ts";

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
