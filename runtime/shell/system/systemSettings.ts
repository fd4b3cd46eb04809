/*
 * Stands in for the privacy pages of the OS settings with a message box that has one checkbox.
 * `openSystemSettings` maps the URL to a permission, shows its current state and, once the box is
 * answered, writes the checkbox back through `preferenceControls`.
 */
import { getName } from "../application/paths.ts";
import { openMessageBox } from "../dialogs/messageBoxRegistry.ts";
import { preferenceControls, systemPreferences } from "./systemPreferences.ts";

const PANES = {
  Privacy_Accessibility: "accessibility",
  Privacy_ScreenCapture: "screen",
  Privacy_Microphone: "microphone",
  Privacy_Camera: "camera",
  "privacy-microphone": "microphone",
  "privacy-webcam": "camera",
} as const;

const TITLES = {
  accessibility: "Let applications control your computer",
  screen: "Let applications record your screen",
  microphone: "Let applications use your microphone",
  camera: "Let applications use your camera",
};

/** Shows the page of the macOS or Windows settings with a permission, where the user can change it. */
export async function openSystemSettings(url: string): Promise<void> {
  // Takes the part after the last "?" or ":", so URLs ending in "?Privacy_Camera" and
  // ":privacy-webcam" both give "camera". Other endings open nothing.
  const permission = PANES[url.split(/[?:]/).at(-1) as keyof typeof PANES];
  if (!permission) return;
  const isAllowed =
    permission === "accessibility"
      ? systemPreferences.isTrustedAccessibilityClient(false)
      : systemPreferences.getMediaAccessStatus(permission) === "granted";
  const { checkboxChecked } = await openMessageBox({
    message: "System Settings",
    detail: TITLES[permission],
    checkboxLabel: getName(),
    checkboxChecked: isAllowed,
    buttons: ["Done"],
  });
  // A medium that was "not-determined" shows as unchecked and becomes "denied" if left so. Either
  // answer also settles a pending `askForMediaAccess`.
  if (permission === "accessibility") preferenceControls.setAccessibilityTrusted(checkboxChecked);
  else preferenceControls.setMediaAccess(permission, checkboxChecked ? "granted" : "denied");
}
