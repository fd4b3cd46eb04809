import type { BrowserWindow, Rectangle } from "electron";
import { debounce } from "../lang/debounce.shared.ts";
import { listenTo } from "../lang/listenTo.ts";
import type { Undo } from "../lang/undo.shared.ts";
import {
  type RootWindowState,
  rootWindowStateAtom,
  setRootWindowState,
} from "../state/settings/settings.shared.ts";
import { desktopStore } from "../store/store.shared.ts";
import { getLiveRootWindow } from "./rootWindow.ts";
import { placeWindow } from "./rootWindowBounds.ts";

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
  "enter-full-screen",
  "leave-full-screen",
] as const;

/** Before, the window is not yet as the person left it. */
let isInitialStateApplied = false;
/** Afterwards, it is not any more. */
let isLastStateStored = false;
/** A window that started hidden counts as maximised until then: a run in which nobody opens it must not forget that. */
let isMaximizedOnFocus = false;

export function isInitialRootWindowStateApplied(): boolean {
  return isInitialStateApplied;
}

interface Presentation {
  readonly restoreVisibility: boolean;
  readonly intendedBounds: Rectangle;
}

/** Once in a run. A window that was left minimised comes back open. */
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
    window.show();
    window.focus();
  } else if (maximized || fullscreen) {
    // Either would show the window.
    isMaximizedOnFocus = maximized;
    window.once("focus", enlarge);
  }
}

function readRootWindowState(window: BrowserWindow): RootWindowState {
  return {
    focused: true,
    visible: window.isVisible(),
    maximized: window.isMaximized() || isMaximizedOnFocus,
    minimized: window.isMinimized(),
    fullscreen: window.isFullScreen(),
    normal: window.isNormal() && !isMaximizedOnFocus,
    bounds: window.getNormalBounds(),
  };
}

export function checkpointRootWindowState(): void {
  const window = getLiveRootWindow();
  if (window && isInitialStateApplied && !isLastStateStored) setRootWindowState(readRootWindowState(window));
}

/** What the next start restores. Whatever happens to the window after this is not the person's doing. */
export function storeLastRootWindowState(window: BrowserWindow): void {
  if (isInitialStateApplied && !isLastStateStored) {
    setRootWindowState({ ...readRootWindowState(window), fullscreen: false });
  }
  isLastStateStored = true;
}

/** A drag raises its events by the hundred; what counts is where it ends. */
const checkpointSoon = debounce(checkpointRootWindowState, STATE_WRITE_DELAY_MS);

export function rememberWindowState(window: BrowserWindow): Undo {
  const events = listenTo(window);
  for (const event of WINDOW_STATE_EVENTS) events.on(event as "show", checkpointRootWindowState);
  events.on("resize", () => checkpointSoon());
  events.on("move", () => checkpointSoon());
  checkpointRootWindowState();
  return events.stop;
}

export function flushPendingWindowStateChanges(): Promise<void> {
  return checkpointSoon.flush();
}
