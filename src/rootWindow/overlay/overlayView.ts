import type { Event, WebContents } from "electron";
import type { Undo } from "../../lang/undo.shared.ts";
import { desktopStore } from "../../store/store.shared.ts";
import { noteFocusedPage } from "../pageFocus.ts";
import { getLiveRootWindow } from "../rootWindow.ts";
import { ModalOverlay } from "./modalOverlay.ts";
import { openDialogAtom } from "./openDialog.shared.ts";
import { isNativeWindowShortcut } from "./overlayKeys.ts";

const overlay = new ModalOverlay(getLiveRootWindow);

export function setOverlayVisible(visible: boolean): void {
  overlay.setVisible(visible);
}

/** True as soon as a dialog is requested, even before it is visible. The pages below then get no input. */
export function isModalOverlayBlockingInput(): boolean {
  return overlay.isBlocking;
}

/** Calls `listener` at once, and whenever `isModalOverlayBlockingInput` changes. */
export function subscribeModalOverlayBlocking(listener: (isBlocking: boolean) => void): Undo {
  return overlay.subscribeBlocking(listener);
}

export function isScreenSharingPickerOverlayBlockingInput(): boolean {
  return overlay.isBlocking && desktopStore.get(openDialogAtom) === "screen-sharing";
}

export function isOverlayViewContents(contents: WebContents): boolean {
  return overlay.owns(contents);
}

/** Moves the overlay back to the top. Call after adding another view to the window. */
export function ensureOverlayOnTop(): void {
  overlay.raise();
}

/** Blocks keyboard and mouse input to `contents` while a dialog is open, and passes focus to the overlay. */
export function yieldInputToOverlay(contents: WebContents): void {
  contents.on("focus", () => {
    overlay.focusOverlay();
    noteFocusedPage(contents);
  });
  contents.on("before-input-event", (event, input) => {
    if (overlay.isBlocking && !isNativeWindowShortcut(input)) event.preventDefault();
  });
  // Listens only while needed, because the event is emitted for every mouse move.
  const blockMouse = (event: Event) => event.preventDefault();
  const unsubscribe = subscribeModalOverlayBlocking((isBlocking) => {
    if (isBlocking) contents.on("before-mouse-event", blockMouse);
    else contents.removeListener("before-mouse-event", blockMouse);
  });
  contents.once("destroyed", unsubscribe);
}

/** Destroys the overlay permanently. No dialog is shown after this. */
export function prepareOverlayForShutdown(): void {
  overlay.shutDown();
}
