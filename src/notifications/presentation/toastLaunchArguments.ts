import { randomUUID } from "node:crypto";
import { isAbsolute } from "node:path";

/* A notification can outlive the process that showed it, so its launch argument says what a click must do. */

const DOWNLOAD_LAUNCH_PREFIX = "zorbel-download:v1:";
const MAX_LAUNCH_LENGTH = 1536;
const MAC_ID_SEPARATOR = ".";

/** Returns undefined if the path is relative or too long. */
export function encodeDownloadLaunchArguments(filePath: string): string | undefined {
  const launch = DOWNLOAD_LAUNCH_PREFIX + Buffer.from(filePath).toString("base64url");
  return isAbsolute(filePath) && launch.length <= MAX_LAUNCH_LENGTH ? launch : undefined;
}

/** macOS has no launch argument, but keeps a notification's id across restarts. */
export function buildMacNotificationId(launch: string): string {
  return randomUUID() + MAC_ID_SEPARATOR + launch;
}
