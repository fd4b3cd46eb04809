import type {
  View as ElectronView,
  Rectangle,
  WebContents,
  WebContentsViewConstructorOptions,
} from "electron";
import { createWebContents, type WebContents as Page, pageControl } from "../../engine/pages/webContents.ts";
import { emitSafely } from "../shellEvents.ts";
import { emitterWith, unbuilt } from "../unbuilt.ts";
import { ViewNode } from "./viewNode.ts";

const nodes = new WeakMap<object, ViewNode>();

/** Returns the `ViewNode` behind a `View`. */
export function viewNode(view: object): ViewNode {
  const node = nodes.get(view);
  if (!node) throw new TypeError("Not a view");
  return node;
}

export function viewOfNode(node: ViewNode): View {
  return node.attachedView as View;
}

/** As in Electron, a view that is in no window and that nothing refers to takes its page with it. */
const destroyWhenCollected = new FinalizationRegistry((page: Page) => {
  if (!page.isDestroyed()) pageControl(page).destroy();
});

const ANIMATION_MS = 250;

const NOT_BUILT = ["setBackgroundBlur", "setLayout"] as const;

export class View extends emitterWith(unbuilt("View", NOT_BUILT)) {
  readonly #node = new ViewNode(this);

  constructor() {
    super();
    nodes.set(this, this.#node);
  }

  get children(): View[] {
    return this.#node.children.map(viewOfNode);
  }

  addChildView(view: ElectronView, index?: number): void {
    this.#node.add(viewNode(view), index);
  }

  removeChildView(view: ElectronView): void {
    this.#node.remove(viewNode(view));
  }

  getBounds(): Rectangle {
    return { ...this.#node.bounds };
  }

  /** An animation leaves the bounds unchanged until it ends. It then writes its target, whatever came since. */
  setBounds(bounds: Rectangle, { animate }: Parameters<ElectronView["setBounds"]>[1] = {}): void {
    if (!animate) this.#place(bounds);
    else
      setTimeout(
        () => this.#place(bounds),
        (animate === true ? undefined : animate.duration) ?? ANIMATION_MS,
      );
  }

  #place({ x, y, width, height }: Rectangle): void {
    const whole = [x, y, width, height].map(Math.trunc) as [number, number, number, number];
    const before = this.#node.bounds;
    const bounds = { x: whole[0], y: whole[1], width: whole[2], height: whole[3] };
    if (JSON.stringify(before) === JSON.stringify(bounds)) return;
    this.#node.bounds = bounds;
    this.#node.refresh();
    emitSafely(this, "bounds-changed");
  }

  getVisible(): boolean {
    return this.#node.visible;
  }

  setVisible(visible: boolean): void {
    this.#node.visible = visible;
    this.#node.refresh();
  }

  setBackgroundColor(color: string): void {
    this.#node.backgroundColor = color;
  }

  /** Only changes how the view is drawn: the cut-off corners still take clicks, as in Electron. */
  setBorderRadius(radius: number): void {
    this.#node.borderRadius = radius;
  }
}

export class WebContentsView extends View {
  /** `undefined` once the page is destroyed, as in Electron. */
  get webContents(): WebContents {
    return viewNode(this).contents as unknown as WebContents;
  }

  constructor({ webPreferences, webContents }: WebContentsViewConstructorOptions = {}) {
    super();
    const node = viewNode(this);
    const contents = createWebContents({ webPreferences, host: node, opened: webContents });
    node.contents = contents;
    destroyWhenCollected.register(this, contents);
    node.backgroundColor = "#FFFFFFFF";
    contents.on("enter-html-full-screen", () => node.getWindow()?.setHtmlFullScreen(true));
    contents.on("leave-html-full-screen", () => node.getWindow()?.setHtmlFullScreen(false));
    contents.once("destroyed", () => {
      node.contents = undefined;
      node.bounds = { x: 0, y: 0, width: 0, height: 0 };
    });
  }
}
