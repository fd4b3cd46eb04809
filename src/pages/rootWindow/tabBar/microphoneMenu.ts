/*
 * Builds the microphone menu and stores the choice made in it. Access status and device list are
 * read from the main process at each build, the saved device is matched against the list, and the
 * items are returned together with a `choose` that works on the same list. The menu is thus a
 * snapshot: a device plugged in later can appear at the next build.
 */
import { t } from "../../../i18n/translate.shared.ts";
import type { DesktopIpcResult } from "../../../ipc/contracts.shared.ts";
import { createLogger } from "../../../logging/logger.shared.ts";
import {
  externalMeetingMicDeviceAtom,
  setExternalMeetingMicDevice,
} from "../../../state/settings/externalMeetingSettings.shared.ts";
import { desktopStore } from "../../../store/store.shared.ts";
import { invokeMain } from "../../kit/invokeMain.ts";
import { type ChromeBarMenuItem, menuHeader, menuItem, SEPARATOR } from "../popupMenu.ts";

const logger = createLogger("ui/MicrophoneMenuButton");

export const MICROPHONE_MENU_LOG = {
  logger,
  showFailed: "Failed to show microphone menu:",
  actionFailed: "Microphone menu action failed:",
};

type Access = DesktopIpcResult<"external-meeting/microphone-access-status">;
type Microphone = DesktopIpcResult<"external-meeting/list-microphones">[number];

const DEVICE_PREFIX = "mic:";
/**
 * A saved device with one of these ids counts as no choice of its own, so the system default entry
 * is ticked.
 */
const SYSTEM_DEFAULT_IDS = ["", "default", "communications"];

async function readMicrophones(): Promise<{ access: Access; devices: readonly Microphone[] }> {
  // This value stays if the status can't be read, which leaves out the access entries. If just the
  // device list fails, the status already read is kept.
  let access: Access = "granted";
  try {
    access = await invokeMain("external-meeting/microphone-access-status");
    return { access, devices: await invokeMain("external-meeting/list-microphones") };
  } catch (error) {
    logger.warn("Failed to enumerate microphones:", error);
    return { access, devices: [] };
  }
}

/** Falls back to the label, because a device's id can change when it is plugged in again. */
function findDevice(devices: readonly Microphone[], saved: Microphone): Microphone | undefined {
  const namesakes = devices.filter(({ label }) => label === saved.label);
  const byId = devices.find(({ deviceId }) => deviceId === saved.deviceId);
  // An id match wins. By label, exactly one match is required: with a stale id and two devices
  // both labelled "USB Mic", nothing is returned, since either could be the saved one.
  return byId ?? (namesakes.length === 1 ? namesakes[0] : undefined);
}

function getAccessItems(access: Access): ChromeBarMenuItem[] {
  if (access === "denied" || access === "restricted") {
    return [menuItem("mic-open-settings", t("toolbar.microphoneOpenSettings"))];
  }
  if (access !== "not-determined" || desktopProcess.platform !== "darwin") return [];
  return [
    menuItem("mic-permission-on-transcribe", t("toolbar.microphonePermissionOnTranscribe"), {
      enabled: false,
    }),
  ];
}

export async function buildMicrophoneMenu() {
  const { access, devices } = await readMicrophones();
  const setting = desktopStore.get(externalMeetingMicDeviceAtom);
  const saved = setting && !SYSTEM_DEFAULT_IDS.includes(setting.deviceId) ? setting : undefined;
  // An element of `devices` itself, which is what lets the tick below compare by identity.
  const found = saved && findDevice(devices, saved);
  const nameOf = ({ label }: Microphone) => label.trim() || t("toolbar.microphoneMenuTitle");
  const unavailableItem = (device: Microphone) =>
    menuItem(DEVICE_PREFIX + device.deviceId, t("toolbar.microphoneUnavailable", { label: nameOf(device) }), {
      enabled: false,
      checked: true,
    });
  const sections = [
    getAccessItems(access),
    devices.map((device) =>
      menuItem(DEVICE_PREFIX + device.deviceId, nameOf(device), { checked: device === found }),
    ),
    saved && !found ? [unavailableItem(saved)] : [],
  ];

  // Each non-empty section brings its own leading separator, so an empty one leaves no stray line.
  return {
    items: [
      menuHeader(t("toolbar.microphoneMenuTitle")),
      menuItem("mic-default", t("toolbar.microphoneSystemDefault"), { checked: !saved }),
      ...sections.flatMap((items) => (items.length > 0 ? [SEPARATOR, ...items] : [])),
    ],
    async choose(id: string): Promise<void> {
      // The label is saved along with the id, as `findDevice` needs it once the id has changed.
      // Null stands for the system default.
      const device = devices.find(({ deviceId }) => DEVICE_PREFIX + deviceId === id);
      if (device) setExternalMeetingMicDevice({ deviceId: device.deviceId, label: device.label });
      else if (id === "mic-default") setExternalMeetingMicDevice(null);
      else if (id === "mic-open-settings") {
        await invokeMain("external-meeting/open-microphone-settings").catch((error) =>
          logger.warn("Failed to open microphone settings:", error),
        );
      }
    },
  };
}
