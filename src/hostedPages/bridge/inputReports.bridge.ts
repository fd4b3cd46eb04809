import { sendReport } from "../../ipc/mainMessages.bridge.ts";
import { WORKSPACE_TOUCH_GESTURE_CHANNEL } from "../../ipc/schemas.shared.ts";

/*
 * Reports input that only the page sees. Electron announces keys and mouse buttons to the main process, but not
 * touches, the pen, or clicks by assistive technologies such as screen readers. All listeners are on `window`, in
 * the capture phase: the page cannot stop the events before them, and a report arrives ahead of the request that
 * the page makes for the same input.
 */

const TOUCH_GESTURE_MIN_INTERVAL_MS = 100;
/** A picture-in-picture window begins to follow the pointer at this distance. */
const DRAG_THRESHOLD_PX = 4;

/** The values of `MouseEvent.button` for a mouse's extra buttons. */
const HISTORY_BUTTONS: Readonly<Record<number, "back" | "forward">> = { 3: "back", 4: "forward" };

const isTouchOrPen = ({ isTrusted, isPrimary, pointerType }: PointerEvent) =>
  isTrusted && isPrimary && pointerType !== "mouse";

/** Chromium simulates a mouse press for an assistive technology, but without a click count. */
const isAssistivePress = ({ isTrusted, detail }: MouseEvent) => isTrusted && detail === 0;

export function reportPresses(): void {
  let reportedAt = Number.NEGATIVE_INFINITY;
  const report = ({ timeStamp }: MouseEvent) => {
    if (timeStamp - reportedAt < TOUCH_GESTURE_MIN_INTERVAL_MS) return;
    reportedAt = timeStamp;
    sendReport(WORKSPACE_TOUCH_GESTURE_CHANNEL);
  };
  addEventListener("pointerdown", (event) => isTouchOrPen(event) && report(event), true);
  addEventListener("mousedown", (event) => isAssistivePress(event) && report(event), true);
}

/** Reports presses in a picture-in-picture window, but not drags, which move the window. */
export function reportPipPresses(): void {
  let pressed: PointerEvent | undefined;
  const follow = (event: PointerEvent) => {
    if (event.type === "pointerdown" && isTouchOrPen(event)) pressed = event;
    if (!event.isTrusted || event.pointerId !== pressed?.pointerId) return;
    // Screen coordinates, because the window follows the pointer during a drag.
    const travel = Math.hypot(event.screenX - pressed.screenX, event.screenY - pressed.screenY);
    const isDrag = event.type === "pointermove" && travel >= DRAG_THRESHOLD_PX;
    if (event.type === "pointerup") sendReport("pip/press");
    if (isDrag || event.type === "pointerup" || event.type === "pointercancel") pressed = undefined;
  };
  for (const type of ["pointerdown", "pointermove", "pointerup", "pointercancel"] as const) {
    addEventListener(type, follow, true);
  }
  addEventListener("mousedown", (event) => isAssistivePress(event) && sendReport("pip/press"), true);
}

/**
 * Chromium itself goes back or forward when a mouse's extra button is released, and would leave a meeting without
 * a question. The main process takes that step instead.
 */
export function takeOverHistoryButtons(): void {
  const takeOver = (event: MouseEvent) => {
    const direction = HISTORY_BUTTONS[event.button];
    if (!direction || !event.isTrusted) return;
    event.preventDefault();
    // On Linux, Electron has emitted 'app-command' when the button was pressed.
    if (process.platform !== "linux") sendReport("workspace-view/history-button", direction);
  };
  addEventListener("mouseup", takeOver, true);
}
