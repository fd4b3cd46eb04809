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
