import type {
  BrowserWindowConstructorOptions,
  HandlerDetails,
  Rectangle,
  Session,
  Size,
  WebContents,
  WebPreferences,
  WindowOpenHandlerResponse,
} from "electron";
import { createHardenedWebPreferences } from "../../ipc/pageSecurity.ts";
import { tryParseUrl } from "../../lang/urls.shared.ts";
import { isFileDownloadUrl } from "../../servers/tabRouting.shared.ts";
import { isKnownWorkspaceUrl } from "../../serverView/routing/trustedOpener.ts";
import {
  getWindowFeatureInt,
  hasNoOpenerFeature,
  hasPopupWindowFeatures,
  type WindowFeatureMap,
} from "../../serverView/routing/windowFeatures.ts";
import { resolveServerUrlForWindowOpen } from "../../serverView/serverReferences.ts";
import { isHardDeniedExternalProtocol } from "../../state/settings/externalProtocols.ts";

/* Which window-open requests may become real windows, and with which options. */

const MIN_POPUP_WIDTH = 320;
const MIN_POPUP_HEIGHT = 240;
export const DEFAULT_POPUP_SIZE: Size = { width: 680, height: 760 };

const RESERVED_FRAME_NAMES = ["", "_blank", "_self", "_parent", "_top"];

/**
 * Electron passes the features of `window.open` on as window options unless the handler overrides them.
 * Without these, a page could cover the screen with a window that the user can neither recognise nor close.
 */
export const ORDINARY_WINDOW_OPTIONS: BrowserWindowConstructorOptions = {
  frame: true,
  titleBarStyle: "default",
  transparent: false,
  opacity: 1,
  alwaysOnTop: false,
  kiosk: false,
  modal: false,
  closable: true,
  movable: true,
  focusable: true,
  skipTaskbar: false,
  hiddenInMissionControl: false,
  fullscreen: false,
  fullscreenable: false,
  enableLargerThanScreen: false,
  useContentSize: false,
  minWidth: 0,
  minHeight: 0,
};

export function denyWindowOpen(): WindowOpenHandlerResponse {
  return { action: "deny" };
}

export function isSafeExternalPopupUrl(rawUrl: string): boolean {
  const url = tryParseUrl(rawUrl);
  return url !== undefined && !isHardDeniedExternalProtocol(url.protocol);
}

function isNamedPopupFrame(frameName: string): boolean {
  return !RESERVED_FRAME_NAMES.includes(frameName.toLowerCase());
}

/** True if the web application asks for one of its own pages in a window that it can go on scripting. */
export function shouldAllowTrustedAppPopup(
  opener: WebContents,
  { url, frameName, features }: Pick<HandlerDetails, "url" | "frameName" | "features">,
): boolean {
  // A file is downloaded without a window.
  if (hasNoOpenerFeature(features) || isFileDownloadUrl(url)) return false;
  if (!isNamedPopupFrame(frameName) && !hasPopupWindowFeatures(features)) return false;
  return isKnownWorkspaceUrl(url, resolveServerUrlForWindowOpen(opener, url));
}

/** A popup shares its opener's cookies, but gets no bridge script. */
export function createPopupWebPreferences(session: Session): WebPreferences {
  return createHardenedWebPreferences({ session, autoplayPolicy: "user-gesture-required" });
}

/** Applies the size and position that the page asked for, as far as they fit the work area. */
export function createIsolatedPopupWindowOptions(
  features: WindowFeatureMap,
  session: Session,
  area: Rectangle,
  defaults = DEFAULT_POPUP_SIZE,
): BrowserWindowConstructorOptions {
  const readLength = (key: keyof Size, minimum: number) =>
    getWindowFeatureInt(features, key, defaults[key], Math.min(minimum, area[key]), area[key]);
  const readStart = (key: string, start: number, room: number) =>
    getWindowFeatureInt(features, key, start + Math.round(room / 2), start, start + room);
  const width = readLength("width", MIN_POPUP_WIDTH);
  const height = readLength("height", MIN_POPUP_HEIGHT);
  return {
    ...ORDINARY_WINDOW_OPTIONS,
    x: readStart("left", area.x, area.width - width),
    y: readStart("top", area.y, area.height - height),
    width,
    height,
    resizable: true,
    minimizable: true,
    maximizable: true,
    show: false,
    autoHideMenuBar: true,
    webPreferences: createPopupWebPreferences(session),
  };
}
