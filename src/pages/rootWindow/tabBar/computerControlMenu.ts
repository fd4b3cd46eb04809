/*
 * Supplies the computer-control entries of the top bar's menu, runs the ones chosen and tells
 * whether control is active. Status is held in two ways: `statusAtom` follows events from the main
 * process, for the button's look and the toggle's direction, while `getComputerControlItems` asks
 * for a fresh status whenever the entries are built. Until a status is known, the stored setting
 * stands in for the enabled flag. Commands go to the main process and don't write `statusAtom`
 * themselves.
 */
import { atom } from "jotai/vanilla";
import { t } from "../../../i18n/translate.shared.ts";
import type { DesktopIpcResult } from "../../../ipc/contracts.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import {
  getKillSwitchLabel,
  isComputerControlPlatform,
  usesDeviceControlPrivacyName,
} from "../../../platform/computerControlSupport.shared.ts";
import { isComputerControlEnabledAtom } from "../../../state/settings/settings.shared.ts";
import { isAtomPolicyLocked } from "../../../store/atomSync.shared.ts";
import { desktopStore } from "../../../store/store.shared.ts";
import { invokeMain } from "../../kit/invokeMain.ts";
import { useAtomValue } from "../../kit/useAtomValue.ts";
import { type ChromeBarMenuItem, menuHeader, menuItem, SEPARATOR } from "../popupMenu.ts";

const logger = createLogger("ui/ComputerControlMenu");

type ComputerControlStatus = DesktopIpcResult<"computer-control/get-status">;

const ID_PREFIX = "computer-control:";

const statusAtom = atom<ComputerControlStatus | undefined>(undefined);
const isActiveAtom = atom((get) => get(statusAtom)?.active === true);
const isFollowingAtom = atom(false);

const canExist = () => isComputerControlPlatform(desktopProcess);

// Follows the status for the rest of the page's life, since the tab bar is recreated with each selection.
statusAtom.onMount = (setStatus) => {
  // The atom is mounted anew whenever it gains a first subscriber again. The flag then keeps a
  // second listener from being added, and as no cleanup is returned, the first listener stays.
  if (!canExist() || desktopStore.get(isFollowingAtom)) return;
  desktopStore.set(isFollowingAtom, true);
  // Listening starts before the status is requested, so a change in between isn't missed. If an
  // event arrives before the reply, the event's value is kept and the reply dropped.
  desktopIpc.on("computer-control/status-changed", (status) => setStatus(status as ComputerControlStatus));
  invokeMain("computer-control/get-status").then(
    (initial) => setStatus((fromEvent) => fromEvent ?? initial),
    (error) => logger.warn("Failed to read initial computer-control status:", error),
  );
};

/** True while the service's agent controls the computer. */
export function useIsComputerControlActive(): boolean {
  return useAtomValue(isActiveAtom);
}

function isEnabled(status: ComputerControlStatus | undefined): boolean {
  return status?.enabled ?? desktopStore.get(isComputerControlEnabledAtom);
}

function getMissingPermissionItems(status: ComputerControlStatus | undefined): ChromeBarMenuItem[] {
  // With no status, permissions count as missing on macOS and as granted elsewhere, so a failed
  // read can show permission entries on macOS alone.
  const isMac = desktopProcess.platform === "darwin";
  const isRenamed = isMac && usesDeviceControlPrivacyName(desktopProcess.env.ZORBEL_SYSTEM_VERSION ?? "");
  const permissions = [
    {
      name: "accessibility",
      isGranted: status?.accessibilityTrusted ?? !isMac,
      permission: t(isRenamed ? "computerControl.deviceControl" : "computerControl.accessibility"),
    },
    {
      name: "screen",
      isGranted: status?.screenRecordingGranted ?? !isMac,
      permission: t("computerControl.screenRecording"),
    },
  ];
  const items = permissions
    .filter(({ isGranted }) => !isGranted)
    .map(({ name, permission }) => statusItem(name, t("computerControl.permissionMissing", { permission })));
  return items.length > 0 ? [...items, menuItem(`${ID_PREFIX}grant`, t("computerControl.grant"))] : [];
}

function statusItem(name: string, label: string): ChromeBarMenuItem {
  return menuItem(`${ID_PREFIX}status:${name}`, label, { enabled: false });
}

export async function getComputerControlItems(): Promise<ChromeBarMenuItem[]> {
  if (!canExist()) return [];
  // A failed read doesn't hide the section: it is then built from the stored setting, without a
  // stop entry.
  const status = await invokeMain("computer-control/get-status").catch((error) => {
    logger.warn("Failed to read computer-control status:", error);
    return undefined;
  });
  const checked = isEnabled(status);
  // Without the helper program, the menu is still the place to withdraw the permission.
  if (status?.platformSupported === false && !checked && !status.active) return [];
  const isMac = desktopProcess.platform === "darwin";
  const shortcut = getKillSwitchLabel(desktopProcess.platform);
  // Permission entries and the safety hint depend on the setting, but the stop entry on activity
  // alone, so control that is still running can be stopped even with the setting off.
  return [
    SEPARATOR,
    menuHeader(t("computerControl.title")),
    menuItem(`${ID_PREFIX}toggle`, t(isMac ? "computerControl.allow" : "computerControl.allowComputer"), {
      checked,
      enabled: !isAtomPolicyLocked("isComputerControlEnabled"),
    }),
    ...(checked ? getMissingPermissionItems(status) : []),
    ...(status?.active ? [menuItem(`${ID_PREFIX}stop`, t("computerControl.stopNow"), { danger: true })] : []),
    ...(checked ? [statusItem("safety", t("computerControl.safetyHint", { shortcut }))] : []),
  ];
}

/** Resolves to false if the main process refused the command. */
async function runCommand(command: string): Promise<boolean> {
  if (command === "stop") await invokeMain("computer-control/stop");
  if (command !== "toggle" && command !== "grant") return true;
  // Granting always enables, so choosing it can't switch the feature off. The toggle inverts the
  // followed status: enabled sends false, disabled sends true.
  const shouldEnable = command === "grant" || !isEnabled(desktopStore.get(statusAtom));
  return (await invokeMain("computer-control/set-enabled", shouldEnable)).success;
}

/** Resolves to false if the id is not one of the computer-control items. */
export async function handleComputerControlChoice(id: string): Promise<boolean> {
  // False lets the caller try its own entries. An id with this prefix gives true even after a
  // failure, because the failure is reported here.
  if (!id.startsWith(ID_PREFIX)) return false;
  try {
    if (await runCommand(id.slice(ID_PREFIX.length))) return true;
  } catch (error) {
    logger.warn("Computer-control action failed:", error);
  }
  // Reached both when the command was refused and when it threw.
  const feedback = { title: t("computerControl.title"), message: t("computerControl.actionFailed") };
  await invokeMain("chrome-bar/show-error", feedback).catch((error) =>
    logger.warn("Failed to show computer-control feedback:", error),
  );
  return true;
}
