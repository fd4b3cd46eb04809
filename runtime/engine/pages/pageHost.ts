import type { Point, Rectangle } from "electron";

/**
 * The window or view that contains a page. The page reads its state from the host; the host only triggers
 * that with `PageControl.refresh`.
 */
export interface PageHost {
  /** Returns the page's bounds in screen coordinates. */
  getScreenBounds(): Rectangle;
  /** True if the window is shown and not minimised, and the view is attached and visible. */
  isShown(): boolean;
  /** True if the application has given the window a material, which its page then lets through. */
  isTranslucent?(): boolean;
  /** True if the window is focused and this page has the focus within it. */
  isFocused(): boolean;
  /** Focuses the page within its window, as a click would. */
  takeFocus(): void;
  /** Does the same for the application, which the OS may not allow to focus its window. */
  requestFocus(): void;
  /** Makes the page its window's focused view, without focusing the window. */
  focusWithinWindow(): void;
  /** Called when the page calls `window.close()`. */
  closeRequestedByPage(): void;
  /** Called when the page calls `window.moveTo()` or `window.resizeTo()`. */
  boundsRequestedByPage(bounds: Partial<Rectangle>): void;
  /** Emits 'app-command' on the window. */
  sendAppCommand?(command: string): void;
}

/** Page operations that the shell needs beyond Electron's API. Returned by `pageControl(webContents)`. */
export interface PageControl {
  /** Must be called after the host's bounds, visibility or focus change. */
  refresh(): void;
  /** Runs `beforeunload` and closes the page. Resolves to false if the page prevented the unload. */
  runBeforeUnload(): Promise<boolean>;
  /** Destroys the page immediately, without running `beforeunload`. */
  destroy(): void;
  picture(): Promise<Buffer>;
  /** Sends trusted input in page coordinates, through 'before-input-event' or 'before-mouse-event'. */
  input(event: PageInput): Promise<void>;
}

export interface MouseInput {
  type: "mouseDown" | "mouseUp" | "mouseMove" | "wheel";
  x: number;
  y: number;
  button?: "left" | "middle" | "right" | "back" | "forward";
  clickCount?: number;
  deltaX?: number;
  deltaY?: number;
  modifiers?: Modifier[];
}

/** A press without a mouse, which Electron does not announce with 'before-mouse-event'. */
export interface PressInput {
  type: "press";
  by: "touch" | "pen" | "assistiveTechnology";
  x: number;
  y: number;
  /** Where a drag ends. */
  end?: Point;
}

export type PageInput =
  | {
      type: "keyDown" | "keyUp";
      key: string;
      code?: string;
      modifiers?: Modifier[];
      /** True for the repeats of a key that is held down. */
      isAutoRepeat?: boolean;
    }
  | { type: "text"; text: string }
  | MouseInput
  | PressInput;

export type Modifier = "control" | "shift" | "alt" | "meta";
