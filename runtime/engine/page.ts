import type { Protocol } from "devtools-protocol";
import type { WebPreferences } from "electron";
import { emitSafely, emitVetoable } from "../shell/events.ts";
import { getApplication } from "./application.ts";
import type { Target } from "./browserProcess.ts";
import { Channels } from "./channels.ts";
import type { DevtoolsSession } from "./connection.ts";
import { FrameTree } from "./frames.ts";
import { Input } from "./input.ts";
import { Navigation } from "./navigation.ts";
import type { PageControl, PageHost, PageInput } from "./pageHost.ts";
import { Popups } from "./popups.ts";
import { Scripts } from "./scripts.ts";
import type { Session } from "./session.ts";
import type { WebContents } from "./webContents.ts";
import type { WebFrameMain } from "./webFrameMain.ts";
import {
  BRIDGE_WORLD,
  composeBridgeWorld,
  composePageWorld,
  createWorldSettings,
  loadWorldScripts,
} from "./worlds.ts";

let lastProcessId = 0;

/** What stands behind a `WebContents`: a target in the browser, from its creation until it is closed. */
export class Page implements PageControl {
  readonly contents: WebContents;
  readonly session: Session;
  readonly host: PageHost;
  readonly preferences: WebPreferences;
  readonly worldSettings = createWorldSettings();
  processId = 0;
  readonly frames: FrameTree;
  readonly navigation = new Navigation(this);
  readonly channels = new Channels(this);
  readonly scripts = new Scripts(this);
  readonly popups = new Popups(this);
  readonly #input = new Input(this);
  #unloading: PromiseWithResolvers<boolean> | undefined;
  readonly #target = Promise.withResolvers<Target>();
  title = "";
  zoomFactor = 1;
  isCrashed = false;
  isClosed = false;

  /** Commands keep their order, those given before the page exists included. */
  readonly devtools: Pick<DevtoolsSession, "send" | "tell"> = {
    send: async (command, ...parameters) => {
      const { devtools } = await this.#target.promise;
      return devtools.send(command, ...parameters);
    },
    tell: (command, ...parameters) => {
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
    this.#enterProcess();
    this.frames = new FrameTree(this);
    this.#open(options.opened).catch((error) => {
      this.#target.reject(error);
      // No page can be shown without the browser, and nobody waits for this promise.
      queueMicrotask(() => {
        throw error;
      });
    });
    this.#target.promise.catch(() => {});
  }

  get visibilityState(): "visible" | "hidden" {
    return this.host.isShown() ? "visible" : "hidden";
  }

  /** Whether a bridge script will run in this document, so that messages to it can wait. */
  expectsBridge(frame: WebFrameMain): boolean {
    return this.preferences.preload !== undefined && frame === this.frames.main && frame.url !== "";
  }

  /** Brings the page in line with its host: size, focus, visibility. */
  refresh(): void {
    if (!this.isClosed) this.#fit(this.devtools);
  }

  #fit(devtools: Pick<DevtoolsSession, "tell">): void {
    const bounds = this.host.getScreenBounds();
    const { x, y, width, height } = bounds;
    const screen = getApplication().getDisplaySize(bounds);
    devtools.tell("Emulation.setDeviceMetricsOverride", {
      // Zooming a page is the same as looking at a smaller one through a lens.
      width: Math.max(1, Math.round(width / this.zoomFactor)),
      height: Math.max(1, Math.round(height / this.zoomFactor)),
      deviceScaleFactor: this.zoomFactor,
      screenWidth: screen.width,
      screenHeight: screen.height,
      // Chromium knows one display only, and refuses what lies beside it.
      positionX: Math.min(Math.max(0, x), screen.width),
      positionY: Math.min(Math.max(0, y), screen.height),
      mobile: false,
    });
    devtools.tell("Emulation.setFocusEmulationEnabled", { enabled: this.host.isFocused() });
  }

  titleChanged({ title, url }: Protocol.Target.TargetInfo): void {
    // A document without a title is shown by its address.
    if (title === this.title || title === "" || url.endsWith(title)) return;
    this.title = title;
    emitSafely(this.contents, "page-title-updated", {}, title, true);
  }

  crashed(status: string, exitCode: number): void {
    this.isCrashed = true;
    this.#enterProcess();
    this.frames.reset();
    this.navigation.reset();
    emitSafely(this.contents, "render-process-gone", {}, { reason: status, exitCode });
  }

  async picture(): Promise<Buffer> {
    const { data } = await this.devtools.send("Page.captureScreenshot", { format: "png" });
    return Buffer.from(data, "base64");
  }

  input(event: PageInput): Promise<void> {
    return this.#input.send(event);
  }

  /** Runs the page's unload handlers; the page is gone afterwards unless they refuse. */
  async askToUnload(): Promise<boolean> {
    if (this.isClosed) return true;
    // Without a person's touch Chromium does not ask a page whether it may close. Electron always asks.
    await this.devtools.send("Runtime.evaluate", { expression: "0", userGesture: true }).catch(() => {});
    this.#unloading = Promise.withResolvers();
    this.devtools.tell("Page.close");
    return this.#unloading.promise;
  }

  /** Closes the page without asking it; 'destroyed' follows when it is gone. */
  close(): void {
    void this.#target.promise.then(({ id, browser }) => {
      browser.devtools.tell("Target.closeTarget", { targetId: id });
    });
  }

  destroy(): void {
    if (this.isClosed) return;
    this.close();
    this.closed();
  }

  /** The page is no more, whoever closed it. */
  closed(): void {
    if (this.isClosed) return;
    this.isClosed = true;
    this.frames.reset();
    this.#unloading?.resolve(true);
    emitSafely(this.contents, "destroyed");
  }

  #enterProcess(): void {
    lastProcessId += 1;
    this.processId = lastProcessId;
  }

  async #open(opened: Target | undefined): Promise<void> {
    const { browser, id } = await this.session.openContext();
    const scripts = await loadWorldScripts();
    const target = opened ?? (await browser.createTarget(id));
    const { devtools } = target;

    this.frames.open(target.id);
    browser.claimFrame(target.id, this);
    devtools.watch("Page.frameAttached", ({ frameId }) => browser.claimFrame(frameId, this));
    devtools.on("Page.frameAttached", ({ frameId, parentFrameId }) =>
      this.frames.attach(frameId, parentFrameId),
    );
    devtools.on("Page.frameDetached", ({ frameId }) => {
      browser.releaseFrame(frameId);
      this.frames.detach(frameId);
    });
    this.navigation.follow(devtools);
    this.#followScripts(devtools);

    devtools.on("Page.javascriptDialogOpening", (dialog) => this.#answerDialog(dialog));

    devtools.tell("Page.enable");
    devtools.tell("Runtime.enable");
    devtools.tell("Network.enable", { maxTotalBufferSize: 0, maxResourceBufferSize: 0 });
    devtools.tell("Page.addScriptToEvaluateOnNewDocument", {
      source: composePageWorld(scripts, this.worldSettings),
    });
    const { preload } = this.preferences;
    if (preload !== undefined) {
      devtools.tell("Runtime.addBinding", {
        name: this.worldSettings.binding,
        executionContextName: BRIDGE_WORLD,
      });
      devtools.tell("Page.addScriptToEvaluateOnNewDocument", {
        source: composeBridgeWorld(scripts, this.worldSettings, { ...this.preferences, preload }),
        worldName: BRIDGE_WORLD,
      });
    }
    this.#fit(devtools);
    target.resume();
    this.#target.resolve(target);
  }

  #answerDialog({ type }: Protocol.Page.JavascriptDialogOpeningEvent): void {
    let accept = type === "alert";
    if (type === "beforeunload") {
      // Whoever prevents the prevention lets the page go.
      accept = emitVetoable(this.contents, "will-prevent-unload");
      if (!accept) this.#unloading?.resolve(false);
    }
    this.devtools.tell("Page.handleJavaScriptDialog", { accept });
  }

  #followScripts(devtools: DevtoolsSession): void {
    devtools.on("Runtime.executionContextCreated", ({ context }) => {
      const { id, world, frameId } = this.frames.addContext(context);
      const frame = this.frames.find(frameId);
      if (frame && world === "bridge") this.channels.open(frame, id);
    });
    devtools.on("Runtime.executionContextDestroyed", ({ executionContextId }) =>
      this.frames.removeContext(executionContextId),
    );
    devtools.on("Runtime.executionContextsCleared", () => this.frames.removeAllContexts());
    devtools.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
      const frame = this.frames.frameOfContext(executionContextId);
      if (frame && name === this.worldSettings.binding) this.channels.receive(frame, payload);
    });
  }
}
