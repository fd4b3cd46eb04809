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

/** Whether the system brings links of the application's scheme here, so that a sign-in can come back by one. */
export function isDesktopAppAuthProtocolRegistered(): boolean {
  return isRegistered;
}

/** A registration that was taken on trust has turned out to be gone. The last listener given is the one called. */
export function onDeepLinkRegistrationLost(listener: () => void): void {
  registrationLostListener = listener;
}

/**
 * On Linux every question about the scheme starts a slow program and waits for it. So a marker remembers what was
 * confirmed for this installation, and the question waits until the window is there.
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

/** An AppImage's executable lies at another place at every start; the image itself does not. */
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

/** Not flushed: half a marker is none, and costs the next start a registration. */
function writeMarker(): void {
  try {
    fs.writeFileSync(getMarkerPath(), JSON.stringify({ key: getMarkerKey() }), { mode: USER_ONLY_FILE_MODE });
  } catch (error) {
    logger.warn("Could not remember the deep-link registration", error);
  }
}
