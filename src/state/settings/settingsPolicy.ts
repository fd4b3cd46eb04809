import { createLogger } from "../../logging/logger.shared.ts";
import { REDUCER_SLICE_KEYS } from "../../store/atomKeys.shared.ts";
import { isAtomPolicyLocked, lockRendererAtomWritesToPolicy } from "../../store/atomSync.shared.ts";
import { desktopStore } from "../../store/store.shared.ts";
import type { StateValues } from "../database/stateJson.ts";
import { setPolicyLockedStoredValues } from "../database/stateRow.ts";
import {
  isMenuBarEnabledAtom,
  isSideBarEnabledAtom,
  setIsMenuBarEnabled,
  setIsSideBarEnabled,
} from "./settings.shared.ts";
import {
  setWorkspaceLifecycle,
  workspaceLifecycleAtom,
  workspaceLifecycleExplicitAtom,
} from "./workspaceSettings.shared.ts";

const logger = createLogger("app/data");

/**
 * Locks the overridden settings for this run; the saved state keeps the user's own values. The account and
 * server slices are never locked, because sign-ins would not be saved and old tokens would survive a
 * sign-out.
 */
export function lockOverriddenSettings(overrides: StateValues, stored: StateValues): void {
  const sliceKeys: readonly string[] = REDUCER_SLICE_KEYS;
  const lockedKeys = Object.keys(overrides).filter((key) => !sliceKeys.includes(key));
  lockRendererAtomWritesToPolicy(lockedKeys);
  setPolicyLockedStoredValues(new Map(lockedKeys.map((key) => [key, stored[key]])));
  reconcileWorkspaceLifecycleChoice(typeof overrides.workspaceLifecycle === "string");
}

/** Resets `workspaceLifecycle` unless the user chose it explicitly or an override forces it. */
function reconcileWorkspaceLifecycleChoice(forcedByOverride: boolean): void {
  if (forcedByOverride || desktopStore.get(workspaceLifecycleExplicitAtom)) return;
  if (desktopStore.get(workspaceLifecycleAtom) !== null) setWorkspaceLifecycle(null);
}

/** If both the menu bar and the side bar were hidden, the user could not turn either back on. */
export function keepOneBarVisible(): void {
  if (desktopStore.get(isMenuBarEnabledAtom) || desktopStore.get(isSideBarEnabledAtom)) return;
  if (!isAtomPolicyLocked("isSideBarEnabled")) setIsSideBarEnabled(true);
  else if (!isAtomPolicyLocked("isMenuBarEnabled")) setIsMenuBarEnabled(true);
  else logger.warn("An admin override hides both the menu bar and the server list");
}
