import { execFile } from "node:child_process";
import { access, readFile, rm } from "node:fs/promises";
import path from "node:path";
import { promisify } from "node:util";
import { app, nativeImage } from "electron";
import { getErrorCode } from "../../lang/values.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";

const logger = createLogger("app");

const ICON_TOOL = "/usr/bin/iconutil";
const ICON_TOOL_TIMEOUT_MS = 10_000;

/**
 * Replaces Electron's default dock icon in unpackaged macOS builds. A development bundle already has its own
 * icon. Never rejects.
 */
export async function applyReadyAppBranding(): Promise<void> {
  if (process.platform !== "darwin" || app.isPackaged || process.env.ZORBEL_DEV_BUNDLE === "1") return;
  const iconFile = path.join(app.getAppPath(), "build", "icon.icns");
  try {
    await access(iconFile);
  } catch {
    return;
  }
  try {
    const icon = nativeImage.createFromBuffer(await readLargestImage(iconFile), { scaleFactor: 2 });
    if (!icon.isEmpty()) app.dock?.setIcon(icon);
  } catch (error) {
    logger.warn("Failed to apply macOS dock icon in development", error);
  }
}

/** `nativeImage` cannot read .icns files, so extract a PNG with `iconutil` and cache it in the profile. */
async function readLargestImage(iconFile: string): Promise<Buffer> {
  const folder = path.join(app.getPath("userData"), "macos-dev-icon.iconset");
  const image = path.join(folder, "icon_512x512@2x.png");
  try {
    return await readFile(image);
  } catch (error) {
    if (getErrorCode(error) !== "ENOENT") throw error;
  }
  await rm(folder, { recursive: true, force: true });
  await promisify(execFile)(ICON_TOOL, ["-c", "iconset", iconFile, "-o", folder], {
    timeout: ICON_TOOL_TIMEOUT_MS,
  });
  return readFile(image);
}
