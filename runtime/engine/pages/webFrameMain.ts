import { randomBytes } from "node:crypto";
import { emitterWith, unbuilt } from "../../shell/unbuilt.ts";
import { IpcMain } from "../ipc/ipcMain.ts";
import type { Page } from "./chromiumPage.ts";

const GONE = "Render frame was disposed before WebFrameMain could be accessed";

/** The state of a frame's current document, updated from DevTools events. */
export interface FrameDocument {
  readonly page: Page;
  /** The DevTools frame id, which stays the same across navigations. */
  readonly frameId: string;
  readonly parentId: string | undefined;
  readonly processId: number;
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

const alive = new Map<number, WebFrameMain>();
let lastRoutingId = 0;

/** Follows its frame across navigations and crashes. Its token and routing id change with each document. */
export class WebFrameMain extends Base {
  #document!: FrameDocument;
  #frameToken = "";
  #routingId = 0;
  readonly #ipc = new IpcMain();
  #gone = false;

  static fromId(processId: number, routingId: number): WebFrameMain | undefined {
    const frame = alive.get(routingId);
    return frame?.processId === processId ? frame : undefined;
  }

  static fromFrameToken(processId: number, frameToken: string): WebFrameMain | null {
    for (const frame of alive.values()) {
      if (frame.frameToken === frameToken && frame.processId === processId) return frame;
    }
    return null;
  }

  constructor(document: FrameDocument) {
    super();
    WebFrameMain.enter(this, document);
  }

  /** Internal: called when the frame has a new document. */
  static enter(frame: WebFrameMain, document: FrameDocument): void {
    alive.delete(frame.#routingId);
    lastRoutingId += 1;
    frame.#document = document;
    frame.#frameToken = randomBytes(16).toString("hex").toUpperCase();
    frame.#routingId = lastRoutingId;
    alive.set(lastRoutingId, frame);
  }

  get #state(): FrameDocument {
    if (this.#gone) throw new Error(GONE);
    return this.#document;
  }

  /** Throws after a crash too: Electron disposes a crashed page's frames until it loads again. */
  get #running(): FrameDocument {
    if (this.#state.page.isCrashed) throw new Error(GONE);
    return this.#document;
  }

  /** Internal: returns the frame's document, or undefined once the frame is disposed. */
  static documentOf(frame: WebFrameMain): FrameDocument | undefined {
    return frame.#gone ? undefined : frame.#document;
  }

  /** Internal: called when the frame has been removed or its page closed. */
  static dispose(frame: WebFrameMain): void {
    frame.#gone = true;
    alive.delete(frame.#routingId);
  }

  get processId(): number {
    return this.#state.processId;
  }

  get frameToken(): string {
    return this.#state && this.#frameToken;
  }

  get routingId(): number {
    return this.#state && this.#routingId;
  }

  get name(): string {
    return this.#state.name;
  }

  get url(): string {
    return this.#running.url;
  }

  get origin(): string {
    return this.#running.origin;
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
    return this.#state.page.frames.find(this.#state.frameId) !== this;
  }

  get visibilityState(): string {
    return this.#state.page.appearance.visibilityState;
  }

  isDestroyed(): boolean {
    return this.#gone;
  }

  send(channel: string, ...parameters: unknown[]): void {
    if (typeof channel !== "string") throw new TypeError("Missing required channel argument");
    this.#state.page.channels.send(this, channel, parameters);
  }

  executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    return this.#state.page.scripts.run(this, code, userGesture);
  }
}
