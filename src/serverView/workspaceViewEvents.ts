import type { BrowserWindow, WebContents } from "electron";
import {
  LOAD_ABORTED,
  WORKSPACE_VIEW_EVENT_CHANNEL,
  type WorkspaceViewEvent,
  type WorkspaceViewEventName,
} from "./workspaceViewEvent.shared.ts";

interface ForwardedView extends Pick<WorkspaceViewEvent, "key" | "serverId" | "tabId"> {
  /** False once the view was closed on purpose. */
  isWanted(): boolean;
}

/** Reports a view's loads, navigations, titles and crashes to the page that shows its tab. */
export function forwardViewEvents(
  contents: WebContents,
  { isWanted, ...view }: ForwardedView,
  getHostWindow: () => BrowserWindow | undefined,
): void {
  // An error page loads successfully too; until the next document its successes are none.
  let hasMainFrameFailed = false;
  const send = (event: WorkspaceViewEventName, data: WorkspaceViewEvent["data"] = {}) => {
    const host = getHostWindow()?.webContents;
    if (host && !host.isDestroyed()) host.send(WORKSPACE_VIEW_EVENT_CHANNEL, { ...view, event, data });
  };
  const sendSuccess = (event: WorkspaceViewEventName) => {
    if (!hasMainFrameFailed) send(event);
  };

  contents.on("dom-ready", () => sendSuccess("dom-ready"));
  contents.on("did-finish-load", () => sendSuccess("did-finish-load"));
  contents.on("did-stop-loading", () => {
    if (!contents.isLoading()) sendSuccess("did-stop-loading");
  });
  contents.on("did-fail-load", (_event, errorCode, errorDescription, validatedURL, isMainFrame) => {
    if (!isMainFrame) return;
    if (errorCode !== LOAD_ABORTED) hasMainFrameFailed = true;
    send("did-fail-load", {
      errorCode,
      errorDescription,
      validatedURL,
      isMainFrame,
      loadRecoveryPending: false,
    });
  });
  contents.on("did-start-navigation", ({ url, isMainFrame, isSameDocument }) => {
    if (!isMainFrame) return;
    if (!isSameDocument) hasMainFrameFailed = false;
    send("did-start-navigation", { url, isMainFrame, isSameDocument });
  });
  contents.on("did-navigate", (_event, url) => send("did-navigate", { url }));
  contents.on("did-navigate-in-page", (_event, url, isMainFrame) => {
    if (isMainFrame) send("did-navigate-in-page", { url, isMainFrame });
  });
  contents.on("page-title-updated", (_event, title) => send("page-title-updated", { title }));
  contents.on("render-process-gone", (_event, { reason, exitCode }) =>
    send("render-process-gone", { reason, exitCode }),
  );
  contents.once("destroyed", () => {
    if (isWanted()) send("render-process-gone", { reason: "unexpected-destroyed", exitCode: 0 });
  });
}
