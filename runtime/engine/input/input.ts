/*
 * Sends user input to one page through the DevTools Protocol and gives the application what the
 * page leaves. `send` routes each event to the path for text, keys, presses without a mouse, or
 * the mouse. Keys and mouse events first pass a vetoable event, then go to the page, and only
 * afterwards is the page asked whether it consumed them, which decides about accelerators and
 * zooming. Pressed mouse buttons are kept between events.
 */
import type { Input as KeyboardInput, Point } from "electron";
import { emitSafely, emitVetoable } from "../../shell/shellEvents.ts";
import { getApplication } from "../applicationHooks.ts";
import type { Page } from "../pages/chromiumPage.ts";
import type { Modifier, MouseInput, PageInput, PressInput } from "../pages/pageHost.ts";
import { findKey } from "./keys.ts";

type KeyInput = Extract<PageInput, { key: string }>;

/**
 * The protocol takes one number for all modifiers, so alt with shift is 1 | 8 = 9.
 */
const MODIFIER_BITS: Readonly<Record<Modifier, number>> = { alt: 1, control: 2, meta: 4, shift: 8 };
/**
 * Bits of the protocol's `buttons` field. They must stay distinct, as `#pressedButtons` combines
 * them.
 */
const BUTTON_BITS = { left: 1, right: 2, middle: 4, back: 8, forward: 16 } as const;
const MOUSE_TYPES = {
  mouseDown: "mousePressed",
  mouseUp: "mouseReleased",
  mouseMove: "mouseMoved",
  wheel: "mouseWheel",
} as const;

/** The 'app-command' of a mouse's extra buttons. Chromium also goes back or forward by itself. */
const BUTTON_COMMANDS: Readonly<Record<string, string>> = {
  back: "browser-backward",
  forward: "browser-forward",
};
/** macOS has no such event. */
const COMMAND_EVENTS: Partial<Record<NodeJS.Platform, MouseInput["type"]>> = {
  linux: "mouseDown",
  win32: "mouseUp",
};

/**
 * Builds the input that both the "before-input-event" listeners and the accelerator lookup get. An
 * explicit `code` wins over the one that `findKey` derives from the key.
 */
export function toKeyboardInput({ type, key, code, modifiers = [], isAutoRepeat = false }: KeyInput) {
  return {
    type,
    key,
    code: code ?? findKey(key).code,
    isAutoRepeat,
    isComposing: false,
    shift: modifiers.includes("shift"),
    control: modifiers.includes("control"),
    alt: modifiers.includes("alt"),
    meta: modifiers.includes("meta"),
    location: 0,
    modifiers,
  } satisfies KeyboardInput;
}

/** Dispatches user input. The application can prevent it. The menu gets only the keys that the page leaves. */
export class Input {
  readonly #page: Page;
  #pressedButtons = 0;

  constructor(page: Page) {
    this.#page = page;
  }

  async send(event: PageInput): Promise<void> {
    // Covers the whole dispatch, including the questions to the page afterwards. Errors still
    // reach the caller as long as the page is open.
    try {
      await this.#dispatch(event);
    } catch (error) {
      // An event that closes its page has arrived, but Chromium may not have answered it yet.
      if (!this.#page.isClosed) throw error;
    }
  }

  async #dispatch(event: PageInput): Promise<void> {
    // The order of the checks matters: a "press" has coordinates like a mouse event, so it must be
    // sorted out before the mouse path takes the rest.
    if (event.type === "text") await this.#page.devtools.send("Input.insertText", { text: event.text });
    else if ("key" in event) await this.#pressKey(event);
    else if (event.type === "press") await this.#pressWithoutMouse(event);
    else await this.#moveMouse(event);
  }

  async #pressKey(event: KeyInput): Promise<void> {
    const { contents, devtools } = this.#page;
    const { type, key, modifiers = [], isAutoRepeat = false } = event;
    const known = findKey(key);
    const input = toKeyboardInput(event);
    // After a veto nothing else happens: no "input-event", no key for the page and no accelerator.
    if (emitVetoable(contents, "before-input-event", input)) return;
    emitSafely(contents, "input-event", {}, { type, modifiers });

    // Shift alone leaves a key typed. With control, alt or meta it goes out as "rawKeyDown"
    // without text, so a shortcut inserts no character.
    const isTyped = type === "keyDown" && !input.control && !input.alt && !input.meta;
    const dispatched = devtools.send("Input.dispatchKeyEvent", {
      type: type === "keyUp" ? "keyUp" : isTyped && known.text ? "keyDown" : "rawKeyDown",
      key,
      code: input.code,
      text: isTyped ? known.text : undefined,
      windowsVirtualKeyCode: known.number,
      autoRepeat: isAutoRepeat,
      modifiers: combine(modifiers),
    });
    // A crashed page handles no keys, but the menu still does.
    if (this.#page.isCrashed) dispatched.catch(() => {});
    else await dispatched;
    const application = getApplication();
    // Checked after the dispatch, because the page may have been closed by the key itself. Key
    // releases never trigger an accelerator.
    if (type !== "keyDown" || contents.isDestroyed() || !application.hasAccelerator(contents, input)) return;
    if (!(await this.#isConsumed())) application.pressAccelerator(contents, input);
  }

  /** True if any frame has consumed the last key or wheel event, or if the page has closed since. */
  async #isConsumed(): Promise<boolean> {
    // Must be called after the event was dispatched, as it asks about the last one.
    const { devtools, frames, worlds, navigation } = this.#page;
    // Chromium holds commands back until the next document commits.
    if (navigation.isAwaitingDocument) return false;
    // In a context without this function the optional call yields undefined, which counts as not
    // consumed.
    const expression = `globalThis[${JSON.stringify(worlds.settings.consumed)}]?.()`;
    // A context that vanishes before it answers counts as not consumed, so one lost frame does not
    // spoil the answers of the others.
    const ask = (contextId: number) =>
      devtools.send("Runtime.evaluate", { expression, contextId }).then(
        ({ result }) => result.value === true,
        () => false,
      );
    // Asks the contexts of all frames, since the event may have gone to a subframe rather than the
    // main one.
    const answers = await Promise.all(frames.pageContexts().map(ask));
    // A closed page counts as having consumed the event, so no accelerator or zoom follows for it.
    return answers.includes(true) || this.#page.isClosed;
  }

  async #moveMouse(event: MouseInput): Promise<void> {
    const { contents, devtools, host, appearance } = this.#page;
    const { zoomFactor } = appearance;
    const { type, x, y, button, clickCount = 1, deltaX = 0, deltaY = 0, modifiers = [] } = event;
    const bounds = host.getScreenBounds();
    // Listeners get coordinates without the zoom factor applied, plus the position on the screen:
    // a view at 100 and an x of 20 give a `globalX` of 120.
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
    const command = button && BUTTON_COMMANDS[button];
    // Sent at just one end of a click, so that a back click gives one command and not two. Other
    // buttons have no command.
    if (command && type === COMMAND_EVENTS[process.platform]) host.sendAppCommand?.(command);

    const isPress = type === "mouseDown" || type === "mouseUp";
    const pressed = isPress ? (button ?? "left") : undefined;
    // Flips the button's bit, so left down, right down, left up gives 1, 3, 2. A press must be
    // followed by its release before the same button is pressed again.
    if (pressed) this.#pressedButtons ^= BUTTON_BITS[pressed];
    // Dividing by the zoom factor turns view coordinates into page coordinates: x 300 at factor
    // 1.5 becomes 200.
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
    // Asked only after the wheel event was sent, so a page that cancels it keeps the zoom from
    // changing. A negative `deltaY` reports "in".
    const mayZoom = type === "wheel" && modifiers.includes("control") && process.platform !== "darwin";
    // Electron only emits the event. The application does the zooming.
    if (mayZoom && !(await this.#isConsumed()))
      emitSafely(contents, "zoom-changed", {}, deltaY < 0 ? "in" : "out");
  }

  /**
   * Plays a whole gesture in one call: down at `start`, an optional move to `end`, then up. It
   * emits no vetoable event and leaves `#pressedButtons` alone.
   */
  async #pressWithoutMouse({ by, end, ...start }: PressInput): Promise<void> {
    const { contents, devtools, host, appearance } = this.#page;
    const toPage = ({ x, y }: Point) => ({ x: x / appearance.zoomFactor, y: y / appearance.zoomFactor });
    host.takeFocus();
    if (by === "touch") {
      // The points are those still touching, so "touchEnd" is sent with an empty list.
      const touch = (type: "touchStart" | "touchMove" | "touchEnd", ...touchPoints: Point[]) =>
        devtools.send("Input.dispatchTouchEvent", { type, touchPoints });
      await touch("touchStart", toPage(start));
      if (end) await touch("touchMove", toPage(end));
      await touch("touchEnd");
      return;
    }
    const isPen = by === "pen";
    // Each step is awaited in turn. The button bit is 1 until the release, which reports 0 because
    // nothing is held any more.
    const move = (type: "mousePressed" | "mouseMoved" | "mouseReleased", point: Point) =>
      devtools.send("Input.dispatchMouseEvent", {
        ...toPage(point),
        type,
        button: "left",
        buttons: type === "mouseReleased" ? 0 : 1,
        // The 'mousedown' of an assistive technology has no click count.
        clickCount: isPen ? 1 : 0,
        pointerType: isPen ? "pen" : "mouse",
      });
    await move("mousePressed", start);
    if (end) await move("mouseMoved", end);
    // Without an `end`, the release happens where the press began.
    await move("mouseReleased", end ?? start);
    if (isPen) return;
    // Without a click count, Chromium leaves the click out.
    const { x, y } = toPage(start);
    // The click goes to the element at the start point, and `true` runs it as a user gesture. A
    // point outside the page's viewport finds no element and clicks nothing.
    await contents.executeJavaScript(`document.elementFromPoint(${x}, ${y})?.click()`, true);
  }
}

/**
 * Returns 0 for an empty list. A modifier named twice still sets its bit once, because the bits
 * are joined by OR and not added.
 */
function combine(modifiers: readonly Modifier[]): number {
  return modifiers.reduce((bits, modifier) => bits | MODIFIER_BITS[modifier], 0);
}
