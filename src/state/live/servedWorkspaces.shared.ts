import { atom } from "jotai/vanilla";
import { syncAtomFromMain } from "../../store/atomSync.shared.ts";

/** Ids of the servers whose notifications the main process receives itself, in ascending order. */
export const notifierServedWorkspacesAtom = atom<readonly string[]>([]);
export const setNotifierServedWorkspaces = syncAtomFromMain(
  notifierServedWorkspacesAtom,
  "notifierServedWorkspaces",
);
