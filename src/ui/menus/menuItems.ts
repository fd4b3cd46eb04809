import type { BaseWindow, BrowserWindow, MenuItemConstructorOptions, WebContents } from "electron";
import type { Atom } from "jotai/vanilla";
import { getIsolatedPopups } from "../../hostedPages/popups/isolatedPopups.ts";
import { isRootWindowInTerminalDrain } from "../../lifecycle/closeGate.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { openDialogAtom } from "../../rootWindow/overlay/openDialog.shared.ts";
import { getLiveRootWindow } from "../../rootWindow/rootWindow.ts";
import { revealWindow } from "../../rootWindow/visibility.ts";
import { getWorkspaceReference } from "../../serverView/serverReferences.ts";
import type { PersistedAtomKey } from "../../store/atomKeys.shared.ts";
import { isAtomPolicyLocked } from "../../store/atomSync.shared.ts";
import { desktopStore, getState } from "../../store/store.shared.ts";

export const logger = createLogger("ui/menuBar");

export type MenuEntry = MenuItemConstructorOptions;

export const SEPARATOR: MenuEntry = { type: "separator" };

export const isMac = () => process.platform === "darwin";
export const isWindows = () => process.platform === "win32";

/** For spreading into a menu the items that exist only under a condition. */
export function onlyIf(condition: boolean, ...items: MenuEntry[]): MenuEntry[] {
  return condition ? items : [];
}

/**
 * Turns each group of radio items that has no checked item into plain items. Electron would otherwise check
 * the group's first item when the menu opens. Separators divide the groups.
 */
export function withoutUncheckedRadioGroups(items: readonly MenuEntry[]): MenuEntry[] {
  const groups: MenuEntry[][] = [[]];
  for (const item of items) {
    groups.at(-1)!.push(item);
    if (item.type === "separator") groups.push([]);
  }
  return groups.flatMap((group) =>
    group.some(({ type, checked }) => type === "radio" && checked)
      ? group
      : group.map((item) => (item.type === "radio" ? { ...item, type: "normal" } : item)),
  );
}

export const isDialogOpen = () => desktopStore.get(openDialogAtom) !== null;

export const isWorkspaceSelected = () => Boolean(getWorkspaceReference());

/** The selection can outlive the last workspace for a moment. */
export const isWorkspaceShown = () => isWorkspaceSelected() && getState().servers.length > 0;

/** Returns the root window, or undefined once it is destroyed or the app is quitting. */
export function getUsableRootWindow(): BrowserWindow | undefined {
  return isRootWindowInTerminalDrain() ? undefined : getLiveRootWindow();
}

/** Like `getUsableRootWindow`, but also brings the window to the front. */
export function getRootWindowForMenuAction(): BrowserWindow | undefined {
  const window = getUsableRootWindow();
  if (window) revealWindow(window);
  return window;
}

/** Returns the window if it is a popup of a workspace, or a sign-in window, which is a child of the root window. */
export function findPopup(window: BaseWindow | undefined): BrowserWindow | undefined {
  const children = getUsableRootWindow()?.getChildWindows() ?? [];
  return [...children, ...getIsolatedPopups()].find((popup) => popup === window);
}

/** Runs a menu item's action, and logs `warning` if it throws or rejects. */
export async function runMenuAction(action: () => unknown, warning = "A menu action failed"): Promise<void> {
  try {
    await action();
  } catch (error) {
    logger.warn(warning, error);
  }
}

/** Wraps an action that needs the root window in front. The action is skipped without a window. */
export function revealing<Args extends unknown[]>(
  action: (window: BrowserWindow, ...args: Args) => unknown,
): (...args: Args) => void {
  return (...args) =>
    void runMenuAction(() => {
      const window = getRootWindowForMenuAction();
      return window && action(window, ...args);
    });
}

/**
 * Wraps a command for the shown workspace, which also needs the root window in front. The macOS menu bar serves
 * every window, so in a popup the command runs `actInPopup` on the popup's page instead, or does nothing.
 * Reloading the workspace, for example, would close its popup.
 */
export function onFocusedPage(
  action: (window: BrowserWindow) => unknown,
  actInPopup?: (page: WebContents) => unknown,
): NonNullable<MenuEntry["click"]> {
  return (_item, focusedWindow) => {
    const popup = findPopup(focusedWindow);
    if (popup) void runMenuAction(() => actInPopup?.(popup.webContents));
    else revealing(action)();
  };
}

/** An item that starts an action. Disabled while a dialog is open. */
export function actionItem(item: MenuEntry): MenuEntry {
  return { ...item, enabled: !isDialogOpen() && item.enabled !== false };
}

interface Preference extends Pick<MenuEntry, "id" | "label" | "accelerator" | "enabled"> {
  readonly key: PersistedAtomKey;
  readonly atom: Atom<boolean>;
  readonly set: (checked: boolean) => void;
}

/** A checkbox for a setting. Shows the value but is disabled if an administrator has locked it. */
export function createPreferenceCheckbox({ key, atom, set, enabled = true, ...item }: Preference): MenuEntry {
  return actionItem({
    ...item,
    type: "checkbox",
    checked: desktopStore.get(atom),
    enabled: enabled && !isAtomPolicyLocked(key),
    click: ({ checked }) => set(checked),
  });
}
