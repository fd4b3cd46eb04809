/**
 * Declares the two calls that end a window, implementing neither.
 */
export interface BaseWindow {
  close(): void;
  destroy(): void;
}
