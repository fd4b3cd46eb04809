import { LOAD_ABORTED, type WorkspaceViewEvent } from "../../../ipc/workspaceViewEvent.shared.ts";
import { HOME_TAB_ID } from "../../../servers/server.shared.ts";

export type FailureKind = "load" | "crash";

/** How a view's page is doing, as far as its events tell. */
export interface LoadState {
  readonly isLoading: boolean;
  readonly failure?: FailureKind;
  /** Each page that has loaded to its end earns new automatic retries. */
  readonly finishedLoads: number;
}

export const INITIAL_LOAD_STATE: LoadState = { isLoading: true, finishedLoads: 0 };

/** A load that was given up is over, not failed; unless the main process is about to try it again. */
export function classifyLoadFailure(data: WorkspaceViewEvent["data"]): "ignore" | "failed" | "loaded" {
  if (data.isMainFrame === false) return "ignore";
  if (data.errorCode !== LOAD_ABORTED) return "failed";
  return data.loadRecoveryPending === true ? "ignore" : "loaded";
}

export function reduceLoadState(state: LoadState, { tabId, event, data }: WorkspaceViewEvent): LoadState {
  const settle = (failure: FailureKind | undefined) => ({ ...state, isLoading: false, failure });
  switch (event) {
    case "did-start-navigation":
      if (data.isMainFrame === false || data.isSameDocument === true) return state;
      // A home keeps saying what went wrong until there is something else to show.
      return { ...state, isLoading: true, failure: tabId === HOME_TAB_ID ? state.failure : undefined };
    case "dom-ready":
      return settle(undefined);
    case "did-finish-load":
      return { ...settle(undefined), finishedLoads: state.finishedLoads + 1 };
    case "did-stop-loading":
      return settle(state.failure);
    case "did-fail-load": {
      const outcome = classifyLoadFailure(data);
      return outcome === "ignore" ? state : settle(outcome === "failed" ? "load" : state.failure);
    }
    case "load-retry-exhausted":
      return settle("load");
    // Also when the whole view is gone and stays so: a reload builds it anew.
    case "render-process-gone":
      return settle("crash");
    case "discarded":
      return { ...state, isLoading: true, failure: undefined };
    default:
      return state;
  }
}
