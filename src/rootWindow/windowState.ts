import type { BrowserWindow, Rectangle } from "electron";
import { debounce } from "../lang/debounce.shared.ts";
import { listenTo } from "../lang/listenTo.ts";
import type { Undo } from "../lang/undo.shared.ts";
import { isWindowHidden } from "../platform/windowPresence.ts";
import {
  type RootWindowState,
  rootWindowStateAtom,
  setRootWindowState,
} from "../state/settings/settings.shared.ts";
import { desktopStore } from "../store/store.shared.ts";
import { placeWindow, showInPlace } from "./placeWindow.ts";
import { getLiveRootWindow } from "./rootWindow.ts";

const STATE_WRITE_DELAY_MS = 1000;

const WINDOW_STATE_EVENTS = [
  "show",
  "hide",
  "focus",
  "blur",
  "maximize",
  "unmaximize",
  "minimize",
  "restore",
] as const;

/** True once the saved state has been applied to the window. Until then it must not be overwritten. */
let isInitialStateApplied = false;
/** True once the final state has been stored during shutdown. Later window changes are not saved. */
let isLastStateStored = false;
/**
 * True while maximising is deferred until 'focus' after a hidden start. The window is saved as maximised
 * meanwhile, so that the state survives a run in which it is never opened.
 */
let isMaximizedOnFocus = false;
/** True if the window's full screen was requested by a page, for example for a video, rather than by the user. */
let isFullScreenForPage = false;

export function isInitialRootWindowStateApplied(): boolean {
  return isInitialStateApplied;
}

/** Ends the window's full screen if a page requested it. Electron doesn't when that page is closed. */
export function leaveFullScreenForPage(): void {
  if (isFullScreenForPage) getLiveRootWindow()?.setFullScreen(false);
}

interface Presentation {
  readonly restoreVisibility: boolean;
  readonly intendedBounds: Rectangle;
}

/** Applies the saved window state. Called once per run. The minimised state is not restored. */
export function applyRootWindowState(window: BrowserWindow, presentation: Presentation): void {
  isInitialStateApplied = true;
  if (window.isVisible()) return;
  const { maximized, fullscreen } = desktopStore.get(rootWindowStateAtom);
  const enlarge = () => {
    isMaximizedOnFocus = false;
    if (maximized) window.maximize();
    if (fullscreen) window.setFullScreen(true);
  };
  placeWindow(window, presentation.intendedBounds);
  if (presentation.restoreVisibility) {
    enlarge();
    showInPlace(window, () => window.show());
    window.focus();
  } else if (maximized || fullscreen) {
    // `maximize` and `setFullScreen` would both show the window, so defer them until it is focused.
    isMaximizedOnFocus = maximized;
    window.once("focus", enlarge);
  }
}

/** `isMaximized()` is false while the window is minimised or in full screen, so use the stored state then. */
export function isRootWindowMaximized(window: BrowserWindow): boolean {
  if (window.isMinimized() || window.isFullScreen()) return desktopStore.get(rootWindowStateAtom).maximized;
  return window.isMaximized() || isMaximizedOnFocus;
}

/**
 * On macOS, `getNormalBounds()` is out of date if the user enlarged the window with its own buttons, so use the stored
 * bounds then.
 */
function readNormalBounds(window: BrowserWindow): RootWindowState["bounds"] {
  const isOutOfDate = process.platform === "darwin" && !window.isNormal();
  return isOutOfDate ? desktopStore.get(rootWindowStateAtom).bounds : window.getNormalBounds();
}

function readRootWindowState(window: BrowserWindow): RootWindowState {
  const maximized = isRootWindowMaximized(window);
  const minimized = window.isMinimized();
  const fullscreen = window.isFullScreen();
  return {
    focused: true,
    visible: !isWindowHidden(window),
    maximized,
    minimized,
    fullscreen,
    normal: !maximized && !minimized && !fullscreen,
    bounds: readNormalBounds(window),
  };
}

export function checkpointRootWindowState(): void {
  const window = getLiveRootWindow();
  if (window && isInitialStateApplied && !isLastStateStored) setRootWindowState(readRootWindowState(window));
}

/**
 * Stores the state that the next start restores. Later changes are caused by the shutdown and are ignored.
 */
export function storeLastRootWindowState(window: BrowserWindow): void {
  if (isInitialStateApplied && !isLastStateStored) {
    setRootWindowState({ ...readRootWindowState(window), fullscreen: false });
  }
  isLastStateStored = true;
}

/** Debounced because a drag emits hundreds of 'move' or 'resize' events and only the final bounds matter. */
const checkpointSoon = debounce(checkpointRootWindowState, STATE_WRITE_DELAY_MS);

export function rememberWindowState(window: BrowserWindow): Undo {
  const events = listenTo(window);
  for (const event of WINDOW_STATE_EVENTS) events.on(event as "show", checkpointRootWindowState);
  // Deferred, because Windows emits these before the window's state has changed.
  events.on("enter-full-screen", () => setImmediate(checkpointRootWindowState));
  events.on("leave-full-screen", () => {
    setImmediate(() => {
      isFullScreenForPage = false;
      checkpointRootWindowState();
    });
  });
  events.on("enter-html-full-screen", () => {
    if (!desktopStore.get(rootWindowStateAtom).fullscreen) isFullScreenForPage = true;
  });
  events.on("resize", () => checkpointSoon());
  events.on("move", () => checkpointSoon());
  checkpointRootWindowState();
  return events.stop;
}

export function flushPendingWindowStateChanges(): Promise<void> {
  return checkpointSoon.flush();
}
