/*
 * Decides whether a page's window-open request becomes a picture-in-picture window and, if so,
 * describes that window. The authorization is consumed first, then checked against the page's
 * present state, since that may have changed after it was given. Only when all checks pass is the
 * opener recorded as pending and its earlier window retired. The requested size comes from the
 * feature string, and everything else is fixed here.
 */
import type { BrowserWindowConstructorOptions, HandlerDetails, WebContents } from "electron";
import { t } from "../../i18n/translate.shared.ts";
import { createHardenedWebPreferences } from "../../ipc/pageSecurity.ts";
import { getAppBackgroundColor } from "../../rootWindow/chrome.ts";
import { getWindowFeatureInt, parseWindowFeatureMap } from "../../serverView/routing/windowFeatures.ts";
import { resolveBridgeScriptPath } from "../../serverView/views/bridgeScript.ts";
import { consumePipWindowOpenAuthorization } from "./pipAuthorization.ts";
import { getNewPipWorkArea, getPipInitialBounds } from "./pipBounds.ts";
import { isPendingPipStillAuthorized } from "./pipEligibility.ts";
import { PIP_BRIDGE_ARGUMENT, PIP_MIN_SIZE } from "./pipProtocol.shared.ts";
import { beginPendingPipOpener, mayOpenPipWindow, releasePipWindow } from "./pipRegistry.ts";
import { isPipMinimizeRestorable, retirePipWindow } from "./pipWindow.ts";

/**
 * Stands in for a width or height that the page does not give, each on its own.
 */
const DEFAULT_SIZE = { width: 580, height: 328 };

/** Spends the page's authorization. Returns the new window's options, or undefined to deny the request. */
export function handlePipWindowOpenRequest(
  opener: WebContents,
  { features, referrer }: Pick<HandlerDetails, "features" | "referrer">,
): BrowserWindowConstructorOptions | undefined {
  // A request denied further down has still used the authorization, so the page must ask for a new
  // one.
  const authorization = consumePipWindowOpenAuthorization(opener);
  if (!authorization || !isPendingPipStillAuthorized(opener, authorization, referrer)) return undefined;
  if (!mayOpenPipWindow(opener)) return undefined;
  beginPendingPipOpener(opener, authorization);
  // Follows the last check, so a denied request leaves the page's existing window alone.
  retirePipWindow(releasePipWindow(opener));
  return createPipWindowOverrideOptions(features);
}

function createPipWindowOverrideOptions(features: string): BrowserWindowConstructorOptions {
  const workArea = getNewPipWorkArea();
  const map = parseWindowFeatureMap(features);
  // The lower limit is capped by the work area, so it cannot exceed the upper one on a small
  // display. A minimum of 460 in an area 400 wide becomes 400.
  const readLength = (key: "width" | "height") =>
    getWindowFeatureInt(
      map,
      key,
      DEFAULT_SIZE[key],
      Math.min(PIP_MIN_SIZE[key], workArea[key]),
      workArea[key],
    );
  // On Linux the window is opaque, so it takes the dark app background in place of a clear one.
  const isTransparent = process.platform !== "linux";
  return {
    ...getPipInitialBounds({ width: readLength("width"), height: readLength("height") }, workArea),
    title: t("pip.windowTitle"),
    show: false,
    // On macOS, only a panel can appear over another application that is in full screen.
    type: process.platform === "darwin" ? "panel" : undefined,
    frame: false,
    transparent: isTransparent,
    backgroundColor: isTransparent ? "#00000000" : getAppBackgroundColor("dark"),
    hasShadow: false,
    useContentSize: true,
    minWidth: PIP_MIN_SIZE.width,
    minHeight: PIP_MIN_SIZE.height,
    resizable: true,
    minimizable: isPipMinimizeRestorable(),
    maximizable: false,
    fullscreenable: false,
    alwaysOnTop: true,
    acceptFirstMouse: true,
    skipTaskbar: process.platform !== "win32",
    autoHideMenuBar: true,
    // Electron gives an "about:blank" window its opener's preferences instead, which also have the bridge script.
    webPreferences: createHardenedWebPreferences({
      preload: resolveBridgeScriptPath() ?? undefined,
      additionalArguments: [PIP_BRIDGE_ARGUMENT],
      autoplayPolicy: "no-user-gesture-required",
    }),
  };
}
