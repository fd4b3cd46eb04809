import path from "node:path";
import build from "../../electron-builder.json" with { type: "json" };
import { resolveTrustedAppImagePath } from "../lifecycle/appImage.ts";
import { isWritableFolder } from "../platform/files/writableFolder.ts";
import { parsePublicKeySetting } from "./install/publicKeySetting.ts";

/** The folder that releases are published to. Ends in a slash, so that file names resolve inside it. */
export const UPDATE_FEED_URL = build.publish.url.replace(/\/?$/, "/");

export const WINDOWS_ARM64_DOWNLOAD_URL = "https://download.palvix.example/desktop/windows-arm64";

/**
 * The Ed25519 key that AppImage updates must be signed with. Without one, Linux builds do not update. The
 * build replaces the variable with its value, so the environment of a running app cannot change the key.
 */
export const LINUX_UPDATE_PUBLIC_KEY_PEM = parsePublicKeySetting(process.env.ZORBEL_LINUX_UPDATE_PUBLIC_KEY);

/**
 * `APPIMAGE` alone proves nothing: a .deb installation that another AppImage has started, such as a browser,
 * inherits that program's path, and an update would overwrite it. An update also needs to write to the AppImage's
 * folder, which an administrator may have reserved.
 */
export function isLinuxAppImageUpdateSupported(): boolean {
  const appImage = LINUX_UPDATE_PUBLIC_KEY_PEM === null ? undefined : resolveTrustedAppImagePath();
  return appImage !== undefined && isWritableFolder(path.dirname(appImage));
}
