import { atom } from "jotai/vanilla";
import {
  ABOUT_DIALOG_DISMISSED,
  CLEAR_CACHE_DIALOG_DISMISSED,
  CLEAR_CACHE_TRIGGERED,
  EXTERNAL_MEETING_SETTINGS_DIALOG_DISMISSED,
  EXTERNAL_MEETING_SETTINGS_DIALOG_OPENED,
  MENU_BAR_ABOUT_CLICKED,
} from "../../store/actions.shared.ts";
import { syncAtomFromMain } from "../../store/atomSync.shared.ts";

/**
 * The overlay's dialogs, each with the action that opens it and the action dispatched when it is dismissed.
 */
export const OVERLAY_DIALOGS = {
  about: { openedBy: MENU_BAR_ABOUT_CLICKED, dismissedBy: ABOUT_DIALOG_DISMISSED },
  "clear-cache": { openedBy: CLEAR_CACHE_TRIGGERED, dismissedBy: CLEAR_CACHE_DIALOG_DISMISSED },
  "external-meeting-settings": {
    openedBy: EXTERNAL_MEETING_SETTINGS_DIALOG_OPENED,
    dismissedBy: EXTERNAL_MEETING_SETTINGS_DIALOG_DISMISSED,
  },
} as const;

export type OpenDialogKey = keyof typeof OVERLAY_DIALOGS;

/** At most one dialog is open. */
export const openDialogAtom = atom<OpenDialogKey | null>(null);
export const setOpenDialog = syncAtomFromMain(openDialogAtom, "openDialog");

/** The hosted page that the Force Reload dialog acts on. */
export const clearCacheTargetWebContentsIdAtom = atom<number | null>(null);
export const setClearCacheTargetWebContentsId = syncAtomFromMain(
  clearCacheTargetWebContentsIdAtom,
  "clearCacheTargetWebContentsId",
);
