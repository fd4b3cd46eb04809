import type { WebContents } from "electron";
import { isMainFrame } from "../ipc/pageSecurity.ts";
import { LOAD_ABORTED } from "../ipc/workspaceViewEvent.shared.ts";
import { listenTo } from "../lang/listenTo.ts";
import type { Undo } from "../lang/undo.shared.ts";

/**
 * An operation on a workspace page that waits (for an answer, a script, a delay) captures the page's lifetime
 * before, and asks after every wait whether the page still shows the same document. A check that turned
 * false stays false.
 */
type LifetimeCheck = () => boolean;

const documentGenerations = new WeakMap<WebContents, number>();
let lifecycleGeneration = 0;

const documentGenerationOf = (contents: WebContents) => documentGenerations.get(contents) ?? 0;

/** Tells of each new document of the page. An error page is one, too. */
export function onMainFrameDocumentCommitted(contents: WebContents, listener: () => void): Undo {
  const page = listenTo(contents);
  page.on("did-navigate", () => listener());
  page.on("did-fail-provisional-load", (_event, errorCode, _description, _url, isInMainFrame) => {
    if (isInMainFrame && errorCode !== LOAD_ABORTED) listener();
  });
  return page.stop;
}

/** The page may have another document now. */
export function invalidateWorkspaceDocumentPermissions(contents: WebContents): void {
  documentGenerations.set(contents, documentGenerationOf(contents) + 1);
}

/** Every grant that is still being decided is withdrawn, whatever its page. */
export function invalidateAllWorkspacePermissions(): void {
  lifecycleGeneration += 1;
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

/** Stricter than its lifetime: the document must also be in the same frame, at the same address. */
export function captureShownDocument(contents: WebContents): () => boolean {
  const url = contents.getURL();
  const isAtSameUrl = () => !contents.isDestroyed() && contents.getURL() === url;
  if (contents.isCrashed()) return () => isAtSameUrl() && contents.isCrashed();
  const { processId, frameToken } = contents.mainFrame;
  const hasSameDocument = captureWorkspaceDocumentLifetime(contents);
  return () => isAtSameUrl() && hasSameDocument() && isMainFrame({ processId, frameToken }, contents);
}
