/*
 * Represents each document of a frame as an object of its own, as Electron's `WebFrameMain` does.
 * The constructor registers the object under a new routing id, and `dispose` removes it and marks
 * it as gone. Nearly every getter goes through `#state`, which throws from then on. Facts are read
 * from the `FrameDocument` at each access, and the frame tree, messages and scripts are reached
 * through its page.
 */
import { randomBytes } from "node:crypto";
import { emitterWith, unbuilt } from "../shell/unbuilt.ts";
import type { Page } from "./chromiumPage.ts";
import { IpcMain } from "./ipcMain.ts";

const GONE = "Render frame was disposed before WebFrameMain could be accessed";

/** What the engine knows of a document in a frame; it follows the browser's events. */
export interface FrameDocument {
  readonly page: Page;
  /** DevTools' id of the frame: the same over all its documents. */
  readonly frameId: string;
  readonly parentId: string | undefined;
  readonly processId: number;
  /**
   * Name, URL and origin may change during the life of the document; the getters show the new
   * value at once.
   */
  name: string;
  url: string;
  origin: string;
}

const Base = emitterWith(
  unbuilt(
    "webFrameMain",
    [
      "collectJavaScriptCallStack",
      "copyVideoFrameAt",
      "postMessage",
      "printToPDF",
      "reload",
      "saveVideoFrameAs",
    ],
    ["frameTreeNodeId", "framesInSubtree", "osProcessId"],
  ),
);

/**
 * The map holds its frames strongly, so a frame stays findable and in memory until `dispose` is
 * called for it.
 */
const alive = new Map<number, WebFrameMain>();
/**
 * One count serves all processes, so a routing id alone identifies a frame.
 */
let lastRoutingId = 0;

/** One document of a frame. The next document is another frame to whoever compares identities. */
export class WebFrameMain extends Base {
  readonly #document: FrameDocument;
  readonly #frameToken = randomBytes(16).toString("hex").toUpperCase();
  readonly #routingId: number;
  readonly #ipc = new IpcMain();
  #gone = false;

  static fromId(processId: number, routingId: number): WebFrameMain | undefined {
    const frame = alive.get(routingId);
    // The process must match as well: a valid routing id with another process id finds nothing.
    return frame?.processId === processId ? frame : undefined;
  }

  static fromFrameToken(processId: number, frameToken: string): WebFrameMain | null {
    for (const frame of alive.values()) {
      // The `frameToken` getter throws for a frame that is gone, but `dispose` has taken such a
      // frame out of the map.
      if (frame.frameToken === frameToken && frame.processId === processId) return frame;
    }
    return null;
  }

  constructor(document: FrameDocument) {
    super();
    this.#document = document;
    lastRoutingId += 1;
    this.#routingId = lastRoutingId;
    alive.set(this.#routingId, this);
  }

  get #state(): FrameDocument {
    if (this.#gone) throw new Error(GONE);
    return this.#document;
  }

  /** For the engine: what stands behind this frame, or nothing once it is gone. */
  static documentOf(frame: WebFrameMain): FrameDocument | undefined {
    // Reads the fields directly, because `#state` would throw where the engine expects undefined.
    return frame.#gone ? undefined : frame.#document;
  }

  /** For the engine: the frame has navigated, or it is no more. */
  static dispose(frame: WebFrameMain): void {
    frame.#gone = true;
    alive.delete(frame.#routingId);
  }

  get processId(): number {
    return this.#state.processId;
  }

  get frameToken(): string {
    // `#state` is read only for its throw. It is an object and so truthy, which makes the token
    // the result.
    return this.#state && this.#frameToken;
  }

  get routingId(): number {
    return this.#state && this.#routingId;
  }

  get name(): string {
    return this.#state.name;
  }

  get url(): string {
    return this.#state.url;
  }

  get origin(): string {
    return this.#state.origin;
  }

  get ipc(): IpcMain {
    return this.#state && this.#ipc;
  }

  get parent(): WebFrameMain | null {
    const { page, parentId } = this.#state;
    return page.frames.find(parentId) ?? null;
  }

  get top(): WebFrameMain | null {
    return this.#state.page.frames.main;
  }

  get frames(): WebFrameMain[] {
    return this.#state.page.frames.childrenOf(this.#state.frameId);
  }

  get detached(): boolean {
    // Compares identity, since the frame id outlives the document: once the id belongs to a newer
    // object, or to none, this one is detached.
    return this.#state.page.frames.find(this.#state.frameId) !== this;
  }

  get visibilityState(): string {
    return this.#state.page.appearance.visibilityState;
  }

  isDestroyed(): boolean {
    return this.#gone;
  }

  send(channel: string, ...parameters: unknown[]): void {
    // Comes before the access to `#state`, so a wrong channel gives a TypeError even on a frame
    // that is gone.
    if (typeof channel !== "string") throw new TypeError("Missing required channel argument");
    this.#state.page.channels.send(this, channel, parameters);
  }

  executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    return this.#state.page.scripts.run(this, code, userGesture);
  }
}
