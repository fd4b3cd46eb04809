import {
  isWorkspaceViewEvent,
  WORKSPACE_VIEW_EVENT_CHANNEL,
  type WorkspaceViewEvent,
} from "../../../ipc/workspaceViewEvent.shared.ts";
import { buildViewKey } from "../../../servers/viewKey.shared.ts";

type Handler = (event: WorkspaceViewEvent) => void;

const handlers = new Map<string, Handler>();
let isListening = false;

/** Subscribes a pane to its view's events. All panes share one IPC listener. */
export function subscribeWorkspaceViewEvents(serverId: string, tabId: string, handler: Handler): () => void {
  if (!isListening) {
    isListening = true;
    desktopIpc.on(WORKSPACE_VIEW_EVENT_CHANNEL, (event) => {
      if (isWorkspaceViewEvent(event)) handlers.get(buildViewKey(event))?.(event);
    });
  }
  const key = buildViewKey({ serverId, tabId });
  handlers.set(key, handler);
  return () => {
    // A newer pane for the same view may have replaced this handler.
    if (handlers.get(key) === handler) handlers.delete(key);
  };
}

/** Returns the new URL for a main-frame navigation event, otherwise undefined. */
export function readNavigatedUrl({ event, data }: WorkspaceViewEvent): string | undefined {
  const hasNavigated = event === "did-navigate" || event === "did-navigate-in-page";
  return hasNavigated && data.isMainFrame !== false && typeof data.url === "string" ? data.url : undefined;
}
