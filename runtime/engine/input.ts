/*
 * Turns key, mouse, wheel and text input into DevTools Protocol commands for one page. Before a
 * key or mouse event is sent, the application's listeners may veto it; text goes straight to the
 * page. A key press that matches an accelerator reaches the menu only after the page has seen it
 * and not prevented it. The pressed mouse buttons are remembered between events, because the
 * protocol wants them with each one.
 */
import type { Input as KeyboardInput } from "electron";
import { emitSafely, emitVetoable } from "../shell/shellEvents.ts";
import { getApplication } from "./applicationHooks.ts";
import type { Page } from "./chromiumPage.ts";
import { findKey } from "./keys.ts";
import type { Modifier, PageInput } from "./pageHost.ts";

type KeyInput = Extract<PageInput, { key: string }>;
type MouseInput = Extract<PageInput, { x: number }>;

/**
 * The protocol takes modifiers as one bit field: control with shift is 2 | 8 = 10.
 */
const MODIFIER_BITS: Readonly<Record<Modifier, number>> = { alt: 1, control: 2, meta: 4, shift: 8 };
const BUTTON_BITS = { left: 1, right: 2, middle: 4, back: 8, forward: 16 } as const;
const MOUSE_TYPES = {
  mouseDown: "mousePressed",
  mouseUp: "mouseReleased",
  mouseMove: "mouseMoved",
  wheel: "mouseWheel",
} as const;

/**
 * An expression that is pasted into scripts for the page, where it names the global that holds the
 * last key event.
 */
const LAST_KEY = 'globalThis[Symbol.for("stand-in.lastKey")]';

/** Dispatches user input. The application can prevent it, and the menu gets the keys that the page leaves. */
export class Input {
  readonly #page: Page;
  #pressedButtons = 0;

  constructor(page: Page) {
    this.#page = page;
  }

  async send(event: PageInput): Promise<void> {
    if (event.type === "text") await this.#page.devtools.send("Input.insertText", { text: event.text });
    else if ("key" in event) await this.#pressKey(event);
    else await this.#moveMouse(event);
  }

  async #pressKey({ type, key, code, modifiers = [], isAutoRepeat = false }: KeyInput): Promise<void> {
    const { contents } = this.#page;
    const known = findKey(key);
    const input: KeyboardInput = {
      type,
      key,
      code: code ?? known.code,
      isAutoRepeat,
      isComposing: false,
      shift: modifiers.includes("shift"),
      control: modifiers.includes("control"),
      alt: modifiers.includes("alt"),
      meta: modifiers.includes("meta"),
      location: 0,
      modifiers,
    };
    // A vetoed key reaches neither the page nor the menu, and emits no "input-event".
    if (emitVetoable(contents, "before-input-event", input)) return;
    emitSafely(contents, "input-event", {}, { type, modifiers });

    // Shift still types, but control, alt or meta turns the press into a "rawKeyDown" without
    // text, so control+a inserts no "a".
    const isTyped = type === "keyDown" && !input.control && !input.alt && !input.meta;
    const dispatch = () =>
      this.#page.devtools.send("Input.dispatchKeyEvent", {
        type: type === "keyUp" ? "keyUp" : isTyped && known.text ? "keyDown" : "rawKeyDown",
        key,
        code: input.code,
        text: isTyped ? known.text : undefined,
        windowsVirtualKeyCode: known.number,
        autoRepeat: isAutoRepeat,
        modifiers: combine(modifiers),
      });
    const application = getApplication();
    // Only a press that has an accelerator pays for the extra round trips to the page; others are
    // simply dispatched.
    if (type !== "keyDown" || !application.hasAccelerator(contents, input)) await dispatch();
    else if (!(await this.#isPreventedByPage(dispatch)) && !contents.isDestroyed()) {
      application.pressAccelerator(contents, input);
    }
  }

  /** The DevTools Protocol does not report whether a key was handled, so the main frame is asked. */
  async #isPreventedByPage(dispatch: () => Promise<unknown>): Promise<boolean> {
    // Installs a listener, dispatches the key, then reads the outcome. The order matters, since
    // the listener must exist before the key arrives.
    const { contents, devtools } = this.#page;
    if (contents.isCrashed()) return false;
    const evaluate = (expression: string) =>
      devtools.send("Runtime.evaluate", { expression, returnByValue: true });
    try {
      // It stores the event itself rather than `defaultPrevented`, because in the capture phase on
      // the window the page's later listeners have not run yet.
      await evaluate(
        `addEventListener("keydown", (e) => { ${LAST_KEY} = e; }, { capture: true, once: true })`,
      );
      await dispatch();
      // The array reads the flag first and then deletes the global; `[0]` returns the flag. If no
      // event was stored, the value is undefined and counts as not prevented.
      const { result } = await evaluate(`[${LAST_KEY}?.defaultPrevented, delete ${LAST_KEY}][0]`);
      return result.value === true;
    } catch {
      // The document has gone, so nothing handled the key.
      return false;
    }
  }

  async #moveMouse(event: MouseInput): Promise<void> {
    const { contents, devtools, host, appearance } = this.#page;
    const { zoomFactor } = appearance;
    const { type, x, y, button, clickCount = 1, deltaX = 0, deltaY = 0, modifiers = [] } = event;
    const bounds = host.getScreenBounds();
    const mouse = {
      type: type === "wheel" ? "mouseWheel" : type,
      x,
      y,
      globalX: bounds.x + x,
      globalY: bounds.y + y,
      button: button ?? "left",
      clickCount,
      modifiers,
    };
    if (emitVetoable(contents, "before-mouse-event", mouse)) return;
    emitSafely(contents, "input-event", {}, mouse);
    if (type === "mouseDown") host.takeFocus();

    // Control with the wheel ends here, so the page gets no wheel event. A `deltaY` of -100 means
    // "in", 100 means "out".
    if (type === "wheel" && modifiers.includes("control")) {
      // Electron only emits the event. The application does the zooming.
      emitSafely(contents, "zoom-changed", {}, deltaY < 0 ? "in" : "out");
      return;
    }

    const isPress = type === "mouseDown" || type === "mouseUp";
    const pressed = isPress ? (button ?? "left") : undefined;
    // Toggles the button's bit: left down gives 1, right down then 3, left up then 2. This relies
    // on presses and releases alternating for each button.
    if (pressed) this.#pressedButtons ^= BUTTON_BITS[pressed];
    // The event's coordinates are in the view's pixels, the page's in its zoomed ones: at factor
    // 2, x 200 becomes 100.
    await devtools.send("Input.dispatchMouseEvent", {
      type: MOUSE_TYPES[type],
      x: x / zoomFactor,
      y: y / zoomFactor,
      // Chromium starts a drag only if the move event names the pressed button.
      button: pressed ?? (this.#pressedButtons & BUTTON_BITS.left ? "left" : "none"),
      buttons: this.#pressedButtons,
      clickCount: isPress ? clickCount : 0,
      deltaX,
      deltaY,
      modifiers: combine(modifiers),
    });
  }
}

function combine(modifiers: readonly Modifier[]): number {
  return modifiers.reduce((bits, modifier) => bits | MODIFIER_BITS[modifier], 0);
}
