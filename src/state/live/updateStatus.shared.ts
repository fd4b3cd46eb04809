import { atom } from "jotai/vanilla";
import { syncAtomFromMain } from "../../store/atomSync.shared.ts";

export type UpdateOperationStatus =
  "idle" | "checking" | "downloading" | "ready" | "up-to-date" | "unavailable";

/** True if this build may check for updates. */
export const isUpdateCheckAvailableAtom = atom(false);
export const setIsUpdateCheckAvailable = syncAtomFromMain(
  isUpdateCheckAvailableAtom,
  "isUpdateCheckAvailable",
);

export const updateOperationStatusAtom = atom<UpdateOperationStatus>("idle");
export const setUpdateOperationStatus = syncAtomFromMain(updateOperationStatusAtom, "updateOperationStatus");

/** The version of the update that is on offer. */
export const newUpdateVersionAtom = atom<string | null>(null);
export const setNewUpdateVersion = syncAtomFromMain(newUpdateVersionAtom, "newUpdateVersion");

/** From 0 to 100, or null when no download is running. */
export const updateDownloadProgressAtom = atom<number | null>(null);
export const setUpdateDownloadProgress = syncAtomFromMain(
  updateDownloadProgressAtom,
  "updateDownloadProgress",
);
