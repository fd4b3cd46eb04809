import type { WebContents } from "electron";

/**
 * An operation on a workspace page that waits (for an answer, a script, a delay) captures the page's lifetime
 * before, and asks after every wait whether the page still shows the same document. A check that turned
 * false stays false.
 */
type LifetimeCheck = () => boolean;

const documentGenerations = new WeakMap<WebContents, number>();
let lifecycleGeneration = 0;

const documentGenerationOf = (contents: WebContents) => documentGenerations.get(contents) ?? 0;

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
