import assert from "node:assert/strict";
import { test } from "node:test";
import { claimTerminalAction } from "../../lifecycle/terminalAction.ts";
import * as actions from "../../store/actions.shared.ts";
import { desktopStore, dispatch, markStoreReady } from "../../store/store.shared.ts";
import { openDialogAtom } from "./openDialog.shared.ts";
import { watchOverlayVisibility, wireOpenDialogMirror } from "./openDialogMirror.ts";
import { isModalOverlayBlockingInput } from "./overlayView.ts";

test("opens one dialog at a time, closes it on its own dismiss action, and opens none during shutdown", () => {
  markStoreReady();
  wireOpenDialogMirror();
  watchOverlayVisibility();
  const steps: [type: string, openDialog: string | null][] = [
    [actions.MENU_BAR_ABOUT_CLICKED, "about"],
    [actions.EXTERNAL_MEETING_SETTINGS_DIALOG_OPENED, "external-meeting-settings"],
    [actions.ABOUT_DIALOG_DISMISSED, "external-meeting-settings"],
    [actions.EXTERNAL_MEETING_SETTINGS_DIALOG_DISMISSED, null],
    [actions.MENU_BAR_ABOUT_CLICKED, "about"],
    [actions.OVERLAY_DIALOG_UNAVAILABLE, null],
    [actions.MENU_BAR_ABOUT_CLICKED, "about"],
    [actions.APP_TERMINAL_DRAIN_STARTED, null],
  ];
  for (const [type, openDialog] of steps) {
    dispatch({ type });
    assert.equal(desktopStore.get(openDialogAtom), openDialog, type);
    assert.equal(isModalOverlayBlockingInput(), openDialog !== null);
  }
  claimTerminalAction("quit");
  dispatch({ type: actions.MENU_BAR_ABOUT_CLICKED });
  assert.equal(desktopStore.get(openDialogAtom), null);
});
