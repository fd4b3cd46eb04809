import type { WebContents, WebFrameMain, WebPreferences } from "electron";
import { t } from "../i18n/translate.shared.ts";

type FrameIdentity = Pick<WebFrameMain, "processId" | "frameToken">;

export function isSameWebFrame(
  left: FrameIdentity | null | undefined,
  right: FrameIdentity | null | undefined,
): boolean {
  try {
    if (!left || !right) return false;
    return left.processId === right.processId && left.frameToken === right.frameToken;
  } catch {
    // Reading a property of a disposed `WebFrameMain` throws.
    return false;
  }
}

/**
 * Call before an `await`. One `WebFrameMain` follows its frame across navigations and crashes, so comparing a
 * kept object with the current one would compare it with itself.
 */
export function copyFrameIdentity(frame: FrameIdentity | null): FrameIdentity | null {
  return frame && { processId: frame.processId, frameToken: frame.frameToken };
}

/** True if `frame` is the current main frame of `contents`. */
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
 * Returns a function that checks whether `contents` still shows the same document, for use after an `await`.
 * Comparing frames is not enough: Chromium may reuse a frame and its token for a same-site navigation.
 */
export function captureDocument(contents: WebContents): () => boolean {
  const count = countDocuments(contents);
  return () => countDocuments(contents) === count;
}

const selfGuardedContents = new WeakSet<WebContents>();

/** Exempts `contents` from the app-wide navigation guard, because its owner applies its own rules. */
export function markNavigationSelfGuarded(contents: WebContents): void {
  selfGuardedContents.add(contents);
}

export function isNavigationSelfGuarded(contents: WebContents): boolean {
  return selfGuardedContents.has(contents);
}

/** Base `webPreferences` for every window and view. `options` cannot override the security settings. */
export function createHardenedWebPreferences(options: WebPreferences = {}): WebPreferences {
  return {
    scrollBounce: true,
    // From its second dialog on, lets the user stop a page that opens them in a loop.
    safeDialogs: true,
    safeDialogsMessage: t("dialog.pageDialogs.suppress"),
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

/** Permanently restricts one of our pages to the URLs that `isAllowedUrl` accepts, and blocks popups. */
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
