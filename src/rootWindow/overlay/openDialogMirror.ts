import type { Undo } from "../../lang/undo.shared.ts";
import { isRootWindowInTerminalDrain } from "../../lifecycle/closeGate.ts";
import {
  APP_TERMINAL_DRAIN_STARTED,
  CLEAR_CACHE_DIALOG_DELETE_LOGIN_DATA_CLICKED,
  CLEAR_CACHE_DIALOG_KEEP_LOGIN_DATA_CLICKED,
  OVERLAY_DIALOG_UNAVAILABLE,
} from "../../store/actions.shared.ts";
import { desktopStore, listen } from "../../store/store.shared.ts";
import { forgetAllWorkspaceUserGestures } from "../../workspaceContents/userGestures.ts";
import {
  type OpenDialogKey,
  OVERLAY_DIALOGS,
  openDialogAtom,
  setClearCacheTargetWebContentsId,
  setOpenDialog,
} from "./openDialog.shared.ts";
import { isScreenSharingPickerOpen, setOverlayVisible } from "./overlayView.ts";

/** Updates `openDialogAtom` from the open and dismiss actions. Opening a dialog replaces the current one. */
export function wireOpenDialogMirror(): void {
  for (const dialog of Object.keys(OVERLAY_DIALOGS) as OpenDialogKey[]) {
    const { openedBy, dismissedBy } = OVERLAY_DIALOGS[dialog];
    listen(openedBy, ({ payload }) => open(dialog, payload));
    listen(dismissedBy, () => close(dialog));
  }
  listen(CLEAR_CACHE_DIALOG_KEEP_LOGIN_DATA_CLICKED, () => close("clear-cache"));
  listen(CLEAR_CACHE_DIALOG_DELETE_LOGIN_DATA_CLICKED, () => close("clear-cache"));
  listen(OVERLAY_DIALOG_UNAVAILABLE, () => setOpenDialog(null));
  listen(APP_TERMINAL_DRAIN_STARTED, () => setOpenDialog(null));
}

function open(dialog: OpenDialogKey, payload: unknown): void {
  if (isRootWindowInTerminalDrain()) return;
  if (dialog === "clear-cache") {
    if (typeof payload !== "number" || !Number.isSafeInteger(payload) || payload <= 0) return;
    setClearCacheTargetWebContentsId(payload);
  }
  setOpenDialog(dialog);
}

function close(dialog: OpenDialogKey): void {
  if (desktopStore.get(openDialogAtom) === dialog) setOpenDialog(null);
  if (dialog === "clear-cache") setClearCacheTargetWebContentsId(null);
}

/** Shows the overlay while a dialog is open, including one that was opened before this call. */
export function watchOverlayVisibility(): Undo {
  syncOverlayVisibility();
  return desktopStore.sub(openDialogAtom, syncOverlayVisibility);
}

function syncOverlayVisibility(): void {
  const isOpen = desktopStore.get(openDialogAtom) !== null;
  // The dialog now covers the page. The source picker is exempt, because it answers the page's own request.
  if (isOpen && !isScreenSharingPickerOpen()) forgetAllWorkspaceUserGestures();
  setOverlayVisible(isOpen);
}
