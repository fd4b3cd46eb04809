import type { Screen } from "../../automation/desktop.shared.ts";
import type { Modifier, MouseInput, PageInput } from "../../engine/pages/pageHost.ts";
import { element } from "./dom.ts";
import { isMenuOpen } from "./menus.ts";

const BUTTONS = ["left", "middle", "right", "back", "forward"] as const;
const PIXELS_PER_LINE = 40;

export function mouseInput(type: MouseInput["type"], event: MouseEvent, surface: Element): PageInput {
  const area = surface.getBoundingClientRect();
  return {
    type,
    x: Math.round(event.clientX - area.left),
    y: Math.round(event.clientY - area.top),
    modifiers: readModifiers(event),
    ...(type === "mouseDown" || type === "mouseUp"
      ? { button: BUTTONS[event.button] ?? "left", clickCount: Math.max(1, event.detail) }
      : {}),
    ...(event instanceof WheelEvent ? readWheel(event) : {}),
  };
}

function readWheel({ deltaX, deltaY, deltaMode }: WheelEvent): { deltaX: number; deltaY: number } {
  const factor = deltaMode === WheelEvent.DOM_DELTA_PIXEL ? 1 : PIXELS_PER_LINE;
  return { deltaX: deltaX * factor, deltaY: deltaY * factor };
}

function readModifiers(event: MouseEvent | KeyboardEvent): Modifier[] {
  const held: [boolean, Modifier][] = [
    [event.ctrlKey, "control"],
    [event.shiftKey, "shift"],
    [event.altKey, "alt"],
    [event.metaKey, "meta"],
  ];
  return held.filter(([isHeld]) => isHeld).map(([, modifier]) => modifier);
}

/** Reports the pointer where it is over no page, or over a window that lets the mouse through. */
export function followPointer({ moveCursor }: Screen): void {
  addEventListener("pointermove", ({ target, clientX: x, clientY: y }) => {
    if (!(target as Element).closest(".page")) moveCursor({ x, y });
  });
}

/** Keys left to the user's browser: full screen and DevTools. */
const BROWSER_KEYS = ["F11", "F12"];

/** Clipboard shortcuts use the clipboard of the user's browser, not the stand-in's. */
function isClipboardKey({ code, ctrlKey, metaKey }: KeyboardEvent, ...codes: string[]): boolean {
  return (ctrlKey || metaKey) && codes.includes(code);
}

/**
 * Forwards keyboard input to the application unless a control of this page has focus. A hidden textarea holds
 * the focus, so that dead keys and IMEs can compose and paste events carry their text.
 */
export function forwardKeyboard({ key: send, pressShortcut, readSelection }: Screen): void {
  const field = element("textarea", {
    className: "keyboard",
    ariaLabel: "Keyboard input for the application",
  });
  document.body.append(field);
  const takeFocus = () => field.focus({ preventScroll: true });
  takeFocus();
  document.addEventListener("pointerup", (event) => {
    // A menu that the press has opened keeps the focus.
    if (!isMenuOpen() && !(event.target as Element).closest("input, .message-box, .menu")) takeFocus();
  });

  const forward = (type: "keyDown" | "keyUp") => (event: KeyboardEvent) => {
    const { key, code, repeat } = event;
    const input = { type, key, code, modifiers: readModifiers(event), isAutoRepeat: repeat };
    // Focus falls back to the body when the focused element, such as a message box or menu, is removed.
    if (event.target === document.body) takeFocus();
    else if (event.target !== field) return void pressShortcut(input);
    const composes = event.isComposing || ["Dead", "Process", "Unidentified"].includes(event.key);
    if (composes || BROWSER_KEYS.includes(event.key) || isClipboardKey(event, "KeyV")) return;
    event.preventDefault();
    if (type === "keyDown" && isClipboardKey(event, "KeyC", "KeyX")) {
      void readSelection().then((text) => (text ? navigator.clipboard.writeText(text) : undefined));
    }
    void send(input);
  };
  document.addEventListener("keydown", forward("keyDown"));
  document.addEventListener("keyup", forward("keyUp"));
  field.addEventListener("compositionend", ({ data }) => {
    field.value = "";
    if (data) void send({ type: "text", text: data });
  });
  field.addEventListener("paste", (event) => {
    event.preventDefault();
    const text = event.clipboardData?.getData("text/plain");
    if (text) void send({ type: "text", text });
  });
}
