/*
 * Keeps the place of one workspace page, which is drawn by a separate view lying over this one.
 * `useWorkspaceView` receives the placeholder and the URL, and the view's events come back through
 * the event bus to `receive`. Those events move `loading`, which decides between the progress bar,
 * the error notice and the view itself, and they also record URLs and titles in the store.
 */
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { HOME_TAB_ID, type Server, type ServerTab } from "../../servers/server.shared.ts";
import { getServerPartition } from "../../servers/serverIdentity.shared.ts";
import { toTabTitle } from "../../servers/workspaceTabs.shared.ts";
import {
  LOAD_ABORTED,
  VIEW_DESTROYED,
  type WorkspaceViewEvent,
} from "../../serverView/workspaceViewEvent.shared.ts";
import {
  SERVER_TAB_TITLE_UPDATED,
  SERVER_TAB_URL_UPDATED,
  WORKSPACE_VIEW_DID_NAVIGATE,
} from "../../store/actions.shared.ts";
import { dispatch } from "../../store/store.shared.ts";
import { invokeMain } from "./invokeMain.ts";
import { LoadError, type LoadFailure } from "./LoadError.tsx";
import { hideWorkspaceViews, useWorkspaceView } from "./useWorkspaceView.ts";
import { subscribeWorkspaceViewEvents } from "./workspaceViewEventBus.ts";

interface WorkspacePaneProps {
  readonly serverId: string;
  readonly server: Server;
  /** Nothing for the workspace's home. */
  readonly tab?: ServerTab;
  readonly isActive: boolean;
}

type Loading = "loading" | "loaded" | LoadFailure;

/** The place of one workspace page, and what is drawn there until that page can be seen. */
export function WorkspacePane({ serverId, server, tab, isActive }: WorkspacePaneProps) {
  const placeholder = useRef<HTMLDivElement>(null);
  const [loading, setLoading] = useState<Loading>("loading");
  // Raised by `reload` when the view is lost, and passed on to `useWorkspaceView`.
  const [generation, setGeneration] = useState(0);
  // True while there is no view that the main process could reload. It is a ref because only
  // `reload` reads it and nothing drawn depends on it.
  const isViewLost = useRef(false);
  const tabId = tab?.id ?? HOME_TAB_ID;
  const isLoaded = loading === "loaded";

  const loseView = (failure: LoadFailure) => {
    isViewLost.current = true;
    setLoading(failure);
  };

  useWorkspaceView({
    serverId,
    serverUrl: server.url,
    tabId,
    partition: getServerPartition(server),
    url: tab ? (tab.currentUrl ?? tab.url) : (server.lastPath ?? server.url),
    isActive: isActive && isLoaded,
    generation,
    placeholder,
    // A view that could not be mounted looks like a failed load to the user, but has to be
    // replaced and not reloaded.
    onMountError: () => loseView("load"),
  });

  // Workspace pages lie over this one: what it draws can be seen only when they are out of the way.
  useEffect(() => {
    if (isActive && !isLoaded) hideWorkspaceViews();
  }, [isActive, isLoaded]);

  // Always sees the current `tab` and `serverId`, so the subscription below restarts only when an
  // id changes.
  const receive = useEffectEvent(({ event, data }: WorkspaceViewEvent) => {
    switch (event) {
      case "dom-ready":
      case "did-finish-load":
      case "did-stop-loading":
        setLoading("loaded");
        break;
      case "did-fail-load":
        // An aborted load is no failure to report, so the view is shown and not the notice.
        setLoading(data.errorCode === LOAD_ABORTED ? "loaded" : "load");
        break;
      case "render-process-gone":
        // A destroyed view needs a new generation. After any other reason the view is still there,
        // and `reload` can go through the main process.
        if (data.reason === VIEW_DESTROYED) loseView("crash");
        else setLoading("crash");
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

  // Leaves `loading` as it is, so `LoadError` stays mounted and keeps its attempt count until an
  // event reports that the page has loaded.
  const reload = () => {
    if (isViewLost.current) setGeneration((count) => count + 1);
    else void invokeMain("wcv/reload", { serverId, tabId });
    // Cleared after use. The next reload goes to the main process unless the view is lost again.
    isViewLost.current = false;
  };

  return (
    <div ref={placeholder} className="workspace-pane" data-shown={isActive}>
      {loading === "loading" && <div className="loading-bar" role="progressbar" aria-label={server.title} />}
      {(loading === "load" || loading === "crash") && (
        <LoadError failure={loading} isShown={isActive} onReload={reload} />
      )}
    </div>
  );
}

function rememberUrl(serverId: string, tab: ServerTab | undefined, url: string): void {
  if (tab) {
    // The `serverUrl` field carries the server's id here, and so does `url` in the action for the
    // home below.
    dispatch({ type: SERVER_TAB_URL_UPDATED, payload: { serverUrl: serverId, tabId: tab.id, url } });
  } else {
    dispatch({ type: WORKSPACE_VIEW_DID_NAVIGATE, payload: { url: serverId, pageUrl: url } });
  }
}

function rememberTitle(serverId: string, tab: ServerTab | undefined, pageTitle: string): void {
  const title = toTabTitle(pageTitle);
  // The home has no tab to hold a title, and an empty title would erase the one the tab has.
  if (!tab || !title) return;
  dispatch({ type: SERVER_TAB_TITLE_UPDATED, payload: { serverUrl: serverId, tabId: tab.id, title } });
}
