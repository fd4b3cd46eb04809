/*
 * Stores the launch-at-login state on Linux as a desktop entry in the user's autostart folder. A
 * missing file or a disabling line in it means off. A failed read is thrown to the caller, who
 * must tell it from "off", whereas a failed write or removal is only logged.
 */
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { app } from "electron";
import { getErrorCode } from "../../lang/values.shared.ts";
import { resolveTrustedAppImagePath } from "../../lifecycle/appImage.ts";
import { getSecretStoreArguments } from "../../lifecycle/launchArguments.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { packagedBuildInformation } from "../../platform/packageInformation.ts";

const logger = createLogger("app/launchAtLogin");

/**
 * Ignores case and allows trailing whitespace, so "HIDDEN=TRUE " before a Windows line ending also
 * matches.
 */
const DISABLING_LINE = /^(?:Hidden=true|X-GNOME-Autostart-enabled=false)\s*$/im;

function getEntryPath(): string {
  const configured = process.env.XDG_CONFIG_HOME?.trim() ?? "";
  // An unset, blank or relative value falls back to ".config", as the XDG specification treats
  // relative paths as invalid.
  const configHome = path.isAbsolute(configured) ? configured : path.join(os.homedir(), ".config");
  return path.join(configHome, "autostart", `${packagedBuildInformation.linuxExecutableName}.desktop`);
}

/** Throws if the entry exists but cannot be read. */
export function isLinuxAutostartEnabled(): boolean {
  try {
    return !DISABLING_LINE.test(fs.readFileSync(getEntryPath(), "utf8"));
  } catch (error) {
    if (getErrorCode(error) === "ENOENT") return false;
    throw error;
  }
}

/** Writes or removes the XDG autostart entry. */
export function syncLinuxAutostartEntry(isEnabled: boolean, launchArguments: readonly string[]): void {
  try {
    if (isEnabled) writeEntry(launchArguments);
    else fs.rmSync(getEntryPath(), { force: true });
  } catch (error) {
    logger.warn("Failed to update the Linux autostart entry", error);
  }
}

function writeEntry(launchArguments: readonly string[]): void {
  const launcher = resolveLinuxLauncherPath();
  if (!launcher) {
    // An entry that already exists stays as it was.
    logger.warn("Could not resolve a launcher path for the autostart entry");
    return;
  }
  // The secret store arguments are kept so that a launch at login opens the same store as this
  // one. Only this part is quoted. `launchArguments` are joined as they are, so they must not
  // contain spaces or special characters.
  const command = [launcher, ...getSecretStoreArguments()].map(quoteDesktopExecArgument);
  const lines = [
    "[Desktop Entry]",
    "Type=Application",
    "Version=1.0",
    `Name=${app.getName()}`,
    `Exec=${[...command, ...launchArguments].join(" ")}`,
    `Icon=${packagedBuildInformation.linuxExecutableName}`,
    "Terminal=false",
    "NoDisplay=false",
    "Hidden=false",
    "X-GNOME-Autostart-enabled=true",
  ];
  const file = getEntryPath();
  fs.mkdirSync(path.dirname(file), { recursive: true });
  fs.writeFileSync(file, `${lines.join("\n")}\n`, { mode: 0o644 });
}

/** An AppImage's executable is in a temporary folder, and a ".bin" executable is started by a wrapper. */
function resolveLinuxLauncherPath(): string | undefined {
  const appImage = resolveTrustedAppImagePath({ allowsExtracted: true });
  if (appImage) return appImage;
  if (!path.isAbsolute(process.execPath)) return undefined;
  // For example, "/opt/a/zorbel.bin" becomes "/opt/a/zorbel" if that file is executable. Otherwise
  // the running executable itself is used.
  const wrapper = process.execPath.replace(/\.bin$/, "");
  return isExecutable(wrapper) ? wrapper : process.execPath;
}

function isExecutable(file: string): boolean {
  try {
    fs.accessSync(file, fs.constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

/** Applies the Desktop Entry Specification's `Exec` quoting, and then its general string escaping. */
function quoteDesktopExecArgument(argument: string): string {
  // A "%" would start a field code, so it is doubled. "$5 100%" becomes "\$5 100%%" here, and the
  // next step doubles the backslash.
  const quoted = `"${argument.replaceAll("%", "%%").replace(/["`$\\]/g, "\\$&")}"`;
  // Backslashes must be doubled first, or the ones that the line break replacements add would be
  // doubled too.
  return quoted.replaceAll("\\", "\\\\").replaceAll("\n", "\\n").replaceAll("\r", "\\r");
}
