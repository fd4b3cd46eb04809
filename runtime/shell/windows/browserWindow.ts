/*
 * Adds a web page to `BaseWindow`, as a view that fills the role of the content view. The
 * constructor creates the page, ties its events to the window, announces the window on `app` and
 * only then applies `fullscreen` and `show`. From then on the page drives the window: its title is
 * copied, its destruction destroys the window, and its first picture can lead to 'ready-to-show'.
 * The static lookups narrow those of `BaseWindow` to windows of this class.
 */
import { pathToFileURL } from "node:url";
import type {
  BrowserWindowConstructorOptions,
  WebContents as ElectronWebContents,
  LoadURLOptions,
} from "electron";
import { pageControl, type WebContents } from "../../engine/pages/webContents.ts";
import { appEvents } from "../application/appEvents.ts";
import { emitSafely, emitVetoable, type ShellEvent } from "../shellEvents.ts";
import { unbuilt } from "../unbuilt.ts";
import { BaseWindow } from "./baseWindow.ts";
import { openWindows } from "./desktop.ts";
import { type NativeWindow, nativeWindow } from "./nativeWindow.ts";
import { viewNode, WebContentsView } from "./view.ts";
import { getOwnerWindow } from "./viewNode.ts";

/** Events that a window re-emits from its own `webContents`. */
const FORWARDED_EVENTS = ["responsive", "unresponsive"];

export class BrowserWindow extends BaseWindow {
  readonly #contents: WebContents;

  static override getAllWindows(): BrowserWindow[] {
    return BaseWindow.getAllWindows().filter((window) => window instanceof BrowserWindow);
  }

  static override getFocusedWindow(): BrowserWindow | null {
    const window = BaseWindow.getFocusedWindow();
    // A plain `BaseWindow` can have the focus as well, and then the result is null.
    return window instanceof BrowserWindow ? window : null;
  }

  static override fromId(id: number): BrowserWindow | null {
    const window = BaseWindow.fromId(id);
    return window instanceof BrowserWindow ? window : null;
  }

  /** Returns the window of a page that is its own or in an embedded view. */
  static fromWebContents(contents: ElectronWebContents): BrowserWindow | null {
    const owner = getOwnerWindow(contents as never);
    // Searching the open windows means that an owner that has already been removed from the list
    // gives null, as does a page without an owner.
    const window = openWindows().find((open) => open === owner)?.handle;
    return window instanceof BrowserWindow ? window : null;
  }

  static readonly fromBrowserView = unbuilt("BrowserWindow", ["fromBrowserView"]).fromBrowserView;

  constructor(options: BrowserWindowConstructorOptions = {}) {
    super(options);
    const { webPreferences } = options;
    // An existing page can be handed over to be shown in this window. The public options type does
    // not include it, hence the cast.
    const { webContents: opened } = options as { webContents?: ElectronWebContents };
    // Registered first, so that the `app` events fire before the window's other listeners run.
    for (const event of ["focus", "blur"]) {
      this.on(event, () => emitVetoable(appEvents, `browser-window-${event}`, this));
    }
    const view = new WebContentsView({ webPreferences, webContents: opened });
    this.#contents = viewNode(view).contents!;
    // Transparent, so that the window's background colour shows through.
    view.setBackgroundColor("#00000000");
    this.setContentView(view);
    this.#followPage(nativeWindow(this));
    // Listeners find a window with its page and event handlers in place, but `show` and
    // `fullscreen` have not been applied yet, so they can still add listeners for what those
    // cause.
    emitVetoable(appEvents, "browser-window-created", this);
    this.applyInitialState(options);
  }

  #followPage(native: NativeWindow): void {
    const contents = this.#contents;
    // Uses `destroy` and not `close`, so a page that closes itself does not cause a 'close' event
    // on the window.
    contents.once("destroyed", () => native.destroy());
    for (const event of FORWARDED_EVENTS) contents.on(event, () => emitSafely(this, event));
    contents.on("page-title-updated", (event: ShellEvent, title: string, explicitSet: boolean) => {
      emitSafely(this, "page-title-updated", event, title, explicitSet);
      // The window's listeners run first and share the page's event object, so they can keep the
      // old title with `preventDefault()`. They may also have closed the window, hence the second
      // check.
      if (!event.defaultPrevented && !native.isClosed) native.looks.title = title;
    });
    contents.once("dom-ready", async () => {
      // A window that is already visible has no use for the event, and `once` means that later
      // page loads do not bring it back.
      if (native.isVisible) return;
      // A screenshot waits for the first paint, and fails if the page is destroyed in the meantime.
      const picture = await pageControl(contents)
        .picture()
        .catch(() => undefined);
      // The window may have been shown or closed while the picture was pending, so both are
      // checked again. A failed picture is undefined and suppresses the event.
      if (picture && !native.isClosed && !native.isVisible) emitSafely(this, "ready-to-show");
    });
  }

  get webContents(): ElectronWebContents {
    return this.#contents as unknown as ElectronWebContents;
  }

  override getParentWindow(): BrowserWindow | null {
    return super.getParentWindow() as BrowserWindow | null;
  }

  override getChildWindows(): BrowserWindow[] {
    return super.getChildWindows() as BrowserWindow[];
  }

  loadURL(url: string, options?: LoadURLOptions): Promise<void> {
    // Also serves `loadFile`, so files and web addresses load the same way.
    return this.#contents.loadURL(url, options);
  }

  loadFile(path: string): Promise<void> {
    // `pathToFileURL` makes a relative path absolute and escapes characters such as `#`, which
    // would otherwise start a fragment.
    return this.loadURL(pathToFileURL(path).href);
  }

  reload(): void {
    this.#contents.reload();
  }

  focusOnWebView(): void {
    this.#contents.focus();
  }
}
