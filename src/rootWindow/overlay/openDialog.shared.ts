import { atom } from "jotai/vanilla";
import {
  ABOUT_DIALOG_DISMISSED,
  CLEAR_CACHE_DIALOG_DISMISSED,
  EXTERNAL_MEETING_SETTINGS_DIALOG_DISMISSED,
  SCREEN_SHARING_DIALOG_DISMISSED,
  UPDATE_DIALOG_DISMISSED,
} from "../../store/actions.shared.ts";
import { syncAtomFromMain } from "../../store/atomSync.shared.ts";

/** The overlay's dialogs, each with the action that is dispatched when the user dismisses it. */
export const DIALOG_DISMISSALS = {
  about: ABOUT_DIALOG_DISMISSED,
  "clear-cache": CLEAR_CACHE_DIALOG_DISMISSED,
  "external-meeting-settings": EXTERNAL_MEETING_SETTINGS_DIALOG_DISMISSED,
  "screen-sharing": SCREEN_SHARING_DIALOG_DISMISSED,
  update: UPDATE_DIALOG_DISMISSED,
} as const;

export type OpenDialogKey = keyof typeof DIALOG_DISMISSALS;

/** At most one dialog is open. */
export const openDialogAtom = atom<OpenDialogKey | null>(null);
export const setOpenDialog = syncAtomFromMain(openDialogAtom, "openDialog");

/** The hosted page that the Force Reload dialog acts on. */
export const clearCacheTargetWebContentsIdAtom = atom<number | null>(null);
export const setClearCacheTargetWebContentsId = syncAtomFromMain(
  clearCacheTargetWebContentsIdAtom,
  "clearCacheTargetWebContentsId",
);
