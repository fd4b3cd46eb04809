import {
  findTransientLoadError,
  LOAD_ABORTED,
  type WorkspaceViewEvent,
} from "../../../ipc/workspaceViewEvent.shared.ts";
import { HOME_TAB_ID } from "../../../servers/server.shared.ts";

export type FailureKind = "load" | "crash";

/** A view's load state, derived from its events. */
export interface LoadState {
  readonly isLoading: boolean;
  readonly failure?: FailureKind;
  /** True if the failed page was reached by sending a form. Only the user may retry it. */
  readonly isFormAnswer: boolean;
  /** Counts 'did-finish-load' events. Each one resets the error view's automatic retries. */
  readonly finishedLoads: number;
}

export const INITIAL_LOAD_STATE: LoadState = { isLoading: true, isFormAnswer: false, finishedLoads: 0 };

/**
 * An aborted load counts as finished rather than failed. An error that the main process will retry is
 * ignored, so that the error screen does not flash between the attempts.
 */
function classifyLoadFailure(data: WorkspaceViewEvent["data"]): "ignore" | "failed" | "loaded" {
  if (data.isMainFrame === false) return "ignore";
  if (data.loadRecoveryPending === true && findTransientLoadError(data.errorCode)) return "ignore";
  return data.errorCode === LOAD_ABORTED ? "loaded" : "failed";
}

export function reduceLoadState(state: LoadState, { tabId, event, data }: WorkspaceViewEvent): LoadState {
  const settle = (failure: FailureKind | undefined) => ({ ...state, isLoading: false, failure });
  const fail = (failure: FailureKind) => ({ ...settle(failure), isFormAnswer: data.isFormAnswer === true });
  switch (event) {
    case "did-start-navigation":
      if (data.isMainFrame === false || data.isSameDocument === true) return state;
      // The home tab keeps its error screen until the new document is ready.
      return {
        ...state,
        isLoading: true,
        failure: tabId === HOME_TAB_ID ? state.failure : undefined,
      };
    case "dom-ready":
      return settle(undefined);
    case "did-finish-load":
      return { ...settle(undefined), finishedLoads: state.finishedLoads + 1 };
    case "did-stop-loading":
      return settle(state.failure);
    case "did-fail-load": {
      const outcome = classifyLoadFailure(data);
      if (outcome === "failed") return fail("load");
      return outcome === "ignore" ? state : settle(state.failure);
    }
    case "load-retry-exhausted":
      return fail("load");
    // Also sent when the view was destroyed and not recreated. A reload then creates a new one.
    case "render-process-gone":
      return fail("crash");
    case "discarded":
      return { ...state, isLoading: true, failure: undefined };
    default:
      return state;
  }
}
