import {
  type BrowserWindow,
  type BrowserWindowConstructorOptions,
  nativeTheme,
  systemPreferences,
  type TitleBarOverlay,
} from "electron";
import { listenTo } from "../lang/listenTo.ts";
import type { Undo } from "../lang/undo.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { runInDocument } from "../workspaceContents/documentLifetimes.ts";
import { CHROME_BAR_HEIGHT, supportsWindowsBackdropMaterial } from "./chromeBar.shared.ts";
import { isLaunchSplashVisible, ZORBEL_NATIVE_SPLASH_COLOR } from "./launchSplash/launchSplashView.ts";
import { getLiveRootWindow } from "./rootWindow.ts";

const logger = createLogger("rootWindow");

export type ChromeScheme = "dark" | "light";

export const CHROME_SURFACE_COLOR = "#0b0b0f";
export const CHROME_SURFACE_COLOR_LIGHT = "#ebebe8";
const NO_COLOR = "#00000000";
const APP_BACKGROUND_COLOR: Record<ChromeScheme, string> = { dark: "#131318", light: "#f3f3f1" };

const hasBackdropMaterial = supportsWindowsBackdropMaterial(process.platform, process.getSystemVersion());

/** True if the window uses macOS vibrancy. Setting a background colour on it would disable that permanently. */
let isTransparent = false;
/** True while the window has the Windows backdrop material. */
let hasBackdrop = false;
/** The colour scheme reported by the active workspace. When null, the chrome follows the OS. */
let chromeScheme: ChromeScheme | null = null;

export function getOsChromeScheme(): ChromeScheme {
  return nativeTheme.shouldUseDarkColors ? "dark" : "light";
}

/** The background of everything that is not chrome. Follows the OS theme unless `theme` is "dark" or "light". */
export function getAppBackgroundColor(theme?: string): string {
  return APP_BACKGROUND_COLOR[theme === "dark" || theme === "light" ? theme : getOsChromeScheme()];
}

function getEffectiveScheme(): ChromeScheme {
  return chromeScheme ?? getOsChromeScheme();
}

export function setRootChromeScheme(scheme: ChromeScheme | null): void {
  if (scheme === chromeScheme) return;
  chromeScheme = scheme;
  syncChromeTheme();
}

/**
 * Windows tints the backdrop material for the OS scheme, so it is only used if the chrome's scheme matches.
 */
function isWindowsBackdropActive(): boolean {
  return (
    hasBackdropMaterial &&
    !nativeTheme.shouldUseHighContrastColors &&
    !nativeTheme.prefersReducedTransparency &&
    getEffectiveScheme() === getOsChromeScheme()
  );
}

/** `getColor` returns #RRGGBBAA but `setBackgroundColor` expects #AARRGGBB, so drop the alpha. */
function getSystemColor(name: "window" | "window-text"): string {
  return systemPreferences.getColor(name).slice(0, "#rrggbb".length);
}

function getRootWindowBackgroundColor(): string {
  if (isWindowsBackdropActive()) return NO_COLOR;
  if (hasBackdropMaterial && nativeTheme.shouldUseHighContrastColors) {
    return getSystemColor("window");
  }
  return getEffectiveScheme() === "dark" ? CHROME_SURFACE_COLOR : CHROME_SURFACE_COLOR_LIGHT;
}

function getCaptionButtonOverlay(): TitleBarOverlay {
  const height = CHROME_BAR_HEIGHT;
  if (nativeTheme.shouldUseHighContrastColors) {
    return { color: getSystemColor("window"), symbolColor: getSystemColor("window-text"), height };
  }
  const symbolColor = getEffectiveScheme() === "dark" ? "#ffffff" : "#1c1d22";
  return { color: getRootWindowBackgroundColor(), symbolColor, height };
}

export function getPlatformTitleBarOptions(): BrowserWindowConstructorOptions {
  if (process.platform === "darwin") {
    return { titleBarStyle: "hidden", trafficLightPosition: { x: 12, y: 12 } };
  }
  if (process.platform === "win32") {
    return { titleBarStyle: "hidden", titleBarOverlay: getCaptionButtonOverlay() };
  }
  return {};
}

export function getBackgroundOptions(hasVibrancy: boolean): BrowserWindowConstructorOptions {
  if (hasVibrancy) {
    return { backgroundColor: NO_COLOR, transparent: true, vibrancy: "sidebar", visualEffectState: "active" };
  }
  const backgroundColor = getRootWindowBackgroundColor();
  return isWindowsBackdropActive() ? { backgroundColor, backgroundMaterial: "tabbed" } : { backgroundColor };
}

/**
 * Keeps the root page and the native chrome in the same colour scheme. Expects a window that was just created
 * with `getBackgroundOptions`.
 */
export function followChromeTheme(window: BrowserWindow, hasVibrancy: boolean): Undo {
  isTransparent = hasVibrancy;
  hasBackdrop = isWindowsBackdropActive();
  window.webContents.on("dom-ready", () => void syncRendererColorScheme());
  const theme = listenTo(nativeTheme);
  theme.on("updated", syncChromeTheme);
  return () => {
    theme.stop();
    chromeScheme = null;
  };
}

function syncChromeTheme(): void {
  void syncRendererColorScheme();
  const window = getLiveRootWindow();
  if (window && !isLaunchSplashVisible()) applyNativeChrome(window);
}

function applyNativeChrome(window: BrowserWindow): void {
  // Set the material first, because `setBackgroundMaterial` resets the window's background colour.
  if (isWindowsBackdropActive() !== hasBackdrop) {
    hasBackdrop = !hasBackdrop;
    window.setBackgroundMaterial(hasBackdrop ? "tabbed" : "none");
  }
  paintNativeChrome(window, getRootWindowBackgroundColor(), getCaptionButtonOverlay);
}

function paintNativeChrome(
  window: BrowserWindow,
  background: string,
  getOverlay: () => TitleBarOverlay,
): void {
  if (!isTransparent) window.setBackgroundColor(background);
  if (process.platform === "win32") window.setTitleBarOverlay(getOverlay());
}

/** Gives the window the splash colour, visible before the splash paints and in areas it does not cover. */
export function applyLaunchSplashChrome(window: BrowserWindow): void {
  const color = ZORBEL_NATIVE_SPLASH_COLOR;
  paintNativeChrome(window, color, () => ({ color, symbolColor: "#ffffff", height: CHROME_BAR_HEIGHT }));
}

export function restoreChromeBackgroundAfterSplash(): void {
  const window = getLiveRootWindow();
  if (window) applyNativeChrome(window);
}

/**
 * Sets `data-color-scheme` on the root page while its scheme differs from the OS's. `nativeTheme.themeSource`
 * would change workspace pages too, and emulating the media query needs a debugger, with which Electron never
 * emits 'unresponsive'.
 */
async function syncRendererColorScheme(): Promise<void> {
  const contents = getLiveRootWindow()?.webContents;
  if (!contents || contents.isDestroyed()) return;
  const scheme = getEffectiveScheme();
  const dataset = "document.documentElement.dataset";
  const script =
    scheme === getOsChromeScheme() ? `delete ${dataset}.colorScheme` : `${dataset}.colorScheme = "${scheme}"`;
  try {
    await runInDocument(contents, script);
  } catch (error) {
    logger.warn("Could not apply the workspace theme to the window chrome", error);
  }
}
