/*
 * Moves and resizes the window by following a pointer from press to release. Both features start
 * from a `pointerdown` listener, note the window's geometry at that moment and hand their
 * callbacks to a common gesture, which tracks one pointer and cleans up after itself. Resizing
 * calls the browser directly, while dragging reports phases to the desktop bridge through a queue
 * and moves the window itself if the bridge cannot.
 */
import { PIP_MIN_SIZE } from "../../calls/pictureInPicture/pipProtocol.shared.ts";
import { callDesktop, type DragPhase } from "./desktopPip.ts";

/* Moving and resizing the window by dragging in its page. */

const DRAG_THRESHOLD_PX = 4;

/** Elements that react to a press themselves. */
const INTERACTIVE = [
  "#__desktop_pip_toolbar__, #__desktop_pip_resize_handle__",
  "a, button, input, textarea, select, option, label, summary, audio[controls], video[controls], iframe",
  ...["button", "checkbox", "link", "menu", "menuitem", "option", "radio", "slider", "switch", "tab"].map(
    (role) => `[role="${role}"]`,
  ),
].join();

/**
 * `onMove` gets the moves made while the main button is held. `onEnd` runs once, however the
 * gesture ends.
 */
interface Gesture {
  onMove(event: PointerEvent): void;
  onEnd?(): void;
}

/**
 * Shared by dragging and resizing, so starting either one ends a gesture still running.
 */
let endGesture: (() => void) | undefined;

const isMainPress = ({ isPrimary, button }: PointerEvent) => isPrimary && button === 0;

/** Follows the pointer until its button is released. There is one gesture at a time. */
function beginWindowGesture({ target, pointerId }: PointerEvent, { onMove, onEnd }: Gesture): void {
  endGesture?.();
  const element = target as Element;
  const listeners = new AbortController();
  // The listeners go first, because releasing the capture fires `lostpointercapture`, which would
  // otherwise call `end` again. The capture may already be gone by now, hence the check.
  const end = () => {
    listeners.abort();
    endGesture = undefined;
    onEnd?.();
    if (element.hasPointerCapture(pointerId)) element.releasePointerCapture(pointerId);
  };
  const listen = (source: EventTarget, names: string[], listener: (event: Event) => void) => {
    for (const name of names) {
      source.addEventListener(name, listener, { capture: true, signal: listeners.signal });
    }
  };
  const ofThisPointer = (listener: (event: PointerEvent) => void) => (event: Event) => {
    if ((event as PointerEvent).pointerId === pointerId) listener(event as PointerEvent);
  };
  // A move without the main button means that its release was missed. Bit 1 of `buttons` is the
  // main button: a value of 3, with the second button also held, goes on, while 2 or 0 ends the
  // gesture.
  listen(
    window,
    ["pointermove"],
    ofThisPointer((event) => (event.buttons & 1 ? onMove(event) : end())),
  );
  listen(window, ["pointerup", "pointercancel", "lostpointercapture"], ofThisPointer(end));
  // Capturing on the window also sees the `blur` of elements within the page, which must not end
  // the gesture. Hence the check of the target.
  listen(window, ["blur", "pagehide"], ({ target: source }) => {
    if (source === window || source === document) end();
  });
  listen(document, ["visibilitychange"], () => document.hidden && end());
  // Keeps the events coming while the pointer is outside the window.
  element.setPointerCapture(pointerId);
  endGesture = end;
}

function canStartWindowDrag(event: PointerEvent): boolean {
  const target = event.target as HTMLElement;
  if (!isMainPress(event) || event.defaultPrevented) return false;
  // Not `instanceof Element`, which is false for elements that the opener has created and moved here.
  if (target.nodeType !== Node.ELEMENT_NODE) return false;
  if (target.closest(INTERACTIVE) || target.isContentEditable) return false;
  // A "pointer" or "text" cursor marks content that can be clicked or selected, even without a
  // matching tag or role. The body's own cursor still counts, as the loop stops only after
  // checking it.
  for (let element: Element | null = target; element; element = element.parentElement) {
    if (["pointer", "text"].includes(getComputedStyle(element).cursor)) return false;
    if (element === document.body) break;
  }
  return true;
}

/** Sends one message at a time, and at most one "move" for however many were made meanwhile. */
function createDragReporter(): (phase: DragPhase) => void {
  // Phases not yet sent, in order. If three moves and the end arrive while "start" is being sent,
  // this holds "move", "end". No move is lost by that, since the message carries no coordinates.
  const waiting: DragPhase[] = [];
  let isSending = false;
  async function send(): Promise<void> {
    isSending = true;
    // `callDesktop` catches failures, so a failed message neither stops the loop nor leaves
    // `isSending` set.
    for (let phase = waiting.shift(); phase; phase = waiting.shift()) {
      await callDesktop("drag PiP window", (desktop) => desktop.dragWindow?.(phase!));
    }
    isSending = false;
  }
  return (phase) => {
    if (phase === "move" && waiting.at(-1) === "move") return;
    waiting.push(phase);
    if (!isSending) void send();
  };
}

/** Lets the user move the window by any part of the page that does nothing else with a press. */
export function enableWindowDrag(activate: () => void): void {
  const reportWindowDrag = createDragReporter();
  const startWindowDrag = (start: PointerEvent) => {
    if (!canStartWindowDrag(start)) return;
    activate();
    // The position at the press. Moves add the whole distance since then, so rounding errors do
    // not add up, and they use screen coordinates, which do not shift with the window.
    const { screenX: left, screenY: top } = window;
    let isDragging = false;
    beginWindowGesture(start, {
      onMove({ screenX, screenY }) {
        const [x, y] = [screenX - start.screenX, screenY - start.screenY];
        if (!isDragging) {
          // Small movements remain a click: 2 and 3 px give about 3.6 and are ignored, 3 and 3 px
          // give about 4.2 and start the drag.
          if (Math.hypot(x, y) < DRAG_THRESHOLD_PX) return;
          isDragging = true;
          document.documentElement.classList.add("__desktop-pip-dragging");
          getSelection()?.removeAllRanges();
          reportWindowDrag("start");
        }
        if (window.DesktopPip?.dragWindow) reportWindowDrag("move");
        else window.moveTo(Math.round(left + x), Math.round(top + y));
      },
      onEnd() {
        // Without a "start" there must be no "end" either.
        if (!isDragging) return;
        document.documentElement.classList.remove("__desktop-pip-dragging");
        reportWindowDrag("end");
      },
    });
  };
  document.addEventListener("pointerdown", startWindowDrag, { capture: true });
}

/** The screen's available area. Chromium has `availLeft` and `availTop`, which no standard defines. */
type AvailableScreen = Screen & { readonly availLeft?: number; readonly availTop?: number };

export function enableWindowResize(grip: HTMLElement, activate: () => void): void {
  grip.addEventListener("pointerdown", (start) => {
    // The drag listener on the document sees this press earlier, but leaves it alone because the
    // grip is listed in `INTERACTIVE`.
    if (!isMainPress(start)) return;
    start.preventDefault();
    start.stopPropagation();
    activate();
    const { outerWidth, outerHeight, screenX: left, screenY: top } = window;
    const { availLeft = 0, availTop = 0, availWidth, availHeight } = screen as AvailableScreen;
    // The minimum wins over the room: with a minimum of 200, a length of 900 becomes 700 if there
    // is room for 700, but 200 if there is room for only 150.
    const limit = (length: number, minimum: number, room: number) =>
      Math.round(Math.max(minimum, Math.min(length, room)));
    beginWindowGesture(start, {
      onMove({ screenX, screenY }) {
        // The top left corner stays in place, so the room reaches from there to the far edge of
        // the available area. A width of 400 grows to 450 when the pointer is 50 px right of the
        // press.
        window.resizeTo(
          limit(outerWidth + screenX - start.screenX, PIP_MIN_SIZE.width, availLeft + availWidth - left),
          limit(outerHeight + screenY - start.screenY, PIP_MIN_SIZE.height, availTop + availHeight - top),
        );
      },
    });
  });
}
