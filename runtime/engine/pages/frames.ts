/*
 * Mirrors the frame tree that Chromium reports, so that a frame keeps one `WebFrameMain` object
 * while its documents come and go. Commits replace a frame's document and drop the subframes of
 * the old one. Script contexts are recorded separately by id and refer to frames by frame id,
 * which lets either side arrive first. The main frame exists from construction, but gets its id
 * when `open` is called, and that must precede lookups by id.
 */
import type { Protocol } from "devtools-protocol";
import { fromBrowserUrl } from "../network/schemes.ts";
import { BRIDGE_WORLD } from "../scripting/worldScripts.ts";
import type { Page } from "./chromiumPage.ts";
import { type FrameDocument, WebFrameMain } from "./webFrameMain.ts";

/**
 * "page" is the world of the page's own scripts, "bridge" the one named `BRIDGE_WORLD`, and
 * "other" any further isolated world.
 */
export type World = "page" | "bridge" | "other";

interface Context {
  readonly id: number;
  readonly frameId: string;
  readonly world: World;
  readonly name: string;
  readonly origin: string;
}

type FrameState = Pick<FrameDocument, "frameId" | "parentId"> & Partial<FrameDocument>;

/** Tracks a page's frames, their current documents and their execution contexts. */
export class FrameTree {
  readonly #page: Page;
  /**
   * Subframes by id. The main frame is held in `#main` instead, because its object exists before
   * its id is known.
   */
  readonly #frames = new Map<string, WebFrameMain>();
  readonly #contexts = new Map<number, Context>();
  #mainFrameId = "";
  readonly #main: WebFrameMain;

  constructor(page: Page) {
    this.#page = page;
    // `mainFrame` must be available immediately, before Chromium has created the target.
    this.#main = new WebFrameMain(this.#describe({ frameId: "", parentId: undefined }));
  }

  get main(): WebFrameMain {
    return this.#main;
  }

  get mainFrameId(): string {
    return this.#mainFrameId;
  }

  isMain(frameId: string): boolean {
    return frameId === this.#mainFrameId;
  }

  /**
   * Finds nothing once the page is closed, even for frames that are still in the map.
   */
  find(frameId: string | undefined): WebFrameMain | undefined {
    if (frameId === undefined || this.#page.isClosed) return undefined;
    return frameId === this.#mainFrameId ? this.#main : this.#frames.get(frameId);
  }

  childrenOf(frameId: string): WebFrameMain[] {
    return [...this.#frames.values()].filter((frame) => WebFrameMain.documentOf(frame)?.parentId === frameId);
  }

  /** Sets the main frame's id. Called once Chromium has created the target. */
  open(mainFrameId: string): void {
    this.#mainFrameId = mainFrameId;
    WebFrameMain.enter(this.#main, this.#describe({ frameId: mainFrameId, parentId: undefined }));
  }

  attach(frameId: string, parentId: string): WebFrameMain {
    const frame = new WebFrameMain(this.#describe({ frameId, parentId }));
    this.#frames.set(frameId, frame);
    return frame;
  }

  detach(frameId: string): void {
    const frame = this.#frames.get(frameId);
    if (!frame) return;
    // Descendants go first, found through the parent id in their documents. `childrenOf` returns a
    // new array, so deleting from the map does not disturb this loop.
    for (const child of this.childrenOf(frameId)) {
      const document = WebFrameMain.documentOf(child);
      if (document) this.detach(document.frameId);
    }
    WebFrameMain.dispose(frame);
    this.#frames.delete(frameId);
  }

  /** Moves the frame's `WebFrameMain` to a new document. */
  commit(frame: Protocol.Page.Frame): WebFrameMain {
    const { id: frameId, parentId, name = "" } = frame;
    // For a failed load, `unreachableUrl` is the address that was asked for, and it can already
    // contain the fragment. `url` comes without one, so the fragment is appended to it.
    const address = fromBrowserUrl(frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? ""));
    const state = {
      frameId,
      parentId,
      name,
      // An about:blank document in an iframe or popup reports an empty URL.
      url: address === "about:blank" && (parentId || this.#page.isOpened) ? "" : address,
      // about:blank inherits its creator's origin, which only its execution context reveals.
      origin: address === "about:blank" ? this.#scriptOrigin(frameId) : serializeOrigin(frame.securityOrigin),
    };
    // These subframes belonged to the document that is being replaced. Left in the map, they would
    // appear as children of the new one, since the frame id stays the same.
    for (const child of this.childrenOf(frameId)) {
      const document = WebFrameMain.documentOf(child);
      if (document) this.detach(document.frameId);
    }
    // A commit can be the first sign of a subframe. It is then attached here, under the main frame
    // if no parent is given.
    const committed = this.find(frameId) ?? this.attach(frameId, parentId ?? this.#mainFrameId);
    WebFrameMain.enter(committed, this.#describe(state));
    return committed;
  }

  /** Updates the URL after a same-document navigation. */
  move(frame: WebFrameMain, url: string): void {
    const document = WebFrameMain.documentOf(frame);
    if (document) document.url = url;
  }

  /** Disposes the subframes after a crash, and leaves the main frame without a document. */
  reset(): void {
    for (const frame of this.#frames.values()) WebFrameMain.dispose(frame);
    this.#frames.clear();
    this.#contexts.clear();
    // Keeps the id, so the same main frame object can receive the document of a reload.
    this.open(this.#mainFrameId);
  }

  dispose(): void {
    this.reset();
    WebFrameMain.dispose(this.#main);
  }

  addContext({ id, name, origin, auxData }: Protocol.Runtime.ExecutionContextDescription): Context {
    const world = auxData?.isDefault ? "page" : name === BRIDGE_WORLD ? "bridge" : "other";
    const frameId = auxData?.frameId ?? "";
    const context: Context = { id, name, world, frameId, origin: serializeOrigin(origin) };
    this.#contexts.set(id, context);
    const frame = this.find(frameId);
    const document = frame && WebFrameMain.documentOf(frame);
    // Complements `#scriptOrigin`: if the context appears after the commit, the document's origin
    // is corrected here, and if it appears before, `commit` looks it up.
    if (document && world === "page") document.origin = context.origin;
    return context;
  }

  removeContext(id: number): void {
    this.#contexts.delete(id);
  }

  removeAllContexts(): void {
    this.#contexts.clear();
  }

  /**
   * Without a name, the context that was added first wins. A frame that has no document matches
   * nothing.
   */
  contextOf(frame: WebFrameMain, world: World, name?: string): number | undefined {
    const frameId = WebFrameMain.documentOf(frame)?.frameId;
    for (const context of this.#contexts.values()) {
      const fits = context.frameId === frameId && context.world === world;
      if (fits && (name === undefined || context.name === name)) return context.id;
    }
    return undefined;
  }

  /** Returns the main-world execution context id of every frame. */
  pageContexts(): number[] {
    return [...this.#contexts.values()].filter(({ world }) => world === "page").map(({ id }) => id);
  }

  frameOfContext(id: number): WebFrameMain | undefined {
    return this.find(this.#contexts.get(id)?.frameId);
  }

  #scriptOrigin(frameId: string): string {
    const contexts = [...this.#contexts.values()];
    return (
      contexts.find((context) => context.frameId === frameId && context.world === "page")?.origin ?? "null"
    );
  }

  /**
   * The defaults come first so that `state` overrides them. The process id is read anew for each
   * description, as it can differ after a navigation.
   */
  #describe(state: FrameState): FrameDocument {
    const page = this.#page;
    return { name: "", url: "", origin: "null", ...state, page, processId: page.processId };
  }
}

/**
 * "null" is how an opaque origin is serialized.
 */
function serializeOrigin(origin: string): string {
  return origin === "" || origin === "://" ? "null" : fromBrowserUrl(origin);
}
