import path from "node:path";
import { app, BrowserWindow } from "electron";
import { createHardenedWebPreferences, restrictWindowNavigation } from "../ipc/pageSecurity.ts";
import { tryParseUrl } from "../lang/urls.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { openExternal } from "../state/externalProtocols.ts";
import {
  markRendererAsTrustedDispatcher,
  projectInitialStateForRootRenderer,
  sanitizeActionForRootRenderer,
} from "../store/actionBus.ts";
import { yieldInputToOverlay } from "../ui/overlay/overlayView.ts";
import { followSystemTheme, getPlatformTitleBarOptions, getRootWindowBackgroundColor } from "./chrome.ts";
import { ROOT_WINDOW_URL, watchRootRenderer } from "./rootPage.ts";
import { handleRootWindowClose } from "./visibility.ts";
import { followWorkspaceTitle } from "./windowTitle.ts";

const logger = createLogger("rootWindow");

const SAFE_WINDOW_OPEN_PROTOCOLS = ["http:", "https:", "mailto:", "tel:"];

let rootWindow: BrowserWindow | undefined;
const created = Promise.withResolvers<BrowserWindow>();

/** The root window, once there is one. Fails when the first one is gone and no other has taken its place. */
export async function getRootWindow(): Promise<BrowserWindow> {
  const window = rootWindow ?? (await created.promise);
  if (window.isDestroyed()) throw new Error("Root window has been destroyed");
  return window;
}

/** Hidden and empty: showRootWindow (showRootWindow.ts) loads and shows it. */
export function createRootWindow(): BrowserWindow {
  if (rootWindow && !rootWindow.isDestroyed()) return rootWindow;
  const window = new BrowserWindow({
    width: 1000,
    height: 600,
    minWidth: 600,
    minHeight: 400,
    title: app.getName(),
    show: false,
    acceptFirstMouse: true,
    backgroundColor: getRootWindowBackgroundColor(),
    ...getPlatformTitleBarOptions(),
    webPreferences: createHardenedWebPreferences({
      preload: path.join(app.getAppPath(), "app", "rootWindow.bridge.js"),
      autoplayPolicy: "user-gesture-required",
    }),
  });
  rootWindow = window;
  if (process.platform !== "darwin") window.setMenuBarVisibility(false);
  window.on("page-title-updated", (event) => event.preventDefault());

  restrictWindowNavigation(window.webContents, (url) => tryParseUrl(url)?.href === ROOT_WINDOW_URL);
  window.webContents.setWindowOpenHandler(({ url }) => {
    if (SAFE_WINDOW_OPEN_PROTOCOLS.includes(tryParseUrl(url)?.protocol ?? "")) {
      openExternal(url).catch((error) => logger.warn("[RootWindow] Failed to open external URL", error));
    }
    return { action: "deny" };
  });
  markRendererAsTrustedDispatcher(
    window.webContents,
    projectInitialStateForRootRenderer,
    sanitizeActionForRootRenderer,
  );
  yieldInputToOverlay(window.webContents);

  const undos = [followSystemTheme(window), followWorkspaceTitle(window), watchRootRenderer(window)];
  window.on("close", (event) => handleRootWindowClose(window, event));
  window.on("closed", () => {
    for (const undo of undos) undo();
    rootWindow = undefined;
  });
  created.resolve(window);
  return window;
}
