import type { NativeWindow } from "./nativeWindow.ts";

/** `windows` is in creation order, `stack` in z-order. */
const windows: NativeWindow[] = [];
const stack: NativeWindow[] = [];

/** The single source of truth for which window has focus. */
let focused: NativeWindow | undefined;

/** Returns the application's own windows. */
export function openWindows(): readonly NativeWindow[] {
  return windows.filter((window) => !window.isForeign);
}

/** Returns all windows, foreign ones included, in z-order, bottom first. */
export function stackedWindows(): readonly NativeWindow[] {
  return [...stack].sort((a, b) => Number(a.looks.alwaysOnTop) - Number(b.looks.alwaysOnTop));
}

export function focusedWindow(): NativeWindow | undefined {
  return focused;
}

export function addWindow(window: NativeWindow): void {
  windows.push(window);
  stack.push(window);
}

export function removeWindow(window: NativeWindow): void {
  for (const list of [windows, stack]) list.splice(list.indexOf(window), 1);
}

/** On Windows, an application in the background cannot put its window in front of the focused one. */
export function raiseWindow(window: NativeWindow): void {
  putOnTop(window);
  if (process.platform === "win32" && focused?.isForeign && !window.isForeign) putOnTop(focused);
}

export function putOnTop(window: NativeWindow): void {
  stack.splice(stack.indexOf(window), 1);
  stack.push(window);
  // A child window stays above its parent.
  for (const child of stack.filter(({ parent }) => parent === window)) putOnTop(child);
}

export function focusWindow(window: NativeWindow | undefined): void {
  if (window === focused) return;
  const previous = focused;
  focused = undefined;
  previous?.focusChanged(false);
  // A 'blur' listener may have focused another window or closed this one.
  if (!window || focused || window.isClosed) return;
  focused = window;
  raiseWindow(window);
  window.focusChanged(true);
}

/** Moves focus as a window manager does when the focused window is hidden, minimised or closed. */
export function focusTopmostWindow(): void {
  focusWindow(stackedWindows().findLast((window) => window.isShown() && window.looks.focusable));
}
