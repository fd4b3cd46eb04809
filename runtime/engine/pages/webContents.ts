/*
 * Gives callers Electron's page object as a thin layer over a Chromium-backed page. Creating one
 * builds its page and enters it in module-wide registries, which the lookup functions at the end
 * read and which drop it again from the live list on "destroyed". Nearly all members reach the
 * page through one private getter that throws once the page is closed, then hand the work to the
 * page's parts for navigation, frames, appearance or popups. Callers should create pages through
 * the factory function and not the constructor, because only the factory announces the new page to
 * the application.
 */
import type {
  WebContents as ElectronWebContents,
  FindInPageOptions,
  LoadURLOptions,
  WebPreferences,
} from "electron";
import { emitterWith } from "../../shell/unbuilt.ts";
import { getApplication } from "../applicationHooks.ts";
import type { Target } from "../browser/browserProcess.ts";
import { keepProcess } from "../browser/keepProcess.ts";
import { IpcMain } from "../ipc/ipcMain.ts";
import { awaitLoad } from "../navigation/awaitLoad.ts";
import { NavigationHistory } from "../navigation/navigationHistory.ts";
import { callPageTool } from "../scripting/pageTools.ts";
import { downloadUrl } from "../session/downloads.ts";
import { type Session, session } from "../session/session.ts";
import { Page } from "./chromiumPage.ts";
import { Debugger } from "./debugger.ts";
import { missingPageMembers } from "./missingPageMembers.ts";
import type { PageControl, PageHost } from "./pageHost.ts";
import type { WindowOpenHandler } from "./popups.ts";
import { WebFrameMain } from "./webFrameMain.ts";

/**
 * Each zoom level multiplies the factor by this: level 0 is 1, level 2 is 1.44.
 */
const ZOOM_STEP = 1.2;

type ZoomMode = ReturnType<ElectronWebContents["getZoomMode"]>;

const Base = emitterWith(missingPageMembers);

/**
 * Lets pageControl reach the private page. The weak keys do not keep a discarded object in memory.
 */
const pages = new WeakMap<WebContents, Page>();
/**
 * Holds strong references, so a page stays reachable by id until it emits "destroyed", even if no
 * caller keeps it.
 */
const alive = new Map<number, WebContents>();
const foreignPages = new WeakSet<WebContents>();
/**
 * Incremented before use, so ids start at 1 and are not reused after a page is gone.
 */
let lastId = 0;

export class WebContents extends Base {
  readonly #page: Page;
  readonly #id: number;
  readonly #ipc = new IpcMain();
  readonly #debugger: Debugger;
  readonly #history: NavigationHistory;

  constructor(options: PageOptions) {
    super();
    lastId += 1;
    this.#id = lastId;
    const { host, opened, webPreferences: preferences = {} } = options;
    // A session object in the preferences wins over a partition name, which is looked up only when
    // no session is given.
    this.#page = new Page(this, {
      host,
      preferences,
      opened: opened as Target | undefined,
      session:
        (preferences.session as unknown as Session) ?? session.fromPartition(preferences.partition ?? ""),
    });
    this.#debugger = new Debugger(this.#page);
    this.#history = new NavigationHistory(this.#page);
    pages.set(this, this.#page);
    alive.set(this.#id, this);
    if (options.isForeign) foreignPages.add(this);
    // Relies on the emit override below, which lets "destroyed" through although the page is
    // already closed by then.
    this.once("destroyed", () => alive.delete(this.#id));
  }

  /** Returns the page, or throws if it has been destroyed, as Electron's objects do. */
  get #live(): Page {
    if (this.#page.isClosed) throw new TypeError("Object has been destroyed");
    return this.#page;
  }

  isDestroyed(): boolean {
    return this.#page.isClosed;
  }

  /** Drops late events from Chromium once the page is destroyed. */
  override emit(name: string, ...parameters: unknown[]): boolean {
    // A dropped event returns false, the same as an event without listeners.
    return (!this.#page.isClosed || name === "destroyed") && super.emit(name, ...parameters);
  }

  get id(): number {
    // The getter is read for its check: it throws on a closed page, and otherwise its truthy
    // result lets the id through. The other getters of this form work alike.
    return this.#live && this.#id;
  }

  get session(): Session {
    return this.#live.session;
  }

  get mainFrame(): WebFrameMain {
    return this.#live.frames.main;
  }

  get ipc(): IpcMain {
    return this.#live && this.#ipc;
  }

  get debugger(): Debugger {
    return this.#live && this.#debugger;
  }

  get navigationHistory(): NavigationHistory {
    return this.#live && this.#history;
  }

  getURL(): string {
    return this.#live.navigation.url;
  }

  /** Returns the URL if the document has no title. */
  getTitle(): string {
    return this.#live.reports.title || this.getURL();
  }

  isLoading(): boolean {
    return this.#live.navigation.loading.isLoading;
  }

  isLoadingMainFrame(): boolean {
    return this.#live.navigation.loading.isLoadingMainFrame;
  }

  isCrashed(): boolean {
    return this.#live.isCrashed;
  }

  loadURL(url: string, options: LoadURLOptions = {}): Promise<void> {
    const page = this.#live;
    // The wait is set up before the navigation starts, so that it covers the load from its
    // beginning.
    const loaded = awaitLoad(this, url);
    // As in Electron, ignoring the promise does not cause an unhandled rejection.
    loaded.catch(() => {});
    if (page.isOpened) page.overrideUserAgent();
    page.navigation.load(url, options);
    return loaded;
  }

  downloadURL(url: string): void {
    // Only the page can read its blobs.
    if (url.startsWith("blob:")) void callPageTool(this.#live, this.mainFrame, "downloadBlob", url);
    else downloadUrl(this.session, url, this);
  }

  reload(): void {
    this.#live.navigation.reload(false);
  }

  reloadIgnoringCache(): void {
    this.#live.navigation.reload(true);
  }

  stop(): void {
    this.#live.devtools.sendAndForget("Page.stopLoading");
  }

  send(channel: string, ...parameters: unknown[]): void {
    this.#live.frames.main.send(channel, ...parameters);
  }

  /**
   * Being async, it reports a destroyed page as a rejection and not as a synchronous throw. The
   * page is checked again after the wait, since it may have closed in between.
   */
  async executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    await this.#settled();
    return this.#live.frames.main.executeJavaScript(code, userGesture);
  }

  async executeJavaScriptInIsolatedWorld(
    worldId: number,
    scripts: { code: string }[],
    userGesture = false,
  ): Promise<unknown> {
    await this.#settled();
    // Renamed because the parameter is also called scripts.
    const { scripts: runner, frames } = this.#live;
    const codes = scripts.map(({ code }) => code);
    return runner.runInWorld(frames.main, worldId, codes, userGesture);
  }

  /** Waits until the main frame has loaded, as Electron does before it executes a script. */
  async #settled(): Promise<void> {
    // A page without a URL has loaded nothing yet, so a script sent before the first loadURL stays
    // pending until that load stops.
    if (this.getURL() !== "" && !this.isLoadingMainFrame()) return;
    await keepProcess(new Promise<void>((resolve) => this.once("did-stop-loading", () => resolve())));
  }

  /**
   * Replaces any earlier handler. Popups asks it for each window.open: without a handler the popup
   * is allowed, and a handler that throws denies it.
   */
  setWindowOpenHandler(handler: WindowOpenHandler): void {
    this.#live.popups.handler = handler;
  }

  get backgroundThrottling(): boolean {
    return this.#live.backgroundThrottling;
  }

  set backgroundThrottling(allowed: boolean) {
    this.#live.backgroundThrottling = allowed;
    this.#live.appearance.wake();
  }

  setBackgroundThrottling(allowed: boolean): void {
    this.backgroundThrottling = allowed;
  }

  /**
   * True while at least one frame's latest media report is audible, so one silent frame does not
   * hide another's sound.
   */
  isCurrentlyAudible(): boolean {
    return this.#live.reports.isAudible;
  }

  get opener(): WebFrameMain | null {
    return this.#live.opener;
  }

  get userAgent(): string {
    return this.#live.userAgent;
  }

  set userAgent(userAgent: string) {
    this.#live.userAgent = userAgent;
  }

  getUserAgent(): string {
    return this.userAgent;
  }

  setUserAgent(userAgent: string): void {
    this.userAgent = userAgent;
  }

  getBackgroundThrottling(): boolean {
    return this.backgroundThrottling;
  }

  undo(): void {
    this.#live.edit("undo");
  }

  redo(): void {
    this.#live.edit("redo");
  }

  cut(): void {
    this.#live.edit("cut");
  }

  copy(): void {
    this.#live.edit("copy");
  }

  paste(): void {
    this.#live.edit("paste");
  }

  pasteAndMatchStyle(): void {
    this.#live.edit("pasteAndMatchStyle");
  }

  delete(): void {
    this.#live.edit("delete");
  }

  selectAll(): void {
    this.#live.edit("selectAll");
  }

  unselect(): void {
    this.#live.edit("unselect");
  }

  replaceMisspelling(text: string): void {
    this.#live.contextMenu.replaceMisspelling(text);
  }

  copyImageAt(x: number, y: number): void {
    void this.#live.contextMenu.copyImageAt(x, y);
  }

  showDefinitionForSelection(): void {
    void this.#live.contextMenu.showDefinition();
  }

  findInPage(text: string, options: FindInPageOptions = {}): number {
    return this.#live.finder.find(text, options);
  }

  /**
   * Only "keepSelection" passes true; the other action passes false.
   */
  stopFindInPage(action: "clearSelection" | "keepSelection"): void {
    this.#live.finder.stop(action === "keepSelection");
  }

  /**
   * The coordinates are ignored: this only opens the developer tools.
   */
  inspectElement(_x: number, _y: number): void {
    this.openDevTools();
  }

  openDevTools(_options?: { mode: string; activate?: boolean }): void {
    this.#live.showDevTools(true);
  }

  closeDevTools(): void {
    this.#live.showDevTools(false);
  }

  toggleDevTools(): void {
    this.#live.showDevTools(!this.isDevToolsOpened());
  }

  isDevToolsOpened(): boolean {
    return this.#live.hasDevTools;
  }

  /** No-op, because every screenshot repaints the page. Still throws if the page is destroyed. */
  invalidate(): void {
    this.#live;
  }

  focus(): void {
    this.#live.host.requestFocus();
  }

  isFocused(): boolean {
    return this.#live.host.isFocused();
  }

  /**
   * By default the page closes at once. With waitForBeforeUnload the page's beforeunload run takes
   * over, and this method returns without awaiting it.
   */
  close({ waitForBeforeUnload = false } = {}): void {
    const page = this.#live;
    if (waitForBeforeUnload) void page.runBeforeUnload();
    else page.close();
  }

  forcefullyCrashRenderer(): void {
    void this.#live.crash();
  }

  get zoomFactor(): number {
    return this.#live.appearance.zoomFactor;
  }

  set zoomFactor(factor: number) {
    // Written as a negation so that NaN is rejected along with 0 and negative numbers.
    if (!(factor > 0)) throw new Error("'zoomFactor' must be a double greater than 0.0");
    // Clamps to 0.25 through 5: a factor of 0.1 becomes 0.25, and 8 becomes 5.
    this.#live.appearance.zoomFactor = Math.min(5, Math.max(0.25, factor));
  }

  /**
   * Derived from the factor and not stored, so it shows the clamping. Setting level 10 asks for
   * about 6.19, is held at 5, and reads back as about 8.83.
   */
  get zoomLevel(): number {
    return Math.log(this.zoomFactor) / Math.log(ZOOM_STEP);
  }

  /**
   * Goes through the zoomFactor setter, so its limits apply, and a NaN level throws that setter's
   * error.
   */
  set zoomLevel(level: number) {
    this.zoomFactor = ZOOM_STEP ** level;
  }

  getZoomFactor(): number {
    return this.zoomFactor;
  }

  setZoomFactor(factor: number): void {
    this.zoomFactor = factor;
  }

  getZoomLevel(): number {
    return this.zoomLevel;
  }

  setZoomLevel(level: number): void {
    this.zoomLevel = level;
  }

  getZoomMode(): ZoomMode {
    return this.#live.appearance.isZoomIsolated ? "isolated" : "default";
  }

  setZoomMode(mode: ZoomMode): void {
    // Checked before the page is touched, so Electron's "manual" and "disabled" modes throw and
    // leave the current mode unchanged.
    if (mode !== "default" && mode !== "isolated")
      throw new Error(`The zoom mode "${mode}" is not part of the stand-in`);
    this.#live.appearance.isZoomIsolated = mode === "isolated";
  }
}

export interface PageOptions {
  readonly webPreferences?: WebPreferences;
  readonly host: PageHost;
  /** For a popup, the window's `options.webContents`: the existing target to adopt. */
  readonly opened?: unknown;
  /** True for another program's page, which `getAllWebContents` leaves out. */
  readonly isForeign?: boolean;
}

/** Emits 'web-contents-created' synchronously. The Chromium target is created asynchronously. */
export function createWebContents(options: PageOptions): WebContents {
  // The constructor has already registered the page, so listeners can find it with fromId during
  // the event.
  const contents = new WebContents(options);
  getApplication().webContentsCreated(contents);
  return contents;
}

/** Returns the page operations that the shell needs beyond Electron's API. */
export function pageControl(contents: WebContents): PageControl {
  // The constructor adds every instance, so the lookup succeeds. Unlike the class's own members,
  // it does not throw for a destroyed page.
  return pages.get(contents)!;
}

/** Lists every live page, foreign ones included. */
export const listPages = () => [...alive.values()];

/**
 * Set once at construction and never cleared, so the answer stays the same after the page is
 * destroyed.
 */
export const isForeignPage = (contents: WebContents) => foreignPages.has(contents);

export const webContents = {
  // Finds foreign pages too, unlike getAllWebContents. Gives undefined for an unknown id or a
  // destroyed page.
  fromId(id: number): WebContents | undefined {
    return alive.get(id);
  },
  // A disposed frame has no document, so it gives undefined and does not throw.
  fromFrame(frame: WebFrameMain): WebContents | undefined {
    return WebFrameMain.documentOf(frame)?.page.contents;
  },
  getAllWebContents(): WebContents[] {
    return listPages().filter((contents) => !isForeignPage(contents));
  },
  // Searches only the program's own pages, so the result is null while a foreign page has the
  // focus.
  getFocusedWebContents(): WebContents | null {
    return webContents.getAllWebContents().find((contents) => contents.isFocused()) ?? null;
  },
};
