import type { Protocol } from "devtools-protocol";
import { emitSafely } from "../../shell/shellEvents.ts";
import { getApplication } from "../applicationHooks.ts";
import type { DevtoolsSession } from "../browser/connection.ts";
import { BRIDGE_WORLD } from "../scripting/worldScripts.ts";
import type { Page } from "./chromiumPage.ts";

/** Emulates a page's size, zoom, theme, focus and visibility to match its host. */
export class Appearance {
  readonly #page: Page;
  #shownZoomFactor = 1;
  #isolatedZoomFactor: number | undefined;
  #emulated: Protocol.Emulation.SetEmulatedMediaRequest = {};
  #sentMedia = "";
  #isFocused = false;
  #wasShown = true;
  #isDrawing = true;
  #isHidden = false;
  /** Ids of the scripts that make new documents start hidden, one per world. */
  #hiddenMarkers: Promise<string>[] = [];
  /** The screenshots that are being taken. */
  readonly #captures = new Set<symbol>();

  constructor(page: Page) {
    this.#page = page;
  }

  /**
   * Zoom is per host name, as in Chromium: all pages on a host in one session share it, unless their zoom mode
   * is "isolated".
   */
  get zoomFactor(): number {
    return this.#isolatedZoomFactor ?? this.#page.session.zoomFactors.get(this.#host) ?? 1;
  }

  set zoomFactor(factor: number) {
    if (this.isZoomIsolated) {
      this.#isolatedZoomFactor = factor;
      this.followZoom();
      return;
    }
    const { zoomFactors, pages } = this.#page.session;
    zoomFactors.set(this.#host, factor);
    for (const page of pages) page.appearance.followZoom();
  }

  get isZoomIsolated(): boolean {
    return this.#isolatedZoomFactor !== undefined;
  }

  set isZoomIsolated(isIsolated: boolean) {
    this.#isolatedZoomFactor = isIsolated ? this.zoomFactor : undefined;
    this.followZoom();
  }

  /** Applies the host's zoom factor. Called after a navigation and when any page in the session zooms. */
  followZoom(): void {
    if (this.zoomFactor !== this.#shownZoomFactor) this.#page.refresh();
  }

  get #host(): string {
    const { url } = this.#page.navigation;
    return URL.parse(url)?.hostname || url;
  }

  /**
   * As in Electron, a page whose background throttling is off when it leaves the screen stays visible until it leaves
   * the screen again, even if throttling is turned on in the meantime.
   */
  get visibilityState(): "visible" | "hidden" {
    const { host, backgroundThrottling } = this.#page;
    const isShown = host.isShown();
    if (isShown) this.#isDrawing = true;
    else if (this.#wasShown && backgroundThrottling) this.#isDrawing = false;
    this.#wasShown = isShown;
    return this.#isDrawing ? "visible" : "hidden";
  }

  /** Makes a hidden page visible. Any change of its background throttling does that in Electron. */
  wake(): void {
    if (this.visibilityState === "visible") return;
    this.#isDrawing = true;
    this.#page.refresh();
  }

  refresh(devtools: Pick<DevtoolsSession, "send" | "sendAndForget">): void {
    // A screenshot restores the size that the page had before, so a new size waits until it has been taken.
    if (this.#captures.size === 0) this.#syncSize(devtools);
    this.#syncTheme(devtools).catch(() => {});
    // A page becomes visible before it gains focus, and loses focus before it is hidden.
    if (this.visibilityState === "visible") this.#syncVisibility(devtools);
    this.#syncFocus(devtools);
    this.#syncVisibility(devtools);
  }

  #syncSize(devtools: Pick<DevtoolsSession, "sendAndForget">): void {
    const { host } = this.#page;
    const bounds = host.getScreenBounds();
    const { size, scaleFactor } = getApplication().getDisplay(bounds);
    const { zoomFactor } = this;
    this.#shownZoomFactor = zoomFactor;
    devtools.sendAndForget("Emulation.setDeviceMetricsOverride", {
      // Zoom is emulated as a smaller viewport with a higher device scale factor.
      width: Math.max(1, Math.round(bounds.width / zoomFactor)),
      height: Math.max(1, Math.round(bounds.height / zoomFactor)),
      deviceScaleFactor: scaleFactor * zoomFactor,
      screenWidth: size.width,
      screenHeight: size.height,
      // Chromium emulates a single screen and rejects positions outside it.
      positionX: Math.min(Math.max(0, bounds.x), size.width),
      positionY: Math.min(Math.max(0, bounds.y), size.height),
      mobile: false,
    });
  }

  async picture(): Promise<Buffer> {
    const { devtools } = this.#page;
    const capture = Symbol();
    this.#captures.add(capture);
    try {
      const { data } = await devtools.send("Page.captureScreenshot", { format: "png" });
      return Buffer.from(data, "base64");
    } finally {
      this.#captures.delete(capture);
      this.#page.refresh();
    }
  }

  /** Call when the renderer has crashed. Its screenshots never finish. */
  forgetCaptures(): void {
    this.#captures.clear();
  }

  /** Applies an `Emulation.setEmulatedMedia` sent through `webContents.debugger` on top of the OS theme. */
  emulateMedia(emulated: Protocol.Emulation.SetEmulatedMediaRequest): Promise<void> {
    this.#emulated = emulated;
    this.#sentMedia = "";
    return this.#syncTheme(this.#page.devtools);
  }

  #syncTheme(devtools: Pick<DevtoolsSession, "send">): Promise<void> {
    const theme = getApplication().getTheme();
    const { media, features = [] } = this.#emulated;
    const own = {
      "prefers-color-scheme": theme.shouldUseDarkColors ? "dark" : "light",
      "prefers-contrast": theme.shouldUseHighContrastColors ? "more" : "no-preference",
      "forced-colors": theme.inForcedColorsMode ? "active" : "none",
      "prefers-reduced-transparency": theme.prefersReducedTransparency ? "reduce" : "no-preference",
      ...Object.fromEntries(features.filter(({ value }) => value).map(({ name, value }) => [name, value])),
    };
    const serialized = JSON.stringify([media, own]);
    if (serialized === this.#sentMedia) return Promise.resolve();
    this.#sentMedia = serialized;
    const all = Object.entries(own).map(([name, value]) => ({ name, value }));
    return devtools.send("Emulation.setEmulatedMedia", { media, features: all });
  }

  #syncFocus(devtools: Pick<DevtoolsSession, "sendAndForget">): void {
    const isFocused = this.#page.host.isFocused();
    if (isFocused === this.#isFocused) return;
    this.#isFocused = isFocused;
    devtools.sendAndForget("Emulation.setFocusEmulationEnabled", { enabled: isFocused });
    emitSafely(this.#page.contents, isFocused ? "focus" : "blur");
  }

  /** Also called for each new document, which may have been created just before the visibility changed. */
  sendVisibility(devtools: Pick<DevtoolsSession, "sendAndForget">, executionContextId: number): void {
    const name = JSON.stringify(this.#page.worlds.settings.visibility);
    devtools.sendAndForget("Runtime.callFunctionOn", {
      executionContextId,
      // In a microtask, because the page dispatches no events while it waits in `window.open`.
      functionDeclaration: `function (detail) {
        Promise.resolve().then(() => {
          if (document.hidden === detail) return;
          document.dispatchEvent(new CustomEvent(${name}, { detail }));
          document.dispatchEvent(new Event("visibilitychange", { bubbles: true }));
        });
      }`,
      arguments: [{ value: this.#isHidden }],
    });
  }

  #syncVisibility(devtools: Pick<DevtoolsSession, "send" | "sendAndForget">): void {
    const isHidden = this.visibilityState === "hidden";
    if (isHidden === this.#isHidden) return;
    this.#isHidden = isHidden;

    for (const contextId of this.#page.frames.pageContexts()) this.sendVisibility(devtools, contextId);

    for (const marker of this.#hiddenMarkers.splice(0)) {
      const remove = (identifier: string) =>
        devtools.sendAndForget("Page.removeScriptToEvaluateOnNewDocument", { identifier });
      marker.then(remove, () => {});
    }
    if (isHidden)
      this.#hiddenMarkers = [undefined, BRIDGE_WORLD].map((world) => this.#addHiddenMarker(devtools, world));
    for (const marker of this.#hiddenMarkers) marker.catch(() => {});
  }

  async #addHiddenMarker(
    devtools: Pick<DevtoolsSession, "send">,
    worldName: string | undefined,
  ): Promise<string> {
    const source = `globalThis[${JSON.stringify(this.#page.worlds.settings.visibility)}] = true`;
    const { identifier } = await devtools.send("Page.addScriptToEvaluateOnNewDocument", {
      source,
      worldName,
    });
    return identifier;
  }
}
