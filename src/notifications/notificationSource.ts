import {
  getServerReferenceByWebContentsId,
  getServerUrlByWebContentsId,
} from "../workspaceContents/workspaceContents.ts";

/** A hosted page that asked for a notification. */
interface PageNotificationSource {
  readonly sourceWebContentsId: number;
  /** The process id and the frame id of the frame that asked. */
  readonly sourceFrame: readonly [processId: number, frameId: number];
  /** The page's tab, which a click must find again after the idle page was discarded. */
  readonly tabId: string | undefined;
  /** False once the page has navigated or reloaded. Chromium may reuse the frame and its ids for that. */
  readonly isSameDocument: () => boolean;
}

/** A workspace notifier, which speaks for a workspace that has no live page. */
interface NotifierNotificationSource {
  readonly notifierWorkspace: { readonly serverReference: string; readonly serverUrl: string };
}

export type NotificationSource = PageNotificationSource | NotifierNotificationSource;

export function isPageSource(source: NotificationSource): source is PageNotificationSource {
  return "sourceWebContentsId" in source;
}

export function getSourceServerUrl(source: NotificationSource): string | undefined {
  return isPageSource(source)
    ? getServerUrlByWebContentsId(source.sourceWebContentsId)
    : source.notifierWorkspace.serverUrl;
}

export function getSourceServerReference(source: NotificationSource): string | undefined {
  return isPageSource(source)
    ? getServerReferenceByWebContentsId(source.sourceWebContentsId)
    : source.notifierWorkspace.serverReference;
}

export function getSourceTabId(source: NotificationSource): string | undefined {
  return isPageSource(source) ? source.tabId : undefined;
}
