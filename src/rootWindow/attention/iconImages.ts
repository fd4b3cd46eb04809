import path from "node:path";
import { app, type NativeImage, nativeImage } from "electron";
import type { Server } from "../../servers/server.shared.ts";

type Badge = Server["badge"];

const MAX_BADGE_DIGIT = 9;

function getImagePath(...names: string[]): string {
  return path.join(app.getAppPath(), "app", "images", ...names);
}

/** In a packaged build, files that the OS reads directly are stored outside the asar archive. */
export function getAppIconPath(): string {
  return app.isPackaged ? path.join(process.resourcesPath, "icon.ico") : getImagePath("icon.ico");
}

interface TrayIconOptions {
  readonly platform: NodeJS.Platform;
  readonly badge?: Badge;
  readonly isCapturing?: boolean;
  readonly isDarkMenuBar?: boolean;
}

export function getTrayIconPath(options: TrayIconOptions): string {
  const name = getTrayIconName(options);
  return app.isPackaged
    ? path.join(process.resourcesPath, "tray", name)
    : getImagePath("tray", options.platform, name);
}

function getTrayIconName({ platform, badge, isCapturing, isDarkMenuBar }: TrayIconOptions): string {
  switch (platform) {
    case "darwin":
      if (isCapturing) return isDarkMenuBar ? "recordingDark.png" : "recordingLight.png";
      return badge ? "notificationTemplate.png" : "defaultTemplate.png";
    case "win32":
      if (isCapturing) return "recording.ico";
      return badge ? "notification-dot.ico" : "default.ico";
    case "linux": {
      if (isCapturing) return "recording.png";
      const name = getBadgeName(badge, "plus-9");
      return name ? `notification-${name}.png` : "default.png";
    }
    default:
      throw new Error(`unsupported platform (${platform})`);
  }
}

export function getWindowsTaskbarBadgePath(badge: Badge): string | undefined {
  const name = getBadgeName(badge, "9-plus");
  return name && getImagePath("taskbar", `${name}.png`);
}

export type CallButtonIcon = "mic" | "mic-off" | "camera" | "camera-off" | "leave";

export function getCallButtonIconPath(name: CallButtonIcon, isDarkTaskbar: boolean): string {
  return getImagePath("thumbar", isDarkTaskbar ? "dark" : "light", `${name}.png`);
}

function getBadgeName(badge: Badge, overflowName: string): string | undefined {
  if (badge === "•") return "dot";
  if (typeof badge !== "number" || !Number.isInteger(badge) || badge <= 0) return undefined;
  return badge > MAX_BADGE_DIGIT ? overflowName : String(badge);
}

const loadedImages = new Map<string, NativeImage>();

/** Loads and caches an image. An unreadable file yields an empty image, which is not cached. */
export function loadIconImage(file: string): NativeImage {
  const image = loadedImages.get(file) ?? nativeImage.createFromPath(file);
  if (!image.isEmpty()) loadedImages.set(file, image);
  return image;
}
