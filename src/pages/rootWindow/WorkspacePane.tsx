import { useEffect, useEffectEvent, useRef, useState } from "react";
import { HOME_TAB_ID, type Server, type ServerTab } from "../../servers/server.shared.ts";
import { getServerPartition } from "../../servers/serverIdentity.shared.ts";
import { toTabTitle } from "../../servers/workspaceTabs.shared.ts";
import { LOAD_ABORTED, type WorkspaceViewEvent } from "../../serverView/workspaceViewEvent.shared.ts";
import {
  SERVER_TAB_TITLE_UPDATED,
  SERVER_TAB_URL_UPDATED,
  WORKSPACE_VIEW_DID_NAVIGATE,
} from "../../store/actions.shared.ts";
import { dispatch } from "../../store/store.shared.ts";
import { LoadError, type LoadFailure } from "./LoadError.tsx";
import { useWorkspaceView } from "./useWorkspaceView.ts";
import { subscribeWorkspaceViewEvents } from "./workspaceViewEventBus.ts";

interface WorkspacePaneProps {
  readonly serverId: string;
  readonly server: Server;
  /** Nothing for the workspace's home. */
  readonly tab?: ServerTab;
  readonly isActive: boolean;
}

type Loading = "loading" | "loaded" | LoadFailure;

/** The place of one workspace page, and what is drawn there while that page can't be seen. */
export function WorkspacePane({ serverId, server, tab, isActive }: WorkspacePaneProps) {
  const placeholder = useRef<HTMLDivElement>(null);
  const [loading, setLoading] = useState<Loading>("loading");
  const [generation, setGeneration] = useState(0);
  const tabId = tab?.id ?? HOME_TAB_ID;
  const hasFailed = loading === "load" || loading === "crash";

  useWorkspaceView({
    serverId,
    serverUrl: server.url,
    tabId,
    partition: getServerPartition(server),
    url: tab ? (tab.currentUrl ?? tab.url) : (server.lastPath ?? server.url),
    isActive: isActive && !hasFailed,
    generation,
    placeholder,
    onMountError: () => setLoading("load"),
  });

  const receive = useEffectEvent(({ event, data }: WorkspaceViewEvent) => {
    switch (event) {
      case "did-start-navigation":
        if (!data.isSameDocument) setLoading((before) => (before === "loaded" ? before : "loading"));
        break;
      case "dom-ready":
      case "did-finish-load":
      case "did-stop-loading":
        setLoading("loaded");
        break;
      case "did-fail-load":
        setLoading(data.errorCode === LOAD_ABORTED ? "loaded" : "load");
        break;
      case "render-process-gone":
        setLoading("crash");
        break;
      case "did-navigate":
      case "did-navigate-in-page":
        rememberUrl(serverId, tab, String(data.url));
        break;
      case "page-title-updated":
        rememberTitle(serverId, tab, String(data.title));
        break;
    }
  });
  useEffect(() => subscribeWorkspaceViewEvents(serverId, tabId, receive), [serverId, tabId]);

  const reload = () => {
    setLoading("loading");
    setGeneration((count) => count + 1);
  };

  return (
    <div ref={placeholder} className="workspace-pane" hidden={!isActive}>
      {hasFailed && <LoadError failure={loading} onReload={reload} />}
      {loading === "loading" && <div className="loading-bar" role="progressbar" aria-label={server.title} />}
    </div>
  );
}

function rememberUrl(serverId: string, tab: ServerTab | undefined, url: string): void {
  if (tab) {
    dispatch({ type: SERVER_TAB_URL_UPDATED, payload: { serverUrl: serverId, tabId: tab.id, url } });
  } else {
    dispatch({ type: WORKSPACE_VIEW_DID_NAVIGATE, payload: { url: serverId, pageUrl: url } });
  }
}

function rememberTitle(serverId: string, tab: ServerTab | undefined, pageTitle: string): void {
  const title = toTabTitle(pageTitle);
  if (!tab || !title) return;
  dispatch({ type: SERVER_TAB_TITLE_UPDATED, payload: { serverUrl: serverId, tabId: tab.id, title } });
}
