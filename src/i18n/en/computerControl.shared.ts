/**
 * Supplies the computer control texts under the catalogue's `computerControl` key, from the
 * permission setup to the running indicator and the reasons for a refusal. Names in double braces,
 * such as {{shortcut}}, are placeholders for values filled in later, so they must keep their
 * spelling. Some texts come in pairs, one for a Mac and one for other computers, and should be
 * changed together.
 */
export const computerControl = {
  title: "Computer Control",
  allow: "Allow Zorbel AI to Control This Mac",
  allowComputer: "Allow Zorbel AI to Control This Computer",
  stopNow: "Stop Zorbel AI",
  accessibility: "Accessibility",
  deviceControl: "Device Control and Data Access",
  screenRecording: "Screen recording",
  safetyHint: "{{shortcut}} stops Zorbel AI at any time",
  permissionMissing: "{{permission}} not allowed",
  actionFailed: "Computer control could not be updated.",
  grant: "Grant Permissions…",
  indicator: {
    label: "Zorbel AI is controlling this Mac",
    labelComputer: "Zorbel AI is controlling this computer",
    shortcut: "{{shortcut}} stops now",
    stop: "Stop",
  },
  accessError: {
    closing: "Zorbel is closing.",
    cooldown: "Please wait a moment before requesting computer control again.",
    inProgress: "Computer control setup is already in progress.",
    permissions:
      "Allow Zorbel in System Settings → Privacy & Security → {{inputList}} and Screen & System Audio Recording, then try again.",
    unavailableMas: "Computer control is unavailable in the Mac App Store version of Zorbel.",
    unavailablePlatform: "Computer control isn’t available on this system.",
  },
} as const;
