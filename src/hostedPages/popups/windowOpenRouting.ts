/*
 * Answers a page's window-open requests in two stages that Electron calls separately. The handler
 * decides before a window exists and allows or denies it; `did-create-window` then equips the
 * window that was allowed. What the first stage knows reaches the second through the shared
 * `OpenContext` and the pending blank or picture-in-picture entry kept for the opener. Requests
 * that become tabs or external links are denied as windows and routed on the side.
 */
import {
  type BrowserWindow,
  type DidCreateWindowDetails,
  type HandlerDetails,
  type Size,
  screen,
  type WebContents,
  type WindowOpenHandlerResponse,
} from "electron";
import { hasPipWindowOpenAuthorization } from "../../calls/pictureInPicture/pipAuthorization.ts";
import { handlePipWindowOpenRequest } from "../../calls/pictureInPicture/pipOpening.ts";
import { getPendingPipOpen } from "../../calls/pictureInPicture/pipRegistry.ts";
import { setUpPendingPipWindow } from "../../calls/pictureInPicture/pipWindow.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { sanitizeErrorForLog, sanitizeUrlForLog } from "../../logging/scrubbing.shared.ts";
import { isTabLikeWindowDisposition } from "../../servers/tabRouting.shared.ts";
import {
  isActiveTrustedWorkspaceOpener,
  isWorkspaceFrameReferrer,
} from "../../serverView/routing/trustedOpener.ts";
import { parseWindowFeatureMap } from "../../serverView/routing/windowFeatures.ts";
import { consumeWorkspaceUserGesture } from "../../workspaceContents/userGestures.ts";
import { getServerUrlByWebContentsId } from "../../workspaceContents/workspaceContents.ts";
import { type NewTabOptions, openUrlInNewWorkspaceTab } from "../navigation/newTabRouting.ts";
import {
  getWorkspaceLoginOAuthIntent,
  startSecureWorkspaceOAuthLogin,
} from "../navigation/workspaceSignIn.ts";
import { allowBlankWindow, getPendingBlankWindow, setUpBlankWindow } from "./blankWindows.ts";
import { focusExistingIsolatedPopup, releasePopupName, setUpIsolatedPopupWindow } from "./isolatedPopups.ts";
import { isOAuthPopup, OAUTH_POPUP_SIZE } from "./oauthPopups.ts";
import {
  createIsolatedPopupWindowOptions,
  DEFAULT_POPUP_SIZE,
  denyWindowOpen,
  isSafeExternalPopupUrl,
  ORDINARY_WINDOW_OPTIONS,
  shouldAllowTrustedAppPopup,
} from "./popupPolicy.ts";

/*
 * Every window that a hosted page opens passes through here. A request needs the active page and a user
 * gesture, and becomes a hidden blank window, an isolated popup, a sign-in in the system browser, or whatever
 * `openUrlInNewWorkspaceTab` makes of its URL. Picture-in-picture windows are authorized before they are opened.
 */

const logger = createLogger("serverView");

const BLANK_URL = "about:blank";

/** The warning for a failed route, by the reason that identifies the route in the log. */
const ROUTING_FAILURES = {
  setWindowOpenHandler: "[serverView] Failed to route popup URL",
  crossOriginEmbed: "[serverView] Failed to route an embed popup URL",
  blankWindowNavigation: "[serverView] Failed to route a blank window navigation",
} as const;

/**
 * One object per opener, used for all its requests. The handler writes `isPosted` and the popup's
 * set-up receives the same object, so it must not be copied in between.
 */
interface OpenContext {
  readonly rootWindow: BrowserWindow;
  readonly opener: WebContents;
  /** True if a form opens the latest popup with a POST request. Only the handler is sure to get its body. */
  isPosted?: boolean;
}

/**
 * Call this once per page: a second call would replace the handler but add another
 * `did-create-window` listener, and each new window would be set up twice.
 */
export function installWorkspaceWindowOpenRouting(opener: WebContents, rootWindow: BrowserWindow): void {
  const context: OpenContext = { rootWindow, opener };
  opener.setWindowOpenHandler((request) => handleWorkspaceWindowOpen(context, request));
  opener.on("did-create-window", (window, details) => setUpCreatedWindow(context, window, details));
}

function handleWorkspaceWindowOpen(context: OpenContext, request: HandlerDetails): WindowOpenHandlerResponse {
  const { opener } = context;
  const { url, disposition, referrer } = request;
  // Comes before the general check because blank windows have their own conditions, and an
  // authorized picture-in-picture window needs no gesture here.
  if (isBlankWindow(request)) {
    return hasPipWindowOpenAuthorization(opener)
      ? handlePipWindowOpen(opener, request)
      : handleBlankWindowOpen(opener, request);
  }
  // The gesture is spent before the disposition is looked at, so a request refused for its
  // disposition has used up the click too.
  if (!isPopupOpenAuthorized(opener, url) || !isTabLikeWindowDisposition(disposition))
    return denyWindowOpen();
  if (isWorkspaceFrameReferrer(opener, referrer)) return handleTabLikeWindowOpen(context, request);
  // The request comes from a frame that is not the workspace's, so it may only leave the app. For
  // a workspace URL nothing opens.
  routeAsNewTab(context, url, "crossOriginEmbed", { isExternalOnly: true });
  return denyWindowOpen();
}

function isBlankWindow({ url, frameName }: Pick<HandlerDetails, "url" | "frameName">): boolean {
  // A blank window with any other name is not accepted here and goes through the general route.
  return url === BLANK_URL && ["", "_blank"].includes(frameName);
}

function handlePipWindowOpen(opener: WebContents, request: HandlerDetails): WindowOpenHandlerResponse {
  const options = handlePipWindowOpenRequest(opener, request);
  if (!options) return denyWindowOpen();
  // The picture-in-picture options come last so that they can override the ordinary ones, for
  // instance to stay on top.
  return { action: "allow", overrideBrowserWindowOptions: { ...ORDINARY_WINDOW_OPTIONS, ...options } };
}

/** Spends the user gesture, so that one click opens one window. */
function isPopupOpenAuthorized(opener: WebContents, url: string): boolean {
  // The order matters: the gesture comes last, so a request with a denied scheme or from an
  // inactive page leaves it for the next one.
  return (
    isSafeExternalPopupUrl(url) &&
    isActiveTrustedWorkspaceOpener(opener) &&
    consumeWorkspaceUserGesture(opener)
  );
}

function handleBlankWindowOpen(opener: WebContents, request: HandlerDetails): WindowOpenHandlerResponse {
  // The checks without side effects come first here as well. Only a request that passes them all
  // spends the click.
  const isAuthorized =
    isTabLikeWindowDisposition(request.disposition) &&
    isActiveTrustedWorkspaceOpener(opener) &&
    isWorkspaceFrameReferrer(opener, request.referrer) &&
    consumeWorkspaceUserGesture(opener);
  return isAuthorized ? allowBlankWindow(opener) : denyWindowOpen();
}

function handleTabLikeWindowOpen(context: OpenContext, request: HandlerDetails): WindowOpenHandlerResponse {
  const { opener } = context;
  const { url, frameName, disposition } = request;
  const serverUrl = getServerUrlByWebContentsId(opener.id) ?? "";
  // Must come before the popup check, which also accepts the workspace's own paths such as
  // `/login` or `/sso` and would open that sign-in in a popup.
  const signIn = getWorkspaceLoginOAuthIntent(url, serverUrl);
  if (signIn) {
    // The handler has to answer synchronously, so the sign-in goes on by itself while the window
    // is denied.
    void startSecureWorkspaceOAuthLogin(context.rootWindow, opener, signIn);
    return denyWindowOpen();
  }
  if (isOAuthPopup(frameName, url, serverUrl)) return allowIsolatedPopup(context, request, OAUTH_POPUP_SIZE);
  // For example, a workspace page with the frame name `notes` becomes a popup; without a name or
  // popup features it goes on to the tab route below.
  if (shouldAllowTrustedAppPopup(opener, request)) {
    return allowIsolatedPopup(context, request, DEFAULT_POPUP_SIZE);
  }
  routeAsNewTab(context, url, "setWindowOpenHandler", { background: disposition === "background-tab" });
  return denyWindowOpen();
}

function allowIsolatedPopup(
  context: OpenContext,
  { url, frameName, features, postBody }: HandlerDetails,
  defaultSize: Size,
): WindowOpenHandlerResponse {
  const { rootWindow, opener } = context;
  // Comes first so that a repeated request leaves the existing popup, its name and `isPosted` as
  // they are.
  if (focusExistingIsolatedPopup(opener, url)) return denyWindowOpen();
  // Has to happen before the request is allowed, since Electron looks the name up when it opens
  // the window.
  releasePopupName(frameName);
  // Set anew for each allowed popup, also to false, or one POST would mark the popups after it as
  // well.
  context.isPosted = Boolean(postBody);
  // Uses the display that the workspace's window overlaps most, so the popup appears on the same
  // screen.
  const { workArea } = screen.getDisplayMatching(rootWindow.getBounds());
  const map = parseWindowFeatureMap(features);
  return {
    action: "allow",
    overrideBrowserWindowOptions: createIsolatedPopupWindowOptions(
      map,
      opener.session,
      workArea,
      defaultSize,
    ),
  };
}

function setUpCreatedWindow(
  context: OpenContext,
  window: BrowserWindow,
  details: DidCreateWindowDetails,
): void {
  const { opener } = context;
  // Looked up only for `about:blank`, so a popup with a real URL is not taken for the blank window
  // that is still pending.
  const pendingBlank = details.url === BLANK_URL && getPendingBlankWindow(opener);
  // The opener may have gone since the request was allowed. Nothing would then look after the new
  // window, so it is closed at once.
  if (opener.isDestroyed()) {
    window.destroy();
  } else if (isBlankWindow(details) && getPendingPipOpen(opener)) {
    // Checked before the pending blank window because both have the same URL and frame name; only
    // the pending entry tells them apart.
    setUpPendingPipWindow(opener, window, details.referrer);
  } else if (pendingBlank) {
    // The opener and the root window stay those of the original request, so the blank window's URL
    // is routed as if the page had opened it.
    setUpBlankWindow(opener, window, pendingBlank, (url) =>
      routeAsNewTab(context, url, "blankWindowNavigation"),
    );
  } else {
    // What remains was allowed by `allowIsolatedPopup`, whose `isPosted` is handed on with the
    // context.
    setUpIsolatedPopupWindow(opener, window, details, context);
  }
}

function routeAsNewTab(
  { rootWindow, opener }: OpenContext,
  url: string,
  reason: keyof typeof ROUTING_FAILURES,
  options?: NewTabOptions,
): void {
  // Callers do not wait for the route, so a failure must be caught here or it would be an
  // unhandled rejection. URL and error are sanitized before they reach the log.
  openUrlInNewWorkspaceTab(rootWindow, opener, url, reason, options).catch((error) =>
    logger.warn(ROUTING_FAILURES[reason], { url: sanitizeUrlForLog(url), error: sanitizeErrorForLog(error) }),
  );
}
