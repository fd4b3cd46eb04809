import { combineUndos, type Undo } from "../../lang/undo.shared.ts";
import { isRootWindowInTerminalDrain } from "../../lifecycle/closeGate.ts";
import {
  setScreenSharingIncludeSystemAudio,
  setScreenSharingSourceKind,
} from "../../state/live/screenSourcePresets.shared.ts";
import { newUpdateVersionAtom } from "../../state/live/updateStatus.shared.ts";
import { isWindowHiddenAtom } from "../../state/settings/settings.shared.ts";
import type { DesktopAction } from "../../store/actions.shared.ts";
import * as actions from "../../store/actions.shared.ts";
import { desktopStore, dispatch, listen } from "../../store/store.shared.ts";
import { isMeetingDisruptionRisk } from "../../workspaceContents/disruptionRisk.ts";
import { forgetAllWorkspaceUserGestures } from "../../workspaceContents/userGestures.ts";
import {
  DIALOG_DISMISSALS,
  type OpenDialogKey,
  openDialogAtom,
  setClearCacheTargetWebContentsId,
  setOpenDialog,
} from "./openDialog.shared.ts";
import { setOverlayVisible } from "./overlayView.ts";

/**
 * Set while an update offer waits until the window is shown and no other dialog is open. It may return during a meeting
 * or transcription only if one already ran when it began to wait.
 */
let waitingUpdate: { readonly isAllowedInMeeting: boolean } | undefined;

const getOpenDialog = () => desktopStore.get(openDialogAtom);
const hasUpdateOffer = () => Boolean(desktopStore.get(newUpdateVersionAtom));

function close(dialog: OpenDialogKey): void {
  if (getOpenDialog() === dialog) setOpenDialog(null);
}

function deferUpdate(): void {
  waitingUpdate = { isAllowedInMeeting: isMeetingDisruptionRisk() };
}

/**
 * Updates `openDialogAtom` from actions. A newer dialog replaces the open one, except that an update offer,
 * which the user did not ask for, waits until the window is shown and no other dialog is open.
 */
export function wireOpenDialogMirror(): Undo {
  let hasDrainStarted = false;

  const mayPresent = () => !hasDrainStarted && !isRootWindowInTerminalDrain();

  function open(dialog: Exclude<OpenDialogKey, "update">): void {
    if (!mayPresent()) return;
    if (getOpenDialog() === "update" && hasUpdateOffer()) deferUpdate();
    setOpenDialog(dialog);
  }

  function openForceReload({ payload: pageId }: DesktopAction): void {
    if (typeof pageId !== "number" || !Number.isSafeInteger(pageId) || pageId <= 0) return;
    setClearCacheTargetWebContentsId(pageId);
    open("clear-cache");
  }

  function closeForceReload(): void {
    close("clear-cache");
    setClearCacheTargetWebContentsId(null);
  }

  function openPicker({ payload }: DesktopAction): void {
    setScreenSharingSourceKind(payload.kind);
    setScreenSharingIncludeSystemAudio(payload.includeSystemAudio);
    open("screen-sharing");
  }

  function presentUpdate(): void {
    waitingUpdate = undefined;
    if (!mayPresent() || !hasUpdateOffer()) return;
    const current = getOpenDialog();
    const mustWait = desktopStore.get(isWindowHiddenAtom) || (current !== null && current !== "update");
    if (mustWait) deferUpdate();
    else setOpenDialog("update");
  }

  function presentPendingUpdate(): void {
    if (!waitingUpdate || getOpenDialog() !== null) return;
    // Deferred, so that the dispatch that closed the last dialog finishes first.
    queueMicrotask(() => {
      // An offer keeps waiting during a terminal action, which can still fail.
      if (!waitingUpdate || !mayPresent()) return;
      // A meeting or transcription may have started while the offer waited.
      if (isMeetingDisruptionRisk() && !waitingUpdate.isAllowedInMeeting) postponeUpdate();
      else presentUpdate();
    });
  }

  function closeUpdate(): void {
    waitingUpdate = undefined;
    close("update");
  }

  /** An open dialog disables most items of the tray menu, which is what the user has while the window is hidden. */
  function followWindow(): void {
    const dialog = getOpenDialog();
    if (!desktopStore.get(isWindowHiddenAtom)) {
      presentPendingUpdate();
    } else if (dialog === "update") {
      setOpenDialog(null);
      presentUpdate();
    } else if (dialog !== null) {
      dispatch({ type: DIALOG_DISMISSALS[dialog] });
    }
  }

  const handlers: Readonly<Record<string, (action: DesktopAction) => void>> = {
    [actions.MENU_BAR_ABOUT_CLICKED]: () => open("about"),
    [actions.ABOUT_DIALOG_DISMISSED]: () => close("about"),

    [actions.CLEAR_CACHE_TRIGGERED]: openForceReload,
    [actions.CLEAR_CACHE_DIALOG_DISMISSED]: closeForceReload,
    [actions.CLEAR_CACHE_DIALOG_KEEP_LOGIN_DATA_CLICKED]: closeForceReload,
    [actions.CLEAR_CACHE_DIALOG_DELETE_LOGIN_DATA_CLICKED]: closeForceReload,

    [actions.EXTERNAL_MEETING_SETTINGS_DIALOG_OPENED]: () => open("external-meeting-settings"),
    [actions.EXTERNAL_MEETING_SETTINGS_DIALOG_DISMISSED]: () => close("external-meeting-settings"),

    [actions.WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_REQUESTED]: openPicker,
    [actions.WORKSPACE_VIEW_SCREEN_SHARING_SOURCE_RESPONDED]: () => close("screen-sharing"),
    [actions.SCREEN_SHARING_DIALOG_DISMISSED]: () => close("screen-sharing"),

    [actions.UPDATES_NEW_VERSION_AVAILABLE]: presentUpdate,
    [actions.UPDATE_DIALOG_DISMISSED]: closeUpdate,
    [actions.UPDATES_INSTALL_REQUEST_SETTLED]: closeUpdate,

    [actions.OVERLAY_DIALOG_UNAVAILABLE]: () => setOpenDialog(null),
    [actions.APP_TERMINAL_DRAIN_STARTED]: () => {
      hasDrainStarted = true;
      setOpenDialog(null);
    },
  };

  return combineUndos(
    () => {
      waitingUpdate = undefined;
    },
    listen(
      ({ type }) => Object.hasOwn(handlers, type),
      (action) => handlers[action.type]?.(action),
    ),
    desktopStore.sub(openDialogAtom, presentPendingUpdate),
    desktopStore.sub(isWindowHiddenAtom, followWindow),
    desktopStore.sub(newUpdateVersionAtom, () => hasUpdateOffer() || closeUpdate()),
  );
}

function postponeUpdate(): void {
  // A plain dismissal silences the version for a day.
  dispatch({ type: actions.UPDATE_DIALOG_REMIND_UPDATE_LATER_CLICKED });
  // An update that is being downloaded can't be postponed. Its dialog may wait for another one, and would open next.
  dispatch({ type: actions.UPDATE_DIALOG_DISMISSED });
}

/**
 * Closes the open dialog, under which a page would get neither input nor the microphone. Call when the user accepts
 * a call, before its page is told.
 */
export function closeDialogForCall(): void {
  if (getOpenDialog() === "update" || waitingUpdate) postponeUpdate();
  const dialog = getOpenDialog();
  if (dialog !== null) dispatch({ type: DIALOG_DISMISSALS[dialog] });
}

/** Shows the overlay while a dialog is open, including one that was opened before this call. */
export function watchOverlayVisibility(): Undo {
  syncOverlayVisibility();
  return desktopStore.sub(openDialogAtom, syncOverlayVisibility);
}

function syncOverlayVisibility(): void {
  const dialog = getOpenDialog();
  // The dialog now covers the page. The source picker is exempt, because it answers the page's own request.
  if (dialog !== null && dialog !== "screen-sharing") forgetAllWorkspaceUserGestures();
  setOverlayVisible(dialog !== null);
}
