/*
 * Folds the events of one workspace view into a load state and renders a loading bar or an error
 * screen from it. Each event first updates that state and is then passed on to the parent's
 * `onEvent`. A failed mount has its own flag and is shown as a load failure. While a failure is
 * present, the view is reported as inactive and forced hidden. The error screen and the online
 * retry share one `retry` function.
 */
import { useEffect, useRef, useState } from "react";
import { t } from "../../../i18n/translate.shared.ts";
import { HOME_TAB_ID } from "../../../servers/server.shared.ts";
import { LOADING_ERROR_VIEW_RELOAD_SERVER_CLICKED } from "../../../store/actions.shared.ts";
import { dispatch } from "../../../store/store.shared.ts";
import { useAtomValue } from "../../kit/useAtomValue.ts";
import { isAuthChromeActiveAtom } from "../serverSelection.ts";
import { reloadTab } from "../tabCommands.ts";
import { INITIAL_LOAD_STATE, reduceLoadState } from "./paneLoadState.ts";
import { useOnlineRetry } from "./useOnlineRetry.ts";
import { useWorkspaceViewTab, type WorkspaceViewTabOptions } from "./useWorkspaceViewTab.ts";
import { WorkspaceLoadErrorView } from "./WorkspaceLoadErrorView.tsx";

interface WorkspacePaneProps
  extends Pick<
    WorkspaceViewTabOptions,
    "serverId" | "serverUrl" | "tabId" | "partition" | "url" | "onEvent"
  > {
  /** True if this is the active tab of the selected workspace. */
  readonly isShown: boolean;
  onMountError?(): void;
  onFailedChange?(isFailed: boolean): void;
}

/** The placeholder for one workspace view. Also renders the view's loading bar and error screen. */
export function WorkspacePane(props: WorkspacePaneProps) {
  const { isShown, onEvent, onMountError, onFailedChange, ...view } = props;
  const { serverId, tabId } = view;
  const isHome = tabId === HOME_TAB_ID;
  const placeholderRef = useRef<HTMLDivElement>(null);
  const [load, setLoad] = useState(INITIAL_LOAD_STATE);
  const [hasMountFailed, setMountFailed] = useState(false);
  // A failed mount wins over whatever the events reported, so even a recorded crash is shown as
  // "load" until the flag is cleared.
  const failure = hasMountFailed ? "load" : load.failure;
  const isFailed = failure !== undefined;
  const isAuthChromeActive = useAtomValue(isAuthChromeActiveAtom);
  useEffect(() => onFailedChange?.(isFailed), [isFailed, onFailedChange]);

  // With a failure, a shown pane passes `isActive` false and `forceHidden` true, while a
  // background pane passes false for both.
  const remount = useWorkspaceViewTab({
    ...view,
    isActive: isShown && !failure,
    forceHidden: isShown && isFailed,
    placeholderRef,
    onEvent(event) {
      // The updater form applies each event to the latest state, even when several arrive before
      // the next render.
      setLoad((state) => reduceLoadState(state, event));
      onEvent(event);
    },
    onMountError() {
      setMountFailed(true);
      onMountError?.();
    },
  });

  // Only view events clear a load failure, because the reload may be declined or have no effect.
  const retry = () => {
    // After a failed mount the view is mounted again instead of reloaded, so this test comes
    // first, for the home tab too.
    if (hasMountFailed) remount();
    else if (isHome) dispatch({ type: LOADING_ERROR_VIEW_RELOAD_SERVER_CLICKED, payload: { url: serverId } });
    else reloadTab({ serverId, tabId });
    setMountFailed(false);
  };
  // Limits only the online retry. The error screen's `onReload` calls `retry` whatever this value
  // is.
  const canRetry = isFailed && !isAuthChromeActive && !load.isFormAnswer;
  useOnlineRetry({ serverId, isFailed: canRetry, isSelected: isShown, onRetry: retry });

  return (
    <div ref={placeholderRef} className="workspace-pane" data-shown={isShown}>
      {isShown && load.isLoading && !failure && <WorkspaceLoadingOverlay isHome={isHome} />}
      <WorkspaceLoadErrorView
        key={load.finishedLoads}
        failureKind={failure}
        isFormAnswer={load.isFormAnswer}
        isVisible={isShown}
        onReload={retry}
      />
    </div>
  );
}

function WorkspaceLoadingOverlay({ isHome }: { readonly isHome: boolean }) {
  return (
    <div className="loading-bar" role="status">
      <span className="visually-hidden">
        {t(isHome ? "workspace.loading.workspaceMessage" : "workspace.loading.tabMessage")}
      </span>
    </div>
  );
}
