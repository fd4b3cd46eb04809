import { atom } from "jotai/vanilla";
import { syncAtomFromMain } from "../../store/atomSync.shared.ts";

/** The version of the running app. Set once at start-up. */
export const appVersionAtom = atom<string | null>(null);
export const setAppVersion = syncAtomFromMain(appVersionAtom, "appVersion");
