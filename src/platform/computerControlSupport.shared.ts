import type { ProcessInformation } from "../lang/processInformation.shared.ts";

const CONTROL_PLATFORMS = ["darwin", "win32", "linux"] as const;

export function getComputerControlPlatform({ platform }: ProcessInformation) {
  return CONTROL_PLATFORMS.find((name) => name === platform);
}

/** Neither the Mac App Store's sandbox nor Wayland lets an application send input to others. */
export function isComputerControlPlatform(host: ProcessInformation & { readonly mas?: boolean }): boolean {
  if (host.mas || !getComputerControlPlatform(host)) return false;
  const isWayland =
    host.env.XDG_SESSION_TYPE?.toLowerCase() === "wayland" || Boolean(host.env.WAYLAND_DISPLAY);
  return host.platform !== "linux" || !isWayland;
}

/** From macOS 27 on, the Accessibility privacy pane is named "Device Control and Data Access". */
export function usesDeviceControlPrivacyName(macOsVersion: string): boolean {
  return Number.parseInt(macOsVersion, 10) >= 27;
}

export function getKillSwitchLabel(platform: string): string {
  return platform === "darwin" ? "⌃⌥Esc" : "Ctrl+Alt+Esc";
}
