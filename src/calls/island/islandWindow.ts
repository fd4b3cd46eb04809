import type { Point, Rectangle } from "electron";
import { IslandPanel, type PanelPress } from "../../platform/nativeHelpers/islandPanel.ts";
import type { NotchedDisplay } from "../../platform/nativeHelpers/notchProbe.ts";
import {
  FloatingWindow,
  type FloatingWindowFailure,
} from "../../rootWindow/floatingWindow/floatingWindow.ts";
import {
  type CallIslandCommand,
  type CallIslandState,
  getIslandWindowSize,
  ISLAND_HIDE_CHANNEL,
  ISLAND_STATE_CHANNEL,
  type PointerKind,
} from "./islandProtocol.shared.ts";

export interface IslandWindowListeners {
  onReady(): void;
  onFailure(failure: FloatingWindowFailure): void;
  onCommand(command: CallIslandCommand): void;
  onHover(isHovered: boolean): void;
  /** The helper that catches the clicks has become available or unavailable. */
  onPanelChange(): void;
}

/**
 * The island's window. It lets the mouse through, except while it is expanded and there is no native panel to
 * catch the clicks.
 */
export class IslandWindow {
  readonly #floating: FloatingWindow;
  readonly #panel: IslandPanel;
  #isExpanded = false;
  #isIgnoringMouse: boolean | undefined;
  #lastStateKey = "";
  #lastPointerKey = "";

  constructor({ onReady, onFailure, onCommand, onHover, onPanelChange }: IslandWindowListeners) {
    this.#floating = new FloatingWindow({
      page: "call-island.html",
      bridge: "callIsland.bridge.js",
      readyChannel: "call-island/ready",
      appearance: { width: 1, height: 1, focusable: false, enableLargerThanScreen: true },
      onReady,
      onFailure,
    });
    this.#floating.on("call-island/hover", onHover);
    this.#floating.on("call-island/command", onCommand);
    this.#panel = new IslandPanel({
      onPress: (press) => this.#handlePanelPress(press),
      onReadyChange: onPanelChange,
    });
  }

  /** True once the page can show a state. */
  get isReady(): boolean {
    return this.#floating.isReady;
  }

  get isVisible(): boolean {
    return this.#floating.isShown;
  }

  /** Unlike `isVisible`, false on macOS while the screen is locked. */
  get isOnScreen(): boolean {
    return this.isVisible && this.#floating.window.isVisible();
  }

  get bounds(): Rectangle {
    return this.#floating.window.getBounds();
  }

  /** Puts the window at the top edge of the display, around the notch. */
  positionWindow({ display, notch, centerX }: NotchedDisplay, isWindowExpanded: boolean): void {
    const { width, height } = getIslandWindowSize(notch, isWindowExpanded);
    const x = display.bounds.x + Math.round(centerX - width / 2);
    const { y } = display.bounds;
    const current = this.bounds;
    const isThere = current.x === x && current.y === y;
    if (isThere && current.width === width && current.height === height) return;
    this.#floating.placeAt({ x, y, width, height });
  }

  /** Shows the state, and the window if it is hidden. */
  show(state: CallIslandState, { isRestack }: { readonly isRestack: boolean }): void {
    this.#isExpanded = state.isExpanded;
    this.#syncMouseMode(!state.isExpanded || this.#panel.isReady);
    const serialized = JSON.stringify(state);
    if (serialized !== this.#lastStateKey) this.#floating.send(ISLAND_STATE_CHANNEL, state);
    this.#lastStateKey = serialized;
    if (isRestack || !this.isVisible) this.#floating.show();
    if (state.isExpanded) this.#panel.show(this.bounds);
    else this.#panel.hide();
  }

  /** Lets the page play its animation. `hide` must follow. */
  startHiding(): void {
    this.#isExpanded = false;
    this.#lastStateKey = "";
    this.#panel.hide();
    this.#floating.send(ISLAND_HIDE_CHANNEL);
  }

  hide(): void {
    this.#floating.hide();
  }

  /** Tells the page where the pointer is, which it can't know while the native panel lies over it. */
  movePointer(position: Point | undefined): void {
    const serialized = position ? `${position.x},${position.y}` : "out";
    if (!this.#panel.isReady || serialized === this.#lastPointerKey) return;
    this.#lastPointerKey = serialized;
    this.#sendPointer(position ? "move" : "leave", position ?? { x: 0, y: 0 });
  }

  destroy(): void {
    this.#panel.dispose();
    this.#floating.destroy();
  }

  #syncMouseMode(isIgnored: boolean): void {
    if (isIgnored === this.#isIgnoringMouse) return;
    this.#isIgnoringMouse = isIgnored;
    this.#floating.window.setIgnoreMouseEvents(isIgnored);
  }

  #handlePanelPress({ kind, x, y }: PanelPress): void {
    if (!this.#isExpanded || !this.isVisible) return;
    const { bounds } = this;
    const position = { x: x - bounds.x, y: y - bounds.y };
    const isInside =
      position.x >= 0 && position.x < bounds.width && position.y >= 0 && position.y < bounds.height;
    if (isInside) this.#sendPointer(kind, position);
  }

  #sendPointer(kind: PointerKind, { x, y }: Point): void {
    if (!this.isReady) return;
    const call = `__islandPointer(${JSON.stringify(kind)}, ${Math.round(x)}, ${Math.round(y)})`;
    this.#floating.window.webContents.executeJavaScript(call).catch(() => {});
  }
}
