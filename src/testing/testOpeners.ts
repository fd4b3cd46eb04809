import { EventEmitter } from "node:events";
import type { TestContext } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import { type BrowserWindow, type HandlerDetails, shell, type WindowOpenHandlerResponse } from "electron";
import { installWorkspaceChildWindowTracking } from "../hostedPages/popups/isolatedPopups.ts";
import { installWorkspaceWindowOpenRouting } from "../hostedPages/popups/windowOpenRouting.ts";
import { type TabNavigationRequest, tabNavigation } from "../rootWindow/rootPage/tabNavigation.ts";
import { markWorkspaceUserGesture } from "../workspaceContents/userGestures.ts";
import { TestPage } from "./testPages.ts";

/* Support for testing where a hosted page's links and windows end up. */

/** Returns a fake root window, and a function that resolves to the tabs and outside URLs opened so far. */
export function watchRoutes(t: TestContext) {
  const routes: string[] = [];
  const rootWindow = {
    isDestroyed: () => false,
    isMinimized: () => false,
    isNormal: () => false,
    isVisible: () => true,
    focus() {},
    getBounds: () => ({ x: 0, y: 0, width: 1000, height: 700 }),
    webContents: { isDestroyed: () => false },
  } as unknown as BrowserWindow;
  t.mock.method(tabNavigation, "navigateTab", ({ tabUrl, options }: TabNavigationRequest) => {
    routes.push(`${options?.background ? "background tab" : "tab"} ${tabUrl}`);
  });
  t.mock.method(shell, "openExternal", async (url: string) => void routes.push(`OS ${url}`));
  return {
    rootWindow,
    /** Returns the members that give a page a session of its own and record its downloads under `name`. */
    createDownloader: (name: string) => ({
      session: {},
      downloadURL: (url: string) => routes.push(`${name} downloads ${url}`),
    }),
    async takeRoutes(): Promise<string[]> {
      await settle();
      return routes.splice(0);
    },
  };
}

/** Emits a main-frame navigation event. Returns false if a listener prevented it. */
export function tryNavigation(contents: EventEmitter, url: string, name = "will-navigate"): boolean {
  let isAllowed = true;
  contents.emit(name, { url, isMainFrame: true, preventDefault: () => (isAllowed = false) });
  return isAllowed;
}

export class TestPopup extends EventEmitter {
  readonly webContents = Object.assign(new EventEmitter(), { setWindowOpenHandler() {}, setUserAgent() {} });
  focusCount = 0;
  #isDestroyed = false;

  isDestroyed = () => this.#isDestroyed;
  isMinimized = () => false;
  isNormal = () => false;
  isVisible = () => true;
  setBounds(): void {}

  focus(): void {
    this.focusCount += 1;
  }

  destroy(): void {
    this.#isDestroyed = true;
    this.emit("closed");
  }
}

/** Installs the window-open routing on a new, active page. */
export function createOpener(t: TestContext, serverId?: string, serverUrl?: string) {
  const { rootWindow, createDownloader, takeRoutes } = watchRoutes(t);
  let handler: (details: HandlerDetails) => WindowOpenHandlerResponse;
  const page = Object.assign(new TestPage(t, undefined, serverId, serverUrl).show(), {
    ...createDownloader("opener"),
    setWindowOpenHandler: (given: typeof handler) => (handler = given),
  });
  installWorkspaceChildWindowTracking(page.contents);
  installWorkspaceWindowOpenRouting(page.contents, rootWindow);

  /** Returns the new window if the request is allowed. */
  function open(url: string, changes: Partial<HandlerDetails> = {}): TestPopup | undefined {
    const referrer = { url: page.url, policy: "default" } as const;
    const request = { url, frameName: "", features: "", disposition: "foreground-tab", referrer, ...changes };
    const { action, overrideBrowserWindowOptions: options } = handler(request as HandlerDetails);
    if (action === "deny") return undefined;
    const popup = new TestPopup();
    page.emit("did-create-window", popup, { ...request, options });
    return popup;
  }

  function clickAndOpen(...args: Parameters<typeof open>): TestPopup | undefined {
    markWorkspaceUserGesture(page.contents);
    return open(...args);
  }

  return { page, open, clickAndOpen, createDownloader, takeRoutes };
}
