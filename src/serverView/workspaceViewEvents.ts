import type { WebContents } from "electron";
import { getHostWindow } from "../rootWindow/hostWindow.ts";
import {
  LOAD_ABORTED,
  VIEW_DESTROYED,
  WORKSPACE_VIEW_EVENT_CHANNEL,
  type WorkspaceViewEvent,
  type WorkspaceViewEventName,
} from "./workspaceViewEvent.shared.ts";

interface ForwardedView extends Pick<WorkspaceViewEvent, "key" | "serverId" | "tabId"> {
  /** False once the view was closed on purpose. */
  isWanted(): boolean;
}

/**
 * Reports a view's loads, navigations, titles and crashes to the page that shows its tab. Returns what tells a
 * page that takes over a view later how the last load ended.
 */
export function forwardViewEvents(contents: WebContents, { isWanted, ...view }: ForwardedView): () => void {
  let repeatOutcome = () => {};
  // An error page loads successfully too; until the next document its successes are none.
  let hasFailed = false;
  const send = (event: WorkspaceViewEventName, data: WorkspaceViewEvent["data"] = {}) => {
    const host = getHostWindow()?.webContents;
    if (!host || host.isDestroyed() || !isWanted()) return;
    host.send(WORKSPACE_VIEW_EVENT_CHANNEL, { ...view, event, data });
  };
  const sendOutcome: typeof send = (event, data) => {
    repeatOutcome = () => send(event, data);
    repeatOutcome();
  };
  const sendSuccess = (event: WorkspaceViewEventName) => {
    if (!hasFailed) sendOutcome(event);
  };
  const sendLoss = (reason: string, exitCode: number) => {
    hasFailed = true;
    sendOutcome("render-process-gone", { reason, exitCode });
  };

  contents.on("dom-ready", () => sendSuccess("dom-ready"));
  contents.on("did-finish-load", () => sendSuccess("did-finish-load"));
  contents.on("did-stop-loading", () => {
    if (!contents.isLoading()) sendSuccess("did-stop-loading");
  });
  contents.on("did-fail-load", (_event, errorCode, errorDescription, validatedURL, isMainFrame) => {
    if (!isMainFrame) return;
    if (errorCode !== LOAD_ABORTED) hasFailed = true;
    const failure = { errorCode, errorDescription, validatedURL, isMainFrame, loadRecoveryPending: false };
    sendOutcome("did-fail-load", failure);
  });
  contents.on("did-start-navigation", ({ url, isMainFrame, isSameDocument }) => {
    if (!isMainFrame) return;
    if (!isSameDocument) {
      hasFailed = false;
      repeatOutcome = () => {};
    }
    send("did-start-navigation", { url, isMainFrame, isSameDocument });
  });
  contents.on("did-navigate", (_event, url) => send("did-navigate", { url }));
  contents.on("did-navigate-in-page", (_event, url, isMainFrame) => {
    if (isMainFrame) send("did-navigate-in-page", { url, isMainFrame });
  });
  contents.on("page-title-updated", (_event, title) => send("page-title-updated", { title }));
  contents.on("render-process-gone", (_event, { reason, exitCode }) => sendLoss(reason, exitCode));
  contents.once("destroyed", () => sendLoss(VIEW_DESTROYED, 0));

  return () => repeatOutcome();
}
