import type { Rectangle } from "electron";
import type { PageHost } from "../../engine/pages/pageHost.ts";
import { pageControl, type WebContents } from "../../engine/pages/webContents.ts";
import { runSettings } from "../../settings.ts";
import { mayTakeFocus } from "../application/applicationVisibility.ts";
import { commandLine } from "../application/commandLine.ts";
import { emitVetoable } from "../shellEvents.ts";
import type { NativeWindow } from "./nativeWindow.ts";

const RIGHT_TO_LEFT_LANGUAGES = ["ar", "fa", "he", "ur"];

/** As in Electron, a view's `x` counts from the right if the user's language is written from right to left. */
function areViewsMirrored(): boolean {
  const forced = commandLine.getSwitchValue("force-ui-direction");
  const language = new Intl.Locale(runSettings().languages[0]!).language;
  return forced ? forced === "rtl" : RIGHT_TO_LEFT_LANGUAGES.includes(language);
}

const ownerWindows = new WeakMap<WebContents, NativeWindow>();

/** Returns the last window that the page was in. In Electron, it remains the page's window after its view has left. */
export const getOwnerWindow = (contents: WebContents) => ownerWindows.get(contents);

/** The internal side of a `View`: its position in a window's view tree, and the page that fills it. */
export class ViewNode implements PageHost {
  parent: ViewNode | undefined;
  /** Set only on a window's root node. */
  window: NativeWindow | undefined;
  /** In z-order, bottom first. All children are drawn above this node's own page. */
  readonly children: ViewNode[] = [];
  bounds: Rectangle = { x: 0, y: 0, width: 0, height: 0 };
  visible = true;
  backgroundColor = "#00000000";
  borderRadius = 0;
  contents: WebContents | undefined;
  /** The node outlives its `View`, which only a parent or a window keeps from being garbage-collected. */
  readonly #view: WeakRef<object>;
  attachedView: object | undefined;

  constructor(view: object) {
    this.#view = new WeakRef(view);
  }

  attach(): void {
    this.attachedView = this.#view.deref();
  }

  getWindow(): NativeWindow | undefined {
    return this.parent ? this.parent.getWindow() : this.window;
  }

  add(child: ViewNode, index = this.children.length): void {
    if (child.contains(this)) throw new Error("A view cannot be a child of itself");
    // Reordering within the same parent skips `remove`, so the child keeps its focus.
    if (child.parent === this) this.children.splice(this.children.indexOf(child), 1);
    else child.parent?.remove(child);
    child.parent = this;
    child.attach();
    this.children.splice(index, 0, child);
    child.refresh();
  }

  remove(child: ViewNode): void {
    if (child.parent !== this) return;
    const window = this.getWindow();
    this.children.splice(this.children.indexOf(child), 1);
    child.parent = undefined;
    child.attachedView = undefined;
    // As in Electron, no other view takes the focus over.
    if (window?.focusedView && child.contains(window.focusedView)) window.focusedView = undefined;
    child.refresh();
  }

  contains(node: ViewNode | undefined): boolean {
    return node !== undefined && (node === this || this.contains(node.parent));
  }

  /** Pushes the current size, visibility, focus and theme to the pages of this node and its descendants. */
  refresh(): void {
    const window = this.getWindow();
    if (this.contents && window) ownerWindows.set(this.contents, window);
    if (this.contents && !this.contents.isDestroyed()) pageControl(this.contents).refresh();
    for (const child of this.children) child.refresh();
  }

  getScreenBounds(): Rectangle {
    const { width, height } = this.bounds;
    const outer = this.parent?.getScreenBounds() ?? this.window?.placement.content ?? { x: 0, y: 0, width };
    const x = areViewsMirrored() ? outer.width - width - this.bounds.x : this.bounds.x;
    return { x: outer.x + x, y: outer.y + this.bounds.y, width, height };
  }

  isShown(): boolean {
    return this.visible && (this.parent ?? this.window)?.isShown() === true;
  }

  isTranslucent(): boolean {
    const looks = this.window?.looks;
    // After `setBackgroundMaterial("none")`, the window's colour shows through the page.
    return looks !== undefined && (looks.vibrancy !== null || looks.backgroundMaterial !== "auto");
  }

  isFocused(): boolean {
    const window = this.getWindow();
    return window?.isFocused() === true && window.focusedView === this;
  }

  takeFocus(): void {
    this.getWindow()?.focus();
    this.focusWithinWindow();
  }

  requestFocus(): void {
    if (mayTakeFocus()) this.getWindow()?.focus();
    this.focusWithinWindow();
  }

  focusWithinWindow(): void {
    this.getWindow()?.focusView(this);
  }

  closeRequestedByPage(): void {
    if (this.window) void this.window.unloadAndDestroy();
    else void this.runBeforeUnload().then((mayClose) => mayClose && this.destroyPage());
  }

  /** Only a window's own page can move it. */
  boundsRequestedByPage(bounds: Partial<Rectangle>): void {
    this.window?.setBounds(bounds);
  }

  sendAppCommand(command: string): void {
    const window = this.getWindow();
    if (window) emitVetoable(window.handle, "app-command", command);
  }

  /** Runs the page's beforeunload handlers. Resolves to false if they cancel the unload. */
  async runBeforeUnload(): Promise<boolean> {
    const { contents } = this;
    return contents && !contents.isDestroyed() ? pageControl(contents).runBeforeUnload() : true;
  }

  destroyPage(): void {
    if (this.contents && !this.contents.isDestroyed()) pageControl(this.contents).destroy();
  }
}
