import type { NativeWindow } from "./nativeWindow.ts";

/** The windows in the order in which they were opened, and in the order in which they lie on each other. */
const windows: NativeWindow[] = [];
const stack: NativeWindow[] = [];

/** At most one window has the focus; nobody keeps this fact a second time. */
let focused: NativeWindow | undefined;

export function openWindows(): readonly NativeWindow[] {
  return [...windows];
}

/** From the lowest to the topmost. */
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

export function raiseWindow(window: NativeWindow): void {
  stack.splice(stack.indexOf(window), 1);
  stack.push(window);
}

export function focusWindow(window: NativeWindow | undefined): void {
  if (window === focused) return;
  const previous = focused;
  focused = undefined;
  previous?.focusChanged(false);
  // Whoever heard 'blur' may have given the focus to somebody else.
  if (!window || focused || window.isClosed) return;
  focused = window;
  raiseWindow(window);
  window.focusChanged(true);
}

/** What a window manager does when the focused window vanishes. */
export function focusTopmostWindow(): void {
  focusWindow(stackedWindows().findLast((window) => window.isShown() && window.looks.focusable));
}
