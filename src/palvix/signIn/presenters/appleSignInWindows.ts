/*
 * Runs Sign in with Apple in a child window of the root window and turns what happens there into
 * the outcome of a pending sign-in. Opening waits its turn, clears the shared in-memory session
 * and checks that the sign-in is still pending before it creates the window. From then on,
 * navigation events decide: sign-in pages load, the matching callback is consumed, and any other
 * main-frame page fails the sign-in. The map of windows by state is the shared record of what is
 * unsettled, so code that ends a sign-in must unlist its window before destroying it.
 */
import { BrowserWindow, nativeTheme, type Rectangle, screen, session } from "electron";
import { createHardenedWebPreferences, markNavigationSelfGuarded } from "../../../ipc/pageSecurity.ts";
import { LOAD_ABORTED } from "../../../ipc/workspaceViewEvent.shared.ts";
import { createConcurrencyLimiter } from "../../../lang/concurrency.shared.ts";
import { tryParseUrl } from "../../../lang/urls.shared.ts";
import { createLogger, errorLogFields } from "../../../logging/logger.shared.ts";
import { parseCurrentDesktopAppAuthCallback } from "../../../palvixProtocol/appAuthCallback.shared.ts";
import { showWithParent, trackWindowPresence } from "../../../platform/windowPresence.ts";
import { CHROME_SURFACE_COLOR, CHROME_SURFACE_COLOR_LIGHT } from "../../../rootWindow/chrome.ts";
import { placeWindow, showInPlace } from "../../../rootWindow/placeWindow.ts";
import { getRootWindow } from "../../../rootWindow/rootWindow.ts";
import { hostnameMatchesDomain } from "../../../servers/serviceHosts.shared.ts";
import { openExternal } from "../../../state/settings/externalProtocols.ts";
import {
  cancelSignIn,
  consumePalvixOAuthCallback,
  failPalvixOAuthRequest,
  isPalvixOAuthRequestPending,
} from "../browserSignIn.ts";
import { getBrowserLikeUserAgent } from "./browserLikeUserAgent.ts";

const logger = createLogger("palvix/appleSignInWindow");

const WINDOW_WIDTH = 480;
const WINDOW_HEIGHT = 760;
const APPLE_IDENTITY_DOMAIN = "apple.com";
/** Has no "persist:" prefix, so that nothing is written to disk. */
const SIGN_IN_PARTITION = "palvix-apple-signin";

/** Shows Sign in with Apple in a child window whose session is emptied before and after each use. */
export class AppleSignInWindows {
  /** A window is listed until its sign-in has settled. Closing a listed window cancels the sign-in. */
  readonly #windowsByState = new Map<string, BrowserWindow>();
  /**
   * Presentations run one at a time. A second call for the same state therefore finds the first
   * call's window in the map and focuses it instead of opening another.
   */
  readonly #queuePresentation = createConcurrencyLimiter(1);
  /**
   * Must be a separate queue: a presentation waits for a cleanup while it holds its own slot, so
   * sharing one queue would deadlock.
   */
  readonly #queueCleanup = createConcurrencyLimiter(1);

  /** Resolves once the window is open, or the sign-in has ended without it. */
  presentAppleSignInWindow(url: string, state: string): Promise<void> {
    return this.#queuePresentation(() => this.#openAppleSignInWindow(url, state));
  }

  /**
   * Unlists the window first, so that its "closed" event does not cancel the sign-in. Does nothing
   * for an unknown state.
   */
  closeAppleSignInWindow(state: string): void {
    const window = this.#windowsByState.get(state);
    this.#windowsByState.delete(state);
    if (window && !window.isDestroyed()) window.destroy();
  }

  async #openAppleSignInWindow(url: string, state: string): Promise<void> {
    // The origin of the first URL becomes the only one outside Apple's domain that the window may
    // visit.
    const authorityOrigin = parseSecureUrl(url)?.origin;
    if (!authorityOrigin) throw new Error("Apple sign-in requires a secure Zorbel authentication URL");
    const parent = await getRootWindow();
    // The sign-in can end during either wait, so this is checked after each. Otherwise a window
    // could open for a sign-in that nobody awaits.
    if (!isPalvixOAuthRequestPending(state)) return;
    const existing = this.#windowsByState.get(state);
    if (existing) return existing.focus();
    await this.#clearSession();
    if (!isPalvixOAuthRequestPending(state)) return;

    const window = createSignInWindow(parent);
    trackWindowPresence(window);
    // Must come before the guards and the load, because an unlisted window counts as settled and
    // its failures would be ignored.
    this.#windowsByState.set(state, window);
    this.#guard(window, state, authorityOrigin);
    window.once("ready-to-show", () => {
      if (!window.isDestroyed()) showInPlace(window, () => showWithParent(window));
    });
    window.once("closed", () => this.#onClosed(window, state));
    // 'did-fail-load' reports a failed load.
    window.loadURL(url).catch(() => {});
  }

  /**
   * Attaches everything that can end the sign-in from inside the window. It runs before the load,
   * so the first navigation and its redirects are covered.
   */
  #guard(window: BrowserWindow, state: string, authorityOrigin: string): void {
    const { webContents: contents } = window;
    // Compares the window itself and not just the state, so late events from an old window cannot
    // settle a newer one.
    const isSettled = () => this.#windowsByState.get(state) !== window;
    // Chromium can crash if a `WebContents` is destroyed from inside its own navigation event.
    const settle = (finish: () => void) => {
      // The first outcome wins. A crash or failed load that follows a callback changes nothing.
      if (isSettled()) return;
      // Unlisted at once although the window is destroyed later, so that "closed" is not taken for
      // a cancellation by the user.
      this.#windowsByState.delete(state);
      setImmediate(() => {
        if (!window.isDestroyed()) window.destroy();
      });
      // Runs before the deferred destruction, so the sign-in does not wait for the window to go
      // away.
      finish();
    };
    const fail = (message: string) => settle(() => failPalvixOAuthRequest(state, message));

    const checkNavigation = (event: { url: string; isMainFrame: boolean; preventDefault(): void }) => {
      // Frames inside a page may load other addresses. Only the main frame can deliver the
      // callback or leave the sign-in pages.
      if (!event.isMainFrame || isSignInPage(event.url, authorityOrigin)) return;
      // The callback is stopped too: its URL already holds the parameters, and nothing needs to be
      // loaded from it.
      event.preventDefault();
      const params = parseCurrentDesktopAppAuthCallback(event.url);
      // A callback with another state does not match and ends as an unsupported page.
      if (params?.get("state") === state) {
        settle(() => {
          if (!consumePalvixOAuthCallback(params)) logger.warn("Callback had no pending request");
        });
        return;
      }
      // Logs only the origin, because the path and query may hold sign-in parameters.
      logger.warn("Blocked unexpected navigation", {
        origin: tryParseUrl(event.url)?.origin ?? "[invalid-url]",
      });
      fail("Apple sign-in opened an unsupported page. Please try again.");
    };
    markNavigationSelfGuarded(contents);
    // Server redirects raise their own event, so both are needed to see a callback reached by a
    // link, a script or a redirect.
    contents.on("will-navigate", checkNavigation);
    contents.on("will-redirect", checkNavigation);
    // No page gets a second window. HTTPS links are handed to `openExternal`, and other addresses
    // are dropped.
    contents.setWindowOpenHandler(({ url }) => {
      if (parseSecureUrl(url)) {
        openExternal(url).catch((error) => logger.warn("Failed to open link", errorLogFields(error)));
      }
      return { action: "deny" };
    });
    contents.setUserAgent(getBrowserLikeUserAgent());
    contents.on("did-fail-load", (_event, errorCode, errorDescription, _url, isMainFrame) => {
      // An aborted load is not a failure: cancelling a navigation, as the check above does, can
      // cause one. Errors after settling are not even logged.
      if (!isMainFrame || errorCode === LOAD_ABORTED || isSettled()) return;
      logger.error("Window failed to load", { errorCode, errorDescription });
      fail("Apple sign-in could not load. Check your connection and try again.");
    });
    contents.on("render-process-gone", () => fail("Apple sign-in closed unexpectedly. Please try again."));
  }

  /**
   * Runs for every closed window, whoever closed it. The map tells the cases apart.
   */
  #onClosed(window: BrowserWindow, state: string): void {
    // `settle` and `closeAppleSignInWindow` unlist a window before they destroy it, so one that is
    // still listed was closed some other way.
    const wasClosedByUser = this.#windowsByState.get(state) === window;
    if (wasClosedByUser) this.#windowsByState.delete(state);
    // All windows share one session, so it is emptied only when the last listed window is gone.
    if (this.#windowsByState.size === 0) {
      this.#clearSession().catch((error) =>
        logger.warn("Failed to release the sign-in session", errorLogFields(error)),
      );
    }
    // Comes after the unlisting, so a call back into `closeAppleSignInWindow` would find no window
    // to destroy.
    if (wasClosedByUser) cancelSignIn(state);
  }

  #clearSession(): Promise<void> {
    // The partition name yields the same session each time. Queueing makes a new presentation wait
    // for a cleanup that an earlier close has started.
    return this.#queueCleanup(async () => {
      const signInSession = session.fromPartition(SIGN_IN_PARTITION);
      await signInSession.clearStorageData();
      await signInSession.clearCache();
    });
  }
}

function createSignInWindow(parent: BrowserWindow): BrowserWindow {
  const signInSession = session.fromPartition(SIGN_IN_PARTITION);
  // Electron asks through two separate handlers, one for requests and one for synchronous checks,
  // so both must refuse.
  signInSession.setPermissionRequestHandler((_contents, _permission, answer) => answer(false));
  signInSession.setPermissionCheckHandler(() => false);
  const bounds = centerOver(parent.getBounds());
  const window = new BrowserWindow({
    ...bounds,
    parent,
    show: false,
    resizable: true,
    minimizable: false,
    maximizable: false,
    fullscreenable: false,
    autoHideMenuBar: true,
    backgroundColor: nativeTheme.shouldUseDarkColors ? CHROME_SURFACE_COLOR : CHROME_SURFACE_COLOR_LIGHT,
    webPreferences: createHardenedWebPreferences({
      session: signInSession,
      autoplayPolicy: "user-gesture-required",
      backgroundThrottling: false,
    }),
  });
  // On Windows, Electron may have scaled the size for another display.
  placeWindow(window, bounds);
  return window;
}

/**
 * Centres the window over its parent, within the work area of the parent's display. With a 1200 by
 * 800 parent at (100, 100) and a 1920 by 1040 area at (0, 0), the result is 480 by 760 at (460,
 * 120). If the parent's y were 600, the centred 620 would be cut to 1040 - 760 = 280.
 */
function centerOver(parent: Rectangle): Rectangle {
  const { workArea: area } = screen.getDisplayMatching(parent);
  // Limiting the size first keeps the upper bound of each clamp from falling below the lower one.
  // On an area 700 high, the height is 700 and y can only be the area's top.
  const width = Math.min(WINDOW_WIDTH, area.width);
  const height = Math.min(WINDOW_HEIGHT, area.height);
  const clamp = (value: number, least: number, most: number) =>
    Math.round(Math.min(Math.max(value, least), most));
  return {
    x: clamp(parent.x + (parent.width - width) / 2, area.x, area.x + area.width - width),
    y: clamp(parent.y + (parent.height - height) / 2, area.y, area.y + area.height - height),
    width,
    height,
  };
}

/**
 * Accepts only HTTPS URLs without embedded credentials. Returns undefined for others, including
 * text that does not parse.
 */
function parseSecureUrl(rawUrl: string): URL | undefined {
  const url = tryParseUrl(rawUrl);
  return url?.protocol === "https:" && !url.username && !url.password ? url : undefined;
}

function isSignInPage(rawUrl: string, authorityOrigin: string): boolean {
  const url = parseSecureUrl(rawUrl);
  if (!url) return false;
  // The authority must match in scheme, host and port. For Apple only the hostname is compared,
  // and HTTPS is already ensured above.
  return url.origin === authorityOrigin || hostnameMatchesDomain(url.hostname, APPLE_IDENTITY_DOMAIN);
}
