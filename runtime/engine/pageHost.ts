import type { Rectangle } from "electron";

/** What holds a page: a window for its own page, a view for an embedded one. The page asks it, never the other way. */
export interface PageHost {
  /** Where the page lies on the displays; its size is the page's size. */
  getScreenBounds(): Rectangle;
  /** Whether a person could see the page: its window is shown and not minimised, its view is attached and visible. */
  isShown(): boolean;
  /** Whether key presses go to this page: its window has the focus, and the page has it within the window. */
  isFocused(): boolean;
  /** Takes the focus inside the window, as after a click into the page. */
  takeFocus(): void;
  /** The page itself asks to close (`window.close()`). */
  closeRequestedByPage(): void;
}

/** What the shell may do to a page beside Electron's own interface; `pageControl(webContents)` gives it. */
export interface PageControl {
  /** The host's bounds, visibility or focus changed: bring the page in line. */
  refresh(): void;
  /** Asks unload handlers; false when the page stays. */
  askToUnload(): Promise<boolean>;
  /** Ends the page without asking. */
  destroy(): void;
  picture(): Promise<Buffer>;
  /** Trusted input, in page coordinates, through 'before-input-event' and 'before-mouse-event'. */
  input(event: PageInput): Promise<void>;
}

export type PageInput =
  | {
      type: "keyDown" | "keyUp";
      key: string;
      code?: string;
      modifiers?: Modifier[];
      /** The keyboard repeats a key that is held down. */
      isAutoRepeat?: boolean;
    }
  | { type: "text"; text: string }
  | {
      type: "mouseDown" | "mouseUp" | "mouseMove" | "wheel";
      x: number;
      y: number;
      button?: "left" | "middle" | "right" | "back" | "forward";
      clickCount?: number;
      deltaX?: number;
      deltaY?: number;
      modifiers?: Modifier[];
    };

export type Modifier = "control" | "shift" | "alt" | "meta";
