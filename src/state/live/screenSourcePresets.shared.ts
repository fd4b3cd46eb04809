import { atom } from "jotai/vanilla";
import { syncAtomFromMain } from "../../store/atomSync.shared.ts";

/** The kind of source that the picker lists first. Set from each screen-source request. */
export const screenSharingSourceKindAtom = atom<"screen" | "window">("screen");
export const setScreenSharingSourceKind = syncAtomFromMain(
  screenSharingSourceKindAtom,
  "screenSharingSourceKind",
);

export const screenSharingIncludeSystemAudioAtom = atom(false);
export const setScreenSharingIncludeSystemAudio = syncAtomFromMain(
  screenSharingIncludeSystemAudioAtom,
  "screenSharingIncludeSystemAudio",
);

/** How much of the window, from its right edge, a call's own window covers. The picker opens beside it. */
export const screenSharingCoveredWidthAtom = atom(0);
export const setScreenSharingCoveredWidth = syncAtomFromMain(
  screenSharingCoveredWidthAtom,
  "screenSharingCoveredWidth",
);
