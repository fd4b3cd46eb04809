import type { Protocol } from "devtools-protocol";
import { emitSafely } from "../shell/shellEvents.ts";
import { getApplication } from "./applicationHooks.ts";
import type { Page } from "./chromiumPage.ts";
import type { DevtoolsSession } from "./connection.ts";
import { BRIDGE_WORLD } from "./worldScripts.ts";

/** What a page shows and sees of its place on the screen: size, zoom, focus, visibility. */
export class Appearance {
  readonly #page: Page;
  #shownZoomFactor = 1;
  #emulated: Protocol.Emulation.SetEmulatedMediaRequest = {};
  #toldMedia = "";
  #isFocused = false;
  #isHidden = false;
  /** The scripts that tell new documents that they begin hidden, one for each world. */
  #marks: Promise<string>[] = [];

  constructor(page: Page) {
    this.#page = page;
  }

  /** The browser zooms by host: a page shares it with all pages of that host in its session. */
  get zoomFactor(): number {
    return this.#page.session.zoomFactors.get(this.#host) ?? 1;
  }

  set zoomFactor(factor: number) {
    const { zoomFactors, pages } = this.#page.session;
    zoomFactors.set(this.#host, factor);
    for (const page of pages) page.appearance.followZoom();
  }

  /** The page has come to another host, or somebody has zoomed this one. */
  followZoom(): void {
    if (this.zoomFactor !== this.#shownZoomFactor) this.#page.refresh();
  }

  get #host(): string {
    const { url } = this.#page.navigation;
    return URL.parse(url)?.hostname || url;
  }

  /** A page whose background throttling is off counts as visible wherever it is. */
  get visibilityState(): "visible" | "hidden" {
    const { host, backgroundThrottling } = this.#page;
    return host.isShown() || !backgroundThrottling ? "visible" : "hidden";
  }

  refresh(devtools: Pick<DevtoolsSession, "send" | "tell">): void {
    const { host } = this.#page;
    const bounds = host.getScreenBounds();
    const { size, scaleFactor } = getApplication().getDisplay(bounds);
    const { zoomFactor } = this;
    this.#shownZoomFactor = zoomFactor;
    devtools.tell("Emulation.setDeviceMetricsOverride", {
      // Zooming a page is the same as looking at a smaller one through a lens.
      width: Math.max(1, Math.round(bounds.width / zoomFactor)),
      height: Math.max(1, Math.round(bounds.height / zoomFactor)),
      deviceScaleFactor: scaleFactor * zoomFactor,
      screenWidth: size.width,
      screenHeight: size.height,
      // Chromium knows one display only, and refuses what lies beside it.
      positionX: Math.min(Math.max(0, bounds.x), size.width),
      positionY: Math.min(Math.max(0, bounds.y), size.height),
      mobile: false,
    });
    this.#tellTheme(devtools).catch(() => {});
    // A page is shown before it gets the focus, and loses the focus before it is hidden.
    if (this.visibilityState === "visible") this.#tellVisibility(devtools);
    this.#tellFocus(devtools);
    this.#tellVisibility(devtools);
  }

  async picture(): Promise<Buffer> {
    const { devtools } = this.#page;
    const { data } = await devtools.send("Page.captureScreenshot", { format: "png" });
    // The browser goes back to the size that it found, whatever was asked for meanwhile.
    this.#page.refresh();
    return Buffer.from(data, "base64");
  }

  /** What the application has emulated in this page by `debugger`, over what the system shows. */
  emulateMedia(emulated: Protocol.Emulation.SetEmulatedMediaRequest): Promise<void> {
    this.#emulated = emulated;
    this.#toldMedia = "";
    return this.#tellTheme(this.#page.devtools);
  }

  #tellTheme(devtools: Pick<DevtoolsSession, "send">): Promise<void> {
    const theme = getApplication().getTheme();
    const { media, features = [] } = this.#emulated;
    const own = {
      "prefers-color-scheme": theme.shouldUseDarkColors ? "dark" : "light",
      "prefers-contrast": theme.shouldUseHighContrastColors ? "more" : "no-preference",
      "forced-colors": theme.inForcedColorsMode ? "active" : "none",
      "prefers-reduced-transparency": theme.prefersReducedTransparency ? "reduce" : "no-preference",
      ...Object.fromEntries(features.filter(({ value }) => value).map(({ name, value }) => [name, value])),
    };
    const told = JSON.stringify([media, own]);
    if (told === this.#toldMedia) return Promise.resolve();
    this.#toldMedia = told;
    const all = Object.entries(own).map(([name, value]) => ({ name, value }));
    return devtools.send("Emulation.setEmulatedMedia", { media, features: all });
  }

  #tellFocus(devtools: Pick<DevtoolsSession, "tell">): void {
    const isFocused = this.#page.host.isFocused();
    if (isFocused === this.#isFocused) return;
    this.#isFocused = isFocused;
    devtools.tell("Emulation.setFocusEmulationEnabled", { enabled: isFocused });
    emitSafely(this.#page.contents, isFocused ? "focus" : "blur");
  }

  #tellVisibility(devtools: Pick<DevtoolsSession, "send" | "tell">): void {
    const isHidden = this.visibilityState === "hidden";
    if (isHidden === this.#isHidden) return;
    this.#isHidden = isHidden;

    const name = JSON.stringify(this.#page.worlds.settings.visibility);
    for (const executionContextId of this.#page.frames.pageContexts()) {
      devtools.tell("Runtime.callFunctionOn", {
        executionContextId,
        functionDeclaration: `function (detail) {
          document.dispatchEvent(new CustomEvent(${name}, { detail }));
          document.dispatchEvent(new Event("visibilitychange", { bubbles: true }));
        }`,
        arguments: [{ value: isHidden }],
      });
    }

    for (const mark of this.#marks.splice(0)) {
      const remove = (identifier: string) =>
        devtools.tell("Page.removeScriptToEvaluateOnNewDocument", { identifier });
      mark.then(remove, () => {});
    }
    if (isHidden) this.#marks = [undefined, BRIDGE_WORLD].map((world) => this.#mark(devtools, world));
    for (const mark of this.#marks) mark.catch(() => {});
  }

  async #mark(devtools: Pick<DevtoolsSession, "send">, worldName: string | undefined): Promise<string> {
    const source = `globalThis[${JSON.stringify(this.#page.worlds.settings.visibility)}] = true`;
    const { identifier } = await devtools.send("Page.addScriptToEvaluateOnNewDocument", {
      source,
      worldName,
    });
    return identifier;
  }
}
