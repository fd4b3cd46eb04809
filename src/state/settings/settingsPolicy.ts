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
 * Fixes the overridden settings for this run, while the saved state keeps what the user had chosen. Accounts
 * and workspaces are never fixed: sign-ins would not be saved, and old tokens would survive a sign-out.
 */
export function lockOverriddenSettings(overrides: StateValues, stored: StateValues): void {
  const sliceKeys: readonly string[] = REDUCER_SLICE_KEYS;
  const lockedKeys = Object.keys(overrides).filter((key) => !sliceKeys.includes(key));
  lockRendererAtomWritesToPolicy(lockedKeys);
  setPolicyLockedStoredValues(new Map(lockedKeys.map((key) => [key, stored[key]])));
  reconcileWorkspaceLifecycleChoice(typeof overrides.workspaceLifecycle === "string");
}

/** A lifecycle that nobody has chosen outright does not outlive the run. */
function reconcileWorkspaceLifecycleChoice(forcedByOverride: boolean): void {
  if (forcedByOverride || desktopStore.get(workspaceLifecycleExplicitAtom)) return;
  if (desktopStore.get(workspaceLifecycleAtom) !== null) setWorkspaceLifecycle(null);
}

/** With both bars hidden there would be no way back to either. */
export function keepOneBarVisible(): void {
  if (desktopStore.get(isMenuBarEnabledAtom) || desktopStore.get(isSideBarEnabledAtom)) return;
  if (!isAtomPolicyLocked("isSideBarEnabled")) setIsSideBarEnabled(true);
  else if (!isAtomPolicyLocked("isMenuBarEnabled")) setIsMenuBarEnabled(true);
  else logger.warn("An admin override hides both the menu bar and the server list");
}
