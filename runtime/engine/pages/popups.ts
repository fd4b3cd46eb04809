import type {
  BrowserWindow,
  BrowserWindowConstructorOptions,
  HandlerDetails,
  PostBody,
  WindowOpenHandlerResponse,
} from "electron";
import { emitSafely } from "../../shell/shellEvents.ts";
import { getApplication } from "../applicationHooks.ts";
import type { Target } from "../browser/browserProcess.ts";
import type { NewWindow } from "../inPage/worldSettings.ts";
import { fromBrowserUrl, toBrowserUrl } from "../network/schemes.ts";
import type { Page } from "./chromiumPage.ts";

export type WindowOpenHandler = (details: HandlerDetails) => WindowOpenHandlerResponse;

interface Decision {
  readonly details: HandlerDetails;
  readonly response: WindowOpenHandlerResponse;
}

/** The popups of all pages by their `window.open` name, as Electron keeps them. */
const popupsByName = new Map<string, BrowserWindow>();

/** Asks the window-open handler before a popup is created, and sets the popup up before its first script. */
export class Popups {
  readonly #page: Page;
  /** Popups that were allowed but that Chromium has not created yet. */
  readonly #allowed: Decision[] = [];
  handler: WindowOpenHandler | undefined;

  constructor(page: Page) {
    this.#page = page;
  }

  /** Returns the URL that Chromium should open, or null if the handler denies it. */
  decide({ url, frameName, features, disposition, referrer, postedFields }: NewWindow): string | null {
    const details: HandlerDetails = {
      url: fromBrowserUrl(url),
      frameName,
      features,
      disposition,
      referrer: { url: fromBrowserUrl(referrer), policy: "strict-origin-when-cross-origin" },
      ...(postedFields !== undefined && { postBody: toPostBody(postedFields) }),
    };
    const response = this.#ask(details);
    if (response.action !== "allow") return null;
    this.#allowed.push({ details, response });
    return toBrowserUrl(details.url);
  }

  /** Called when Chromium has created the popup's target, which stays paused until it is set up. */
  opened(target: Target): void {
    const decision = this.#allowed.shift();
    if (!decision) {
      // The popup bypassed inPage/newWindows.ts (from a sandboxed frame, for example), so it was never allowed.
      target.browser.devtools.sendAndForget("Target.closeTarget", { targetId: target.id });
      return;
    }
    const { details, response } = decision;
    const { url, frameName } = details;
    const existing = popupsByName.get(frameName);
    if (existing) {
      // Electron loads the URL there and creates no window, even if another partition's page opened the popup.
      target.devtools.sendAndForget("Runtime.runIfWaitingForDebugger");
      target.browser.closeTarget(target.id);
      existing.webContents.loadURL(url).catch(() => {});
      return;
    }
    const options = this.#composeOptions(details, response, target);
    if (response.createWindow) {
      response.createWindow(options);
      return;
    }
    const window = getApplication().createWindow(options);
    if (frameName) {
      popupsByName.set(frameName, window);
      window.once("closed", () => popupsByName.delete(frameName));
    }
    if (!response.outlivesOpener) this.#closeWithOpener(window);
    emitSafely(this.#page.contents, "did-create-window", window, { ...details, options });
  }

  #ask(details: HandlerDetails): WindowOpenHandlerResponse {
    if (!this.handler) return { action: "allow" };
    try {
      return this.handler(details);
    } catch (error) {
      console.error("The window open handler failed:", error);
      return { action: "deny" };
    }
  }

  #composeOptions(
    { url, features, frameName }: HandlerDetails,
    { overrideBrowserWindowOptions = {} }: WindowOpenHandlerResponse,
    target: Target,
  ): BrowserWindowConstructorOptions {
    const { webPreferences, ...options } = overrideBrowserWindowOptions;
    const { session, frames, preferences } = this.#page;
    // A blank window's document is created in its opener's process before the options can apply.
    const applied = url === "about:blank" ? preferences : webPreferences;
    return {
      show: true,
      width: 800,
      height: 600,
      title: frameName,
      ...readFeatureOptions(features),
      ...options,
      webPreferences: { ...applied, session: session as never },
      // Electron passes the same undeclared option.
      ...{ webContents: { ...target, opener: frames.main } },
    };
  }

  #closeWithOpener(window: BrowserWindow): void {
    const close = () => {
      if (!window.isDestroyed()) window.destroy();
    };
    this.#page.contents.once("destroyed", close);
    window.once("closed", () => this.#page.contents.removeListener("destroyed", close));
  }
}

function toPostBody(fields: string): PostBody {
  return {
    data: [{ type: "rawData", bytes: Buffer.from(fields) }],
    contentType: "application/x-www-form-urlencoded",
  };
}

/** Window options that a page can switch through the features of `window.open`. Electron takes even more. */
const FEATURE_SWITCHES = ["alwaysOnTop", "closable", "frame", "movable", "skipTaskbar", "transparent"];

/** Parses the window options from `window.open` features such as "width=300,left=20,frame=no". */
function readFeatureOptions(features: string): BrowserWindowConstructorOptions {
  const given = Object.fromEntries(features.split(",").map((feature) => feature.trim().split("=")));
  const read = (...names: string[]) => {
    const value = names.map((name) => Number.parseInt(given[name] ?? "", 10)).find(Number.isFinite);
    return value;
  };
  const switches = FEATURE_SWITCHES.filter((name) => name in given).map((name) => [
    name,
    !["no", "false", "0"].includes(given[name]),
  ]);
  const options = {
    ...Object.fromEntries(switches),
    minWidth: read("minWidth"),
    minHeight: read("minHeight"),
    width: read("width", "innerWidth"),
    height: read("height", "innerHeight"),
    x: read("left", "screenX"),
    y: read("top", "screenY"),
  };
  return Object.fromEntries(Object.entries(options).filter(([, value]) => value !== undefined));
}
