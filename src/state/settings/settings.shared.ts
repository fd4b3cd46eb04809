/*
 * Declares the application and window settings and offers the operations that work on all
 * persisted settings together. Each declaration yields an atom and a setter and has an entry in
 * the shared registry, which the functions at the end walk to read, normalize, seed or subscribe.
 * Those functions cover just the settings registered by the time they run, which is why the other
 * setting modules must be loaded from here. Normalizing works on plain values and leaves the store
 * alone, whereas seeding writes to it.
 */
import { getProcessInformation } from "../../lang/processInformation.shared.ts";
import { combineUndos } from "../../lang/undo.shared.ts";
import { areJsonValuesEqual, isRecord } from "../../lang/values.shared.ts";
import { createPersistedAtom, persistedAtoms } from "./persistedAtom.shared.ts";
import { isFiniteNumber } from "./storedValues.shared.ts";
// Imported for their side effects, so that every setting is declared before any is loaded or saved.
import "./captureSettings.shared.ts";
import "./currentView.shared.ts";
import "./externalMeetingSettings.shared.ts";
import "./updateSettings.shared.ts";
import "./workspaceSettings.shared.ts";

// The application
export const { atom: isLaunchAtLoginEnabledAtom, set: setIsLaunchAtLoginEnabled } = createPersistedAtom(
  "isLaunchAtLoginEnabled",
  false,
);
export const { atom: isReportEnabledAtom, set: setIsReportEnabled } = createPersistedAtom(
  "isReportEnabled",
  false,
);
export const { atom: isDeveloperModeEnabledAtom, set: setIsDeveloperModeEnabled } = createPersistedAtom(
  "isDeveloperModeEnabled",
  false,
);
export const { atom: isComputerControlEnabledAtom, set: setIsComputerControlEnabled } = createPersistedAtom(
  "isComputerControlEnabled",
  false,
);

// The window, its bars and the tray
export const { atom: isMenuBarEnabledAtom, set: setIsMenuBarEnabled } = createPersistedAtom(
  "isMenuBarEnabled",
  true,
);
export const { atom: isSideBarEnabledAtom, set: setIsSideBarEnabled } = createPersistedAtom(
  "isSideBarEnabled",
  true,
);
export const { atom: isTransparentWindowEnabledAtom, set: setIsTransparentWindowEnabled } =
  createPersistedAtom("isTransparentWindowEnabled", false);
/**
 * The default depends on the platform: off on Linux, on elsewhere. A saved value takes its place
 * when the atoms are seeded.
 */
export const { atom: isTrayIconEnabledAtom, set: setIsTrayIconEnabled } = createPersistedAtom(
  "isTrayIconEnabled",
  getProcessInformation().platform !== "linux",
);
export const { atom: isMinimizeOnCloseEnabledAtom, set: setIsMinimizeOnCloseEnabled } = createPersistedAtom(
  "isMinimizeOnCloseEnabled",
  false,
);
export const { atom: hasHideOnTrayNotificationShownAtom, set: setHasHideOnTrayNotificationShown } =
  createPersistedAtom("hasHideOnTrayNotificationShown", false);
export const { atom: isShowWindowOnUnreadChangedEnabledAtom, set: setIsShowWindowOnUnreadChangedEnabled } =
  createPersistedAtom("isShowWindowOnUnreadChangedEnabled", false);
export const { atom: isFlashFrameEnabledAtom, set: setIsFlashFrameEnabled } = createPersistedAtom(
  "isFlashFrameEnabled",
  false,
);

export interface RootWindowState {
  readonly focused: boolean;
  readonly visible: boolean;
  readonly maximized: boolean;
  readonly minimized: boolean;
  readonly fullscreen: boolean;
  readonly normal: boolean;
  /**
   * The position is optional, and the default has none. The size is required, and without a valid
   * one the whole state is refused.
   */
  readonly bounds: {
    readonly x?: number;
    readonly y?: number;
    readonly width: number;
    readonly height: number;
  };
}

export const DEFAULT_ROOT_WINDOW_STATE: RootWindowState = {
  focused: true,
  visible: true,
  maximized: false,
  minimized: false,
  fullscreen: false,
  normal: true,
  bounds: { width: 1000, height: 600 },
};

const MAX_WINDOW_SIZE = 100_000;
/**
 * Zero is excluded and the maximum included: 100_000 passes, 0 and 100_001 do not. Fractions are
 * accepted.
 */
const isWindowSize = (value: unknown): value is number =>
  isFiniteNumber(value) && value > 0 && value <= MAX_WINDOW_SIZE;

/**
 * Repairs what it can and refuses only a state without a usable size. A damaged flag falls back to
 * its default and a damaged coordinate is left out, so fullscreen "yes" becomes false and x "1"
 * disappears while a valid y stays.
 */
function normalizeRootWindowState(value: unknown): RootWindowState | undefined {
  if (!isRecord(value) || !isRecord(value.bounds)) return undefined;
  const { x, y, width, height } = value.bounds;
  if (!isWindowSize(width) || !isWindowSize(height)) return undefined;
  const flag = (name: Exclude<keyof RootWindowState, "bounds">) =>
    typeof value[name] === "boolean" ? value[name] : DEFAULT_ROOT_WINDOW_STATE[name];
  // The saved focus is deliberately not read: a stored false comes back as true. Below, spreading
  // false adds no property, so an invalid x or y is absent instead of undefined.
  return {
    focused: true,
    visible: flag("visible"),
    maximized: flag("maximized"),
    minimized: flag("minimized"),
    fullscreen: flag("fullscreen"),
    normal: flag("normal"),
    bounds: { ...(isFiniteNumber(x) && { x }), ...(isFiniteNumber(y) && { y }), width, height },
  };
}

export const { atom: rootWindowStateAtom, set: setRootWindowState } = createPersistedAtom(
  "rootWindowState",
  DEFAULT_ROOT_WINDOW_STATE,
  normalizeRootWindowState,
);

type Values = Readonly<Record<string, unknown>>;

/**
 * Returns a new object on each call, filled by the entries one after another, so callers may
 * change the object itself without affecting later calls.
 */
export function getPersistedAtomValues(): Record<string, unknown> {
  const values: Record<string, unknown> = {};
  for (const entry of persistedAtoms.values()) entry.readInto(values);
  return values;
}

/** Normalizes the persisted atoms' values and drops invalid ones. Other keys are passed through unchanged. */
export function normalizePersistedAtomValues(values: Values): {
  changedValue: boolean;
  rejectedInvalidValue: boolean;
  values: Record<string, unknown>;
} {
  // The copy carries unknown keys through and keeps the deletions below away from the caller's
  // object.
  const result = { changedValue: false, rejectedInvalidValue: false, values: { ...values } };
  for (const [key, entry] of persistedAtoms) {
    // A missing setting is not an invalid one. Without this check an absent key would be
    // normalized as undefined and could be reported as rejected.
    if (!Object.hasOwn(values, key)) continue;
    const accepted = entry.normalize(values[key]);
    if (accepted === undefined) {
      delete result.values[key];
      result.rejectedInvalidValue = true;
      result.changedValue = true;
    } else {
      result.values[key] = accepted;
      // Compared by content, because a normalizer may build a new object even for valid input. A
      // window state that comes back equal counts as unchanged, a zoom level of 2.5 stored as 3 as
      // changed. Once true, the flag stays true for the remaining keys.
      result.changedValue ||= !areJsonValuesEqual(accepted, values[key]);
    }
  }
  return result;
}

/** Sets the initial values at start-up, before any page exists. Returns true if a value was invalid. */
export function seedPersistedAtoms(values: Values): boolean {
  let hasRefused = false;
  for (const [key, entry] of persistedAtoms) {
    const value = Object.hasOwn(values, key) ? values[key] : undefined;
    // A refused value is noted without ending the loop, so the settings after it are still seeded.
    // Missing and undefined values are skipped and do not count as refused.
    if (value !== undefined && !entry.seed(value)) hasRefused = true;
  }
  return hasRefused;
}

/**
 * The callback is told nothing about which setting changed, so a subscriber has to read the values
 * again. The returned function ends the subscriptions to all entries at once.
 */
export function subscribePersistedAtoms(callback: () => void): () => void {
  return combineUndos(...Array.from(persistedAtoms.values(), (entry) => entry.subscribe(callback)));
}
