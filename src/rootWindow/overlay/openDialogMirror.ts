import type { Undo } from "../../lang/undo.shared.ts";
import { isRootWindowInTerminalDrain } from "../../lifecycle/closeGate.ts";
import { APP_TERMINAL_DRAIN_STARTED, OVERLAY_DIALOG_UNAVAILABLE } from "../../store/actions.shared.ts";
import { desktopStore, listen } from "../../store/store.shared.ts";
import { invalidateAllWorkspacePermissions } from "../../workspaceContents/documentLifetimes.ts";
import { type OpenDialogKey, OVERLAY_DIALOGS, openDialogAtom, setOpenDialog } from "./openDialog.shared.ts";
import { setOverlayVisible } from "./overlayView.ts";

/** Opens and closes the dialogs as the actions ask: a newer one takes the place of the one that is open. */
export function wireOpenDialogMirror(): void {
  for (const dialog of Object.keys(OVERLAY_DIALOGS) as OpenDialogKey[]) {
    const { openedBy, dismissedBy } = OVERLAY_DIALOGS[dialog];
    listen(openedBy, () => {
      if (!isRootWindowInTerminalDrain()) setOpenDialog(dialog);
    });
    listen(dismissedBy, () => {
      if (desktopStore.get(openDialogAtom) === dialog) setOpenDialog(null);
    });
  }
  listen(OVERLAY_DIALOG_UNAVAILABLE, () => setOpenDialog(null));
  listen(APP_TERMINAL_DRAIN_STARTED, () => setOpenDialog(null));
}

/** The overlay is there while a dialog is open, also one that was opened before this. */
export function watchOverlayVisibility(): Undo {
  syncOverlayVisibility();
  return desktopStore.sub(openDialogAtom, syncOverlayVisibility);
}

function syncOverlayVisibility(): void {
  const isOpen = desktopStore.get(openDialogAtom) !== null;
  // What a workspace page was about to be allowed was meant for a page that the person still looked at.
  if (isOpen) invalidateAllWorkspacePermissions();
  setOverlayVisible(isOpen);
}
