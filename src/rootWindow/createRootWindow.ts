import path from "node:path";
import { app, BrowserWindow, type BrowserWindowConstructorOptions, type WebContents } from "electron";
import { createHardenedWebPreferences, restrictWindowNavigation } from "../ipc/pageSecurity.ts";
import { combineUndos } from "../lang/undo.shared.ts";
import { tryParseUrl } from "../lang/urls.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { trackWindowPresence } from "../platform/windowPresence.ts";
import { openExternal } from "../state/settings/externalProtocols.ts";
import { readEffectiveStartupSetting } from "../state/settings/startupSettings.ts";
import { markRendererAsTrustedDispatcher } from "../store/actionBus.ts";
import { omitRefreshTokenFields } from "../store/refreshTokenFields.shared.ts";
import { getAppIconPath, getTrayIconPath } from "./attention/iconImages.ts";
import { followChromeTheme, getBackgroundOptions, getPlatformTitleBarOptions } from "./chrome.ts";
import { handleRootWindowClose } from "./closeButton.ts";
import { yieldInputToOverlay } from "./overlay/overlayView.ts";
import type { Relaunch } from "./rootPage/crashLoop.ts";
import { watchRootRenderer } from "./rootPage/rendererRecovery.ts";
import { ROOT_WINDOW_URL } from "./rootPage/rootPage.ts";
import { tabNavigation } from "./rootPage/tabNavigation.ts";
import { getLiveRootWindow, registerRootWindow } from "./rootWindow.ts";
import { bringOnScreen } from "./rootWindowBounds.ts";

const logger = createLogger("rootWindow");

const SAFE_WINDOW_OPEN_PROTOCOLS = ["http:", "https:", "mailto:", "tel:"];

/** Creates the window hidden and empty. showRootWindow.ts loads and shows it. */
export function createRootWindow({ relaunchApp }: { readonly relaunchApp: Relaunch }): BrowserWindow {
  const existing = getLiveRootWindow();
  if (existing) return existing;
  const isTransparent = isVibrancyWanted();
  const window = new BrowserWindow({
    width: 1000,
    height: 600,
    minWidth: 600,
    minHeight: 400,
    title: app.getName(),
    show: false,
    acceptFirstMouse: true,
    ...getIconOptions(),
    ...getPlatformTitleBarOptions(),
    ...getBackgroundOptions(isTransparent),
    webPreferences: createHardenedWebPreferences({
      preload: path.join(app.getAppPath(), "app", "rootWindow.bridge.js"),
      autoplayPolicy: "user-gesture-required",
    }),
  });
  trackWindowPresence(window);
  if (process.platform !== "darwin") {
    window.setMenuBarVisibility(false);
    // A dialog shows its parent where it was hidden, perhaps on a display that is gone. macOS moves such a window
    // itself, and also emits 'show' when a window is no longer covered.
    window.on("show", () => bringOnScreen(window));
  }
  window.on("page-title-updated", (event) => event.preventDefault());
  window.on("close", (event) => void handleRootWindowClose(window, event));
  window.once(
    "closed",
    combineUndos(followChromeTheme(window, isTransparent), watchRootRenderer(window, relaunchApp)),
  );

  // All our pages share an origin, and Chromium would zoom the cards and the overlay along with this one.
  window.webContents.setZoomMode("isolated");
  lockToRootPage(window.webContents);
  markRendererAsTrustedDispatcher(window.webContents, {
    projectState: omitRefreshTokenFields,
    projectAction: omitRefreshTokenFields,
  });
  yieldInputToOverlay(window.webContents);
  tabNavigation.watchRootPage(window);
  registerRootWindow(window);
  return window;
}

/**
 * Reads the saved setting directly: `transparent` can only be set at creation, before the store is loaded.
 */
function isVibrancyWanted(): boolean {
  try {
    return (
      process.platform === "darwin" && readEffectiveStartupSetting("isTransparentWindowEnabled") === true
    );
  } catch {
    return false;
  }
}

function getIconOptions(): BrowserWindowConstructorOptions {
  if (process.platform === "win32") return { icon: getAppIconPath() };
  if (process.platform === "linux") return { icon: getTrayIconPath({ platform: "linux" }) };
  return {};
}

function lockToRootPage(contents: WebContents): void {
  restrictWindowNavigation(contents, (url) => tryParseUrl(url)?.href === ROOT_WINDOW_URL);
  contents.setWindowOpenHandler(({ url }) => {
    if (SAFE_WINDOW_OPEN_PROTOCOLS.includes(tryParseUrl(url)?.protocol ?? "")) {
      openExternal(url).catch((error) => logger.warn("[RootWindow] Failed to open external URL", error));
    }
    return { action: "deny" };
  });
}
