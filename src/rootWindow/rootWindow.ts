import type { BrowserWindow, Tray, WebContents } from "electron";
import type { ChromeScheme } from "./chrome.ts";
import type { LaunchSplash } from "./launchSplash/launchSplashView.ts";
import type { VisibilityIntent } from "./visibility.ts";

/** The state that the files of this folder share. Other folders call the functions of those files instead. */
class RootWindow {
  /** Undefined until the window is created, and once it has closed. */
  window: BrowserWindow | undefined;
  readonly created = Promise.withResolvers<BrowserWindow>();

  /** True while the window has the Windows backdrop material. */
  hasBackdrop = false;
  /** The colour scheme reported by the active workspace. When null, the chrome follows the OS. */
  chromeScheme: ChromeScheme | null = null;

  /** The latest request to show or hide the window. Each request is an object of its own. */
  visibilityRequest: { readonly intent: VisibilityIntent } | undefined;
  /** True once the saved state has been applied to the window. Until then it must not be overwritten. */
  isInitialStateApplied = false;
  /** True once the final state has been stored during shutdown. Later window changes are not saved. */
  isLastStateStored = false;
  /**
   * True while maximising is deferred until 'focus' after a hidden start. The window is saved as maximised
   * meanwhile, so that the state survives a run in which it is never opened.
   */
  isMaximizedOnFocus = false;
  /** True if the window's full screen was requested by a page, for example for a video, rather than by the user. */
  isFullScreenForPage = false;

  trayIcon: Tray | undefined;
  launchSplash: LaunchSplash | undefined;

  /** The load of the root page that is in progress. */
  pageLoad: Promise<void> | undefined;
  /** The recovery of the root page that is in progress. */
  pageRecovery: Promise<void> | undefined;
  pageRecoveryTimes: number[] = [];

  /** The page in a view that the user works in. Undefined while that is the root page. */
  focusedPage: WebContents | undefined;
  isDialogOpen = false;
  /** True from the window's 'focus' event, which comes later than `isFocused()`, to its 'blur' event. */
  isActivated = false;
  /** True while an update offer waits until no other dialog is open. */
  isUpdateOfferWaiting = false;
}

export const rootWindow = new RootWindow();

export function registerRootWindow(window: BrowserWindow): void {
  rootWindow.window = window;
  window.once("closed", () => {
    rootWindow.window = undefined;
  });
  rootWindow.created.resolve(window);
}

/** Resolves to the root window once it is created. Rejects if it was destroyed and not replaced. */
export async function getRootWindow(): Promise<BrowserWindow> {
  const window = rootWindow.window ?? (await rootWindow.created.promise);
  if (window.isDestroyed()) throw new Error("Root window has been destroyed");
  return window;
}

/** Returns the root window without waiting, or undefined if it does not exist or is destroyed. */
export function getLiveRootWindow(): BrowserWindow | undefined {
  return rootWindow.window?.isDestroyed() ? undefined : rootWindow.window;
}
