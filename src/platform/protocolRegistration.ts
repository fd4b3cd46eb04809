import fs from "node:fs";
import path from "node:path";
import { app } from "electron";
import { createLogger } from "../logging/logger.shared.ts";
import { readBoundedJsonObjectFileSync } from "./files/configurationFile.ts";
import { USER_ONLY_FILE_MODE } from "./files/fileModes.ts";
import { packagedBuildInformation } from "./packageInformation.ts";

const logger = createLogger("app");

const MARKER_FILENAME = "protocol-registration.json";
const CONFIRMATION_DELAY_MS = 1000;

const { protocol } = packagedBuildInformation;

let isRegistered = false;
let registrationLostListener: (() => void) | undefined;

/** True if the OS routes the app's URL scheme to this app, so that sign-in callbacks can use it. */
export function isDesktopAppAuthProtocolRegistered(): boolean {
  return isRegistered;
}

/**
 * Sets the listener called when a registration assumed from the marker file turns out to be lost and cannot
 * be restored. Replaces any previous listener.
 */
export function onDeepLinkRegistrationLost(listener: () => void): void {
  registrationLostListener = listener;
}

/**
 * Registers the app's URL scheme. On Linux, a marker file records a confirmed registration, and later starts defer
 * the check until after `ready`.
 */
export function registerDeepLinkProtocolClient(): void {
  if (!app.isPackaged) {
    logger.debug("Skipping production protocol registration in development");
  } else if (process.platform === "linux" && readMarkerKey() === getMarkerKey()) {
    isRegistered = true;
    void app.whenReady().then(() => setTimeout(confirmTrustedRegistration, CONFIRMATION_DELAY_MS).unref());
  } else {
    isRegistered = register();
    if (!isRegistered)
      logger.warn("Zorbel could not confirm its deep-link protocol registration", { protocol });
  }
}

function register(): boolean {
  const isConfirmed = app.setAsDefaultProtocolClient(protocol) && app.isDefaultProtocolClient(protocol);
  if (isConfirmed && process.platform === "linux") writeMarker();
  return isConfirmed;
}

function confirmTrustedRegistration(): void {
  if (app.isDefaultProtocolClient(protocol) || register()) return;
  logger.warn("Zorbel lost its deep-link protocol registration and could not restore it", { protocol });
  isRegistered = false;
  registrationLostListener?.();
}

function getMarkerPath(): string {
  return path.join(app.getPath("userData"), MARKER_FILENAME);
}

/** Prefers `APPIMAGE`, because an AppImage's `execPath` changes on every start. */
function getMarkerKey(): string {
  return [protocol, process.env.APPIMAGE || process.execPath, app.getVersion()].join("|");
}

function readMarkerKey(): unknown {
  try {
    return readBoundedJsonObjectFileSync(getMarkerPath()).key;
  } catch {
    return undefined;
  }
}

/** Not fsynced: a corrupt marker is ignored and only makes the next start register again. */
function writeMarker(): void {
  try {
    fs.writeFileSync(getMarkerPath(), JSON.stringify({ key: getMarkerKey() }), { mode: USER_ONLY_FILE_MODE });
  } catch (error) {
    logger.warn("Could not remember the deep-link registration", error);
  }
}
