import { app } from "electron";

/** True if Electron has chosen Wayland for its windows, and not X11. */
export function isOnWayland(): boolean {
  const ozonePlatform =
    app.commandLine.getSwitchValue("ozone-platform") || process.env.XDG_SESSION_TYPE?.trim();
  return process.platform === "linux" && ozonePlatform === "wayland";
}
