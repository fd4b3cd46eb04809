import type { WebContents, WebFrameMain, WebPreferences } from "electron";

type FrameIdentity = Pick<WebFrameMain, "processId" | "frameToken">;

export function isSameWebFrame(
  left: FrameIdentity | null | undefined,
  right: FrameIdentity | null | undefined,
): boolean {
  try {
    if (!left || !right) return false;
    return left.processId === right.processId && left.frameToken === right.frameToken;
  } catch {
    // The frames of a page that is gone can't be read any more.
    return false;
  }
}

/** Whether a message's frame is the document that its page shows now. */
export function isMainFrame(frame: FrameIdentity | null, contents: WebContents): boolean {
  try {
    return isSameWebFrame(frame, contents.mainFrame);
  } catch {
    return false;
  }
}

const documentCounts = new WeakMap<WebContents, number>();

function countDocuments(contents: WebContents): number {
  const count = documentCounts.get(contents);
  if (count !== undefined) return count;
  documentCounts.set(contents, 0);
  contents.on("did-navigate", () => documentCounts.set(contents, documentCounts.get(contents)! + 1));
  return 0;
}

/**
 * For whoever waits: the check tells whether the page still shows the document that it shows now. Frames alone
 * don't, since Chromium may keep a frame, its token included, for the next document of the same site.
 */
export function captureDocument(contents: WebContents): () => boolean {
  const count = countDocuments(contents);
  return () => countDocuments(contents) === count;
}

const selfGuardedContents = new WeakSet<WebContents>();

/** Exempts a page from the application-wide navigation guard: its owner has rules of its own. */
export function markNavigationSelfGuarded(contents: WebContents): void {
  selfGuardedContents.add(contents);
}

export function isNavigationSelfGuarded(contents: WebContents): boolean {
  return selfGuardedContents.has(contents);
}

/** What every window and embedded view starts from. The caller can't weaken the fixed part. */
export function createHardenedWebPreferences(options: WebPreferences = {}): WebPreferences {
  return {
    scrollBounce: true,
    ...options,
    allowRunningInsecureContent: false,
    contextIsolation: true,
    experimentalFeatures: false,
    nodeIntegration: false,
    nodeIntegrationInSubFrames: false,
    nodeIntegrationInWorker: false,
    sandbox: true,
    webSecurity: true,
    webviewTag: false,
  };
}

/** Locks a page of our own to the addresses that `isAllowedUrl` accepts, for as long as the page lives. */
export function restrictWindowNavigation(
  contents: WebContents,
  isAllowedUrl: (url: string) => boolean,
): void {
  markNavigationSelfGuarded(contents);
  contents.setWindowOpenHandler(() => ({ action: "deny" }));
  const refuse = (event: { readonly url: string; preventDefault(): void }) => {
    if (!isAllowedUrl(event.url)) event.preventDefault();
  };
  contents.on("will-navigate", refuse);
  contents.on("will-frame-navigate", refuse);
  contents.on("will-redirect", refuse);
}
