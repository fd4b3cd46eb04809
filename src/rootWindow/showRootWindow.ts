import type { BrowserWindow } from "electron";
import { rootWindowStateAtom, setRootWindowState } from "../state/settings.shared.ts";
import { desktopStore } from "../store/store.shared.ts";
import { loadRootWindowOwned } from "./rootPage.ts";
import { resolveRootWindowBounds } from "./rootWindowBounds.ts";
import { isRootWindowHiddenForGood, isRootWindowInTerminalDrain } from "./visibility.ts";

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

let writePendingWindowState = () => {};

/** Shows the window where it was left as soon as anything is painted: the shell fills in while it is seen. */
export async function showRootWindow(window: BrowserWindow): Promise<void> {
  const state = desktopStore.get(rootWindowStateAtom);
  window.setBounds(resolveRootWindowBounds(state));
  let isShown = false;
  const show = () => {
    if (isShown || window.isDestroyed() || isRootWindowInTerminalDrain()) return;
    isShown = true;
    if (state.maximized) window.maximize();
    window.show();
    window.focus();
  };
  window.once("ready-to-show", show);
  // The first event may never come; a loaded document has something to show, too.
  await loadRootWindowOwned(window, show);
  rememberWindowState(window);
}

function rememberWindowState(window: BrowserWindow): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const write = () => {
    clearTimeout(timer);
    timer = undefined;
    if (window.isDestroyed() || isRootWindowHiddenForGood()) return;
    setRootWindowState({
      focused: true,
      visible: window.isVisible(),
      maximized: window.isMaximized(),
      minimized: window.isMinimized(),
      fullscreen: window.isFullScreen(),
      normal: window.isNormal(),
      bounds: window.getNormalBounds(),
    });
  };
  // A drag raises these by the hundred; what counts is where it ends.
  const writeSoon = () => {
    clearTimeout(timer);
    timer = setTimeout(write, STATE_WRITE_DELAY_MS);
  };
  writePendingWindowState = () => {
    if (timer) write();
  };
  write();
  for (const event of WINDOW_STATE_EVENTS) window.on(event as "show", write);
  window.on("resize", writeSoon);
  window.on("move", writeSoon);
}

export function flushPendingWindowStateChanges(): void {
  writePendingWindowState();
}
