import { combineUndos, type Undo } from "../../lang/undo.shared.ts";
import { isRootWindowInTerminalDrain } from "../../lifecycle/closeGate.ts";
import {
  setScreenSharingIncludeSystemAudio,
  setScreenSharingSourceKind,
} from "../../state/live/screenSourcePresets.shared.ts";
import { newUpdateVersionAtom } from "../../state/live/updateStatus.shared.ts";
import type { DesktopAction } from "../../store/actions.shared.ts";
import * as actions from "../../store/actions.shared.ts";
import { desktopStore, dispatch, listen } from "../../store/store.shared.ts";
import { forgetAllWorkspaceUserGestures } from "../../workspaceContents/userGestures.ts";
import {
  DIALOG_DISMISSALS,
  type OpenDialogKey,
  openDialogAtom,
  setClearCacheTargetWebContentsId,
  setOpenDialog,
} from "./openDialog.shared.ts";
import { setOverlayVisible } from "./overlayView.ts";

/** True while an update offer waits until no other dialog is open. */
let isUpdateOfferWaiting = false;

const getOpenDialog = () => desktopStore.get(openDialogAtom);
const hasUpdateOffer = () => Boolean(desktopStore.get(newUpdateVersionAtom));

function close(dialog: OpenDialogKey): void {
  if (getOpenDialog() === dialog) setOpenDialog(null);
}

/**
 * Updates `openDialogAtom` from actions. A newer dialog replaces the open one, except that an update offer,
 * which the user did not ask for, waits until no other dialog is open.
 */
export function wireOpenDialogMirror(): Undo {
  let hasDrainStarted = false;

  const mayPresent = () => !hasDrainStarted && !isRootWindowInTerminalDrain();

  function open(dialog: Exclude<OpenDialogKey, "update">): void {
    if (!mayPresent()) return;
    if (getOpenDialog() === "update" && hasUpdateOffer()) isUpdateOfferWaiting = true;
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
    const isWanted = mayPresent() && hasUpdateOffer();
    const current = getOpenDialog();
    const mustWait = current !== null && current !== "update";
    isUpdateOfferWaiting = isWanted && mustWait;
    if (isWanted && !mustWait) setOpenDialog("update");
  }

  function presentPendingUpdate(): void {
    if (!isUpdateOfferWaiting || getOpenDialog() !== null) return;
    // Deferred, so that the dispatch that closed the last dialog finishes first.
    queueMicrotask(() => {
      // An offer keeps waiting during a terminal action, which can still fail.
      if (isUpdateOfferWaiting && mayPresent()) presentUpdate();
    });
  }

  function closeUpdate(): void {
    isUpdateOfferWaiting = false;
    close("update");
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
      isUpdateOfferWaiting = false;
    },
    listen(
      ({ type }) => Object.hasOwn(handlers, type),
      (action) => handlers[action.type]?.(action),
    ),
    desktopStore.sub(openDialogAtom, presentPendingUpdate),
    desktopStore.sub(newUpdateVersionAtom, () => hasUpdateOffer() || closeUpdate()),
  );
}

/**
 * Closes the open dialog, under which a page would get neither input nor the microphone. Call when the user accepts
 * a call, before its page is told.
 */
export function closeDialogForCall(): void {
  if (getOpenDialog() === "update" || isUpdateOfferWaiting) {
    // A plain dismissal silences the version for a day.
    dispatch({ type: actions.UPDATE_DIALOG_REMIND_UPDATE_LATER_CLICKED });
    // An update that is being downloaded can't be postponed. Its dialog may wait for another one, and would open next.
    dispatch({ type: actions.UPDATE_DIALOG_DISMISSED });
  }
  const dialog = getOpenDialog();
  if (dialog !== null) dispatch({ type: DIALOG_DISMISSALS[dialog] });
}

/** Returns true if an update offer was waiting for the open dialog to close. The caller must present it again. */
export function withdrawWaitingUpdateOffer(): boolean {
  const wasWaiting = isUpdateOfferWaiting;
  isUpdateOfferWaiting = false;
  return wasWaiting;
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
