import { atom } from "jotai/vanilla";
import { syncAtomFromMain } from "../../store/atomSync.shared.ts";

/** Of the running application; set once, when it starts. */
export const appVersionAtom = atom<string | null>(null);
export const setAppVersion = syncAtomFromMain(appVersionAtom, "appVersion");
