import fs from "node:fs";
import { createRequire } from "node:module";
import path from "node:path";
import { app } from "electron";
import { getErrorCode, isRecord } from "../../lang/values.shared.ts";
import { createLogger, errorLogFields } from "../../logging/logger.shared.ts";

const logger = createLogger("palvix/asWebAuthSession");

const ADDON_FILE_NAME = "aswebauth.node";

/** The exports of the macOS native addon. */
interface WebAuthenticationAddon {
  isAuthSessionSupported(): boolean;
  /** Resolves with the callback URL. Calls `onPresentationAnchorRequested` just before the sheet appears. */
  startAuthSession(
    url: string,
    callbackScheme: string,
    prefersEphemeralBrowserSession: boolean,
    onPresentationAnchorRequested: () => void,
  ): Promise<string>;
  cancelAuthSession(): boolean;
  requestScreenCaptureAccess?(): unknown;
}

let loaded: WebAuthenticationAddon | null | undefined;

/** Loads the addon on first use. A failed load is not retried. */
function loadAddon(): WebAuthenticationAddon | null {
  if (loaded === undefined) loaded = process.platform === "darwin" ? findAddon() : null;
  return loaded;
}

function findAddon(): WebAuthenticationAddon | null {
  const candidates = [path.join(process.resourcesPath, ADDON_FILE_NAME)];
  if (!app.isPackaged) candidates.push(path.join(app.getAppPath(), "build", "aswebauth", ADDON_FILE_NAME));
  for (const candidate of candidates.filter((file) => fs.existsSync(file))) {
    try {
      const addon: unknown = createRequire(candidate)(candidate);
      if (isSupportedAddon(addon)) {
        logger.info("Loaded native sign-in session addon");
        return addon;
      }
      logger.warn("Addon did not expose the expected API", candidate);
    } catch (error) {
      logger.error("Failed to load native addon", candidate, errorLogFields(error));
    }
  }
  logger.warn("Native addon unavailable; falling back to the browser");
  return null;
}

function isSupportedAddon(addon: unknown): addon is WebAuthenticationAddon {
  return (
    isRecord(addon) &&
    typeof addon.startAuthSession === "function" &&
    typeof addon.cancelAuthSession === "function" &&
    typeof addon.isAuthSessionSupported === "function" &&
    addon.isAuthSessionSupported() === true
  );
}

export function isAsWebAuthSessionAvailable(): boolean {
  return loadAddon() !== null;
}

export function startAsWebAuthSession(
  ...args: Parameters<WebAuthenticationAddon["startAuthSession"]>
): Promise<string> {
  const addon = loadAddon();
  if (!addon) return Promise.reject(new Error("The system sign-in session is unavailable."));
  return addon.startAuthSession(...args);
}

/** Returns false if no session was running or cancelling failed. */
export function cancelAsWebAuthSession(): boolean {
  try {
    return loadAddon()?.cancelAuthSession() ?? false;
  } catch (error) {
    logger.warn("Failed to cancel the session", errorLogFields(error));
    return false;
  }
}

export function isAsWebAuthSessionCancellation(error: unknown): boolean {
  return error instanceof Error && getErrorCode(error) === "cancelled";
}

export function requestMacScreenCaptureAccess(): unknown {
  const addon = loadAddon();
  if (!addon?.requestScreenCaptureAccess) {
    throw new TypeError(
      "The native Screen Recording permission bridge is unavailable. Rebuild or update Zorbel.",
    );
  }
  return addon.requestScreenCaptureAccess();
}
