import type { WebPreferences } from "electron";
import { isApplicationRun } from "../../settings.ts";
import { emitSafely } from "../../shell/shellEvents.ts";
import type { Target } from "../browser/browserProcess.ts";
import { type DevtoolsSession, ProtocolError } from "../browser/connection.ts";
import { keepProcess } from "../browser/keepProcess.ts";
import { Input } from "../input/input.ts";
import { Channels } from "../ipc/channels.ts";
import { SyncRequestHandler } from "../ipc/syncRequestHandler.ts";
import { Navigation } from "../navigation/navigation.ts";
import { isOnline, onOnlineChanged } from "../network/netState.ts";
import { PageWorlds } from "../scripting/pageWorlds.ts";
import { Scripts } from "../scripting/scripts.ts";
import { loadWorldScripts, type WorldScripts } from "../scripting/worldScripts.ts";
import { Permissions } from "../session/permissions.ts";
import type { Session } from "../session/session.ts";
import { Appearance } from "./appearance.ts";
import { followConsole } from "./console.ts";
import { ContextMenu } from "./contextMenu.ts";
import { Dialogs } from "./dialogs.ts";
import { Finder } from "./finder.ts";
import { FrameTree } from "./frames.ts";
import { watchHeartbeat } from "./heartbeat.ts";
import type { PageControl, PageHost, PageInput } from "./pageHost.ts";
import { Popups } from "./popups.ts";
import { Reports } from "./reports.ts";
import type { WebContents } from "./webContents.ts";
import type { WebFrameMain } from "./webFrameMain.ts";

let lastProcessId = 0;

/** The implementation behind a `WebContents`. Owns one DevTools page target from creation to close. */
export class Page implements PageControl {
  readonly contents: WebContents;
  readonly session: Session;
  readonly host: PageHost;
  readonly preferences: WebPreferences;
  /** True for a popup, whose initial document has its opener's origin. */
  readonly isOpened: boolean;
  readonly worlds = new PageWorlds(this);
  processId = 0;
  readonly frames: FrameTree;
  readonly navigation = new Navigation(this);
  readonly channels = new Channels(this);
  readonly scripts = new Scripts(this);
  readonly popups = new Popups(this);
  readonly appearance = new Appearance(this);
  readonly dialogs = new Dialogs(this);
  readonly syncRequests = new SyncRequestHandler(this);
  readonly reports = new Reports(this);
  readonly permissions = new Permissions(this);
  readonly contextMenu = new ContextMenu(this);
  readonly finder = new Finder(this);
  readonly #input = new Input(this);
  readonly #opened: Target | undefined;
  #isStarted = false;
  /** In Electron, a page has no renderer process before its first load. */
  #hasRenderer: boolean;
  readonly #stopWatching: (() => void)[] = [];
  readonly #target = Promise.withResolvers<Target>();
  readonly opener: WebFrameMain | null;
  backgroundThrottling: boolean;
  hasDevTools = false;
  hasDebugger = false;
  #userAgent: string | undefined;
  #overridesUserAgent = false;
  isCrashed = false;
  isClosed = false;

  /** Sends commands in order, queueing them until the target is ready. */
  readonly devtools: Pick<DevtoolsSession, "send" | "sendAndForget"> = {
    send: async (command, ...parameters) => {
      this.#start();
      const { devtools } = await keepProcess(this.#target.promise);
      return devtools.send(command, ...parameters);
    },
    sendAndForget: (command, ...parameters) => {
      this.devtools.send(command, ...parameters).catch(() => {});
    },
  };

  constructor(
    contents: WebContents,
    options: { session: Session; host: PageHost; preferences: WebPreferences; opened?: Target },
  ) {
    this.contents = contents;
    this.session = options.session;
    this.host = options.host;
    this.preferences = options.preferences;
    this.opener = options.opened?.opener ?? null;
    this.isOpened = options.opened !== undefined;
    this.#hasRenderer = this.isOpened;
    this.backgroundThrottling = options.preferences.backgroundThrottling ?? true;
    this.session.pages.add(this);
    this.#enterProcess();
    this.frames = new FrameTree(this);
    this.#opened = options.opened;
    // Unit tests start the target lazily, because many need a window or view but never use its page.
    if (isApplicationRun() || this.isOpened) this.#start();
    this.#target.promise.catch(() => {});
  }

  /** Resolves when the target is set up. No document loads before then. */
  get isReady(): Promise<Target> {
    return this.#target.promise;
  }

  /** True if the page has a live renderer that can run scripts. */
  get hasScripts(): boolean {
    return this.#isStarted && !this.isCrashed && !this.isClosed;
  }

  /** True if a bridge script will run in the frame's document, so messages to it should be queued. */
  expectsBridge(frame: WebFrameMain): boolean {
    return this.preferences.preload !== undefined && this.#hasDocument && frame === this.frames.main;
  }

  /** A popup starts with an empty document, which its opener can fill. */
  get #hasDocument(): boolean {
    return this.isOpened || this.navigation.url !== "";
  }

  /** Applies the host's current size, focus and visibility to the page. */
  refresh(): void {
    if (this.#isStarted && !this.isClosed) this.appearance.refresh(this.devtools);
  }

  picture(): Promise<Buffer> {
    return this.appearance.picture();
  }

  input(event: PageInput): Promise<void> {
    return this.#input.send(event);
  }

  async runBeforeUnload(): Promise<boolean> {
    if (!this.#hasDocument) {
      this.destroy();
      return true;
    }
    // Closing a popup during its set-up would leave the renderer paused that it shares with its opener.
    await this.#target.promise.catch(() => {});
    return this.dialogs.runBeforeUnload();
  }

  /**
   * Crashes the renderer process, even if it hangs. Chromium refuses while a navigation is pending, so cancel
   * that first. It would end with the process anyway.
   */
  async crash(): Promise<void> {
    const { processId } = this;
    let isRefused = this.#hasRenderer;
    while (isRefused && this.processId === processId && !this.isClosed) {
      this.devtools.sendAndForget("Page.stopLoading");
      const answer = this.devtools.send("Page.crash");
      isRefused = await answer.then(
        () => false,
        ({ message }) => message.includes("pending navigations"),
      );
    }
  }

  crashed(status: string, exitCode: number): void {
    if (this.isClosed || !this.#hasRenderer) return;
    this.isCrashed = true;
    this.#enterProcess();
    this.frames.reset();
    this.navigation.reset();
    // Otherwise Chromium could continue the abandoned load, and ignore a new one of the same URL.
    this.devtools.sendAndForget("Page.stopLoading");
    this.reports.reset();
    this.appearance.forgetCaptures();
    emitSafely(this.contents, "render-process-gone", {}, { reason: status, exitCode });
  }

  /** Runs an editing command such as "copy" or "undo". */
  edit(command: string): void {
    this.devtools.sendAndForget("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: [command] });
  }

  get userAgent(): string {
    return this.#userAgent ?? this.session.getUserAgent();
  }

  set userAgent(userAgent: string) {
    this.#userAgent = userAgent;
    if (this.#overridesUserAgent) this.overrideUserAgent();
  }

  /** Called by `loadURL`. A popup's other navigations use `app.userAgentFallback`, as in Electron. */
  overrideUserAgent(devtools = this.devtools): void {
    this.#overridesUserAgent = true;
    const { userAgent } = this;
    if (userAgent) devtools.sendAndForget("Emulation.setUserAgentOverride", { userAgent });
  }

  /** Only tracks the state and emits the events. No DevTools window is opened. */
  showDevTools(shown: boolean): void {
    if (shown === this.hasDevTools) return;
    this.hasDevTools = shown;
    emitSafely(this.contents, shown ? "devtools-opened" : "devtools-closed");
  }

  /**
   * Destroys the page in the next task. In Electron 'pagehide' handlers then race the end of their process;
   * here they always lose, except in a blank popup, whose process goes on with its opener.
   */
  close(): void {
    setImmediate(() => this.destroy());
  }

  destroy(): void {
    if (this.isClosed) return;
    if (this.#isStarted) this.#closeTarget().catch(() => {});
    this.closed();
  }

  async #closeTarget(): Promise<void> {
    const { id, browser, devtools } = await this.#target.promise;
    const isBlankPopup = this.isOpened && ["", "about:blank"].includes(this.navigation.url);
    if (!isBlankPopup) {
      devtools.sendAndForget("Emulation.setScriptExecutionDisabled", { value: true });
    }
    await browser.closeTarget(id);
  }

  /** Cleans up and emits 'destroyed'. Called when the page is gone, whatever closed it. */
  closed(): void {
    if (this.isClosed) return;
    this.isClosed = true;
    this.session.pages.delete(this);
    this.session.keepBrowser();
    for (const stop of this.#stopWatching) stop();
    this.frames.dispose();
    this.dialogs.settle();
    emitSafely(this.contents, "destroyed");
  }

  #start(): void {
    if (this.#isStarted) return;
    this.#isStarted = true;
    this.#open(this.#opened).catch((error) => {
      this.#target.reject(error);
      // The page or Chromium was closed during set-up.
      if (error instanceof ProtocolError) return;
      // Any other failure is fatal. Nothing awaits this promise, so rethrow as an uncaught exception.
      queueMicrotask(() => {
        throw error;
      });
    });
  }

  #connect(online: boolean): void {
    this.devtools.sendAndForget("Network.emulateNetworkConditions", {
      offline: !online,
      latency: 0,
      downloadThroughput: -1,
      uploadThroughput: -1,
    });
  }

  #enterProcess(): void {
    lastProcessId += 1;
    this.processId = lastProcessId;
  }

  async #open(opened: Target | undefined): Promise<void> {
    const { browser, id } = await this.session.openContext();
    const scripts = await loadWorldScripts();
    let target = opened ?? (await browser.createTarget(id));
    while (!this.isClosed && !(await this.#setUp(target, scripts)) && !opened) {
      target.devtools.mute();
      browser.releaseFrame(target.id);
      browser.closeTarget(target.id);
      target = await browser.createTarget(id);
    }
    if (this.isClosed) {
      // A popup that is still paused blocks the renderer that it shares with its opener.
      target.devtools.sendAndForget("Runtime.runIfWaitingForDebugger");
    } else if (opened && this.preferences.preload !== undefined) {
      await this.channels.untilWorldsJoined();
    }
    this.#hasRenderer = true;
    // If the page has been closed, `#closeTarget` is waiting for the target in order to close it.
    this.#target.resolve(target);
    if (this.isClosed) return;
    this.#stopWatching.push(
      watchHeartbeat(this),
      onOnlineChanged((online) => this.#connect(online)),
    );
    if (!isOnline()) this.#connect(false);
  }

  /**
   * Resolves to false if the renderer process crashed meanwhile, which can be shared with other pages. Chromium
   * would not answer the commands before the next load, and not apply them to that load's document.
   */
  async #setUp({ id, browser, devtools, crashed }: Target, scripts: WorldScripts): Promise<boolean> {
    this.#stopWatching.push(() => devtools.mute());
    this.frames.open(id);
    browser.claimFrame(id, this);
    devtools.watch("Page.frameAttached", ({ frameId }) => browser.claimFrame(frameId, this));
    devtools.on("Page.frameAttached", ({ frameId, parentFrameId }) =>
      this.frames.attach(frameId, parentFrameId),
    );
    devtools.on("Page.frameDetached", ({ frameId }) => {
      browser.releaseFrame(frameId);
      this.frames.detach(frameId);
      this.reports.forget(frameId);
      this.navigation.forget(frameId);
    });
    devtools.on("Inspector.targetReloadedAfterCrash", () => {
      this.isCrashed = false;
    });
    this.navigation.follow(devtools);
    this.dialogs.follow(devtools);
    followConsole(this, devtools);

    devtools.sendAndForget("Page.enable");
    devtools.sendAndForget("Runtime.enable");
    devtools.sendAndForget("Network.enable", { maxTotalBufferSize: 0, maxResourceBufferSize: 0 });
    this.worlds.install(devtools, scripts);
    if (!this.isOpened) this.overrideUserAgent(devtools);
    this.appearance.refresh(devtools);
    // Await the response: a navigation may swap renderers, and the new one inherits only the commands that
    // the old one acknowledged.
    const ready = devtools.send("Runtime.runIfWaitingForDebugger");
    return Promise.race([ready.then(() => true), crashed.then(() => false)]);
  }
}
