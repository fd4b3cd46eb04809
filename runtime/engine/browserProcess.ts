import type { Protocol } from "devtools-protocol";
import { type Chromium, launchChromium } from "./chromium.ts";
import type { Page } from "./chromiumPage.ts";
import { type DevtoolsSession, ProtocolError } from "./connection.ts";
import { handleRequest } from "./requests.ts";
import type { Session } from "./session.ts";
import type { WebFrameMain } from "./webFrameMain.ts";

const PERMISSIONS = [
  "audioCapture",
  "videoCapture",
  "clipboardReadWrite",
  "clipboardSanitizedWrite",
  "displayCapture",
  "geolocation",
  "notifications",
  "speakerSelection",
] as const;

/** Longer than the browser waits for a page that hangs. */
const CLOSE_AGAIN_AFTER_MS = 750;

/** A page in the browser, held before its first script until "Runtime.runIfWaitingForDebugger". */
export interface Target {
  readonly id: string;
  readonly browser: Browser;
  readonly devtools: DevtoolsSession;
  /** The frame whose script or link opened the page. */
  readonly opener?: WebFrameMain;
}

/** One Chromium process. Partitions that live in memory are contexts of the default session's. */
export class Browser {
  readonly devtools: DevtoolsSession;
  /** Every frame with its page; requests name only the frame. */
  readonly #pages = new Map<string, Page>();
  readonly #sessions = new Map<string, Session>();
  readonly #workers = new Map<string, string | undefined>();
  readonly #created = new Map<string, PromiseWithResolvers<Target>>();
  readonly #chromium: Chromium;
  readonly #session: Session;

  private constructor(chromium: Chromium, ownSession: Session) {
    this.#chromium = chromium;
    this.#session = ownSession;
    this.devtools = chromium.connection.browser;
  }

  static async launch(profile: string, ownSession: Session): Promise<Browser> {
    const browser = new Browser(await launchChromium(profile), ownSession);
    const { devtools } = browser;
    devtools.on("Fetch.requestPaused", (request) => {
      handleRequest(browser, request).catch((error) => {
        // Whoever made the request has gone meanwhile.
        if (!(error instanceof ProtocolError)) throw error;
      });
    });
    devtools.on("Target.attachedToTarget", (attached) => browser.#attach(attached));
    devtools.on("Target.targetCrashed", ({ targetId, status, errorCode }) =>
      browser.pageOf(targetId)?.crashed(status, errorCode),
    );
    devtools.on("Target.detachedFromTarget", ({ sessionId, targetId }) => {
      browser.#chromium.connection.forget(sessionId);
      browser.#workers.delete(targetId ?? "");
      const page = targetId && browser.pageOf(targetId);
      if (page) browser.#forget(page);
    });
    // The browser's own surfaces are no pages of the application.
    const filter = [
      ...["browser", "tab", "browser_ui"].map((type) => ({ type, exclude: true })),
      { exclude: false },
    ];
    devtools.tell("Target.setDiscoverTargets", { discover: true, filter });
    devtools.tell("Fetch.enable", { patterns: [{ urlPattern: "*" }] });
    browser.#grantEverything();
    await devtools.send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter,
    });
    return browser;
  }

  /** A context of its own in memory, for a session that keeps nothing. */
  async createContext(owner: Session): Promise<string> {
    const { browserContextId } = await this.devtools.send("Target.createBrowserContext", {});
    this.#sessions.set(browserContextId, owner);
    this.#grantEverything(browserContextId);
    return browserContextId;
  }

  /** A page in a window of its own, or a hidden one that can be asked but not shown. */
  async createTarget(browserContextId: string | undefined, { hidden = false } = {}): Promise<Target> {
    // In the background it comes without the focus, which is given and taken by emulation afterwards.
    const place = hidden ? { hidden } : { newWindow: true, background: true };
    const { targetId } = await this.devtools.send("Target.createTarget", {
      url: "about:blank",
      browserContextId,
      ...place,
    });
    return this.#await(targetId).promise.finally(() => this.#created.delete(targetId));
  }

  /** The browser forgets the wish when the page enters a new document just then. It refuses once the page is gone. */
  closeTarget(targetId: string): void {
    this.devtools.send("Target.closeTarget", { targetId }).then(
      () => setTimeout(() => this.closeTarget(targetId), CLOSE_AGAIN_AFTER_MS).unref(),
      () => {},
    );
  }

  claimFrame(frameId: string, page: Page): void {
    this.#pages.set(frameId, page);
  }

  releaseFrame(frameId: string): void {
    this.#pages.delete(frameId);
  }

  #forget(page: Page): void {
    for (const [frameId, owner] of this.#pages) {
      if (owner === page) this.#pages.delete(frameId);
    }
    page.closed();
  }

  pageOf(frameId: string): Page | undefined {
    return this.#pages.get(frameId);
  }

  /** Whose request this is: a page's frame or a worker made it. */
  sessionOf(frameId: string): Session {
    const context = this.#workers.get(frameId);
    return this.pageOf(frameId)?.session ?? this.#sessions.get(context ?? "") ?? this.#session;
  }

  close(): Promise<void> {
    return this.#chromium.close();
  }

  /** A new target is told of before or after the command that made it has been answered. */
  #await(targetId: string): PromiseWithResolvers<Target> {
    const awaited = this.#created.get(targetId) ?? Promise.withResolvers<Target>();
    this.#created.set(targetId, awaited);
    return awaited;
  }

  /** The browser never asks a person: the application decides, before a page's call reaches the browser. */
  #grantEverything(browserContextId?: string): void {
    this.devtools.tell("Browser.grantPermissions", { permissions: [...PERMISSIONS], browserContextId });
  }

  #attach({ sessionId, targetInfo }: Protocol.Target.AttachedToTargetEvent): void {
    const devtools = this.#chromium.connection.session(sessionId);
    const { targetId: id, type, openerId, browserContextId } = targetInfo;
    if (type !== "page") {
      this.#workers.set(id, browserContextId);
      devtools.tell("Runtime.runIfWaitingForDebugger");
    }
    // Workers do not run here as pages do, and a hidden page is none to the browser.
    if (type !== "page" && type !== "other") return;
    const target: Target = { id, browser: this, devtools };
    const opener = openerId && this.pageOf(openerId);
    if (opener) opener.popups.opened(target);
    else this.#await(id).resolve(target);
  }
}

const browsers = new Map<string, Promise<Browser>>();

export function openBrowser(profile: string, owner: Session): Promise<Browser> {
  const browser = browsers.get(profile) ?? Browser.launch(profile, owner);
  browsers.set(profile, browser);
  return browser;
}

/** Ends every browser process in an orderly way, so that cookies and storage are on disk afterwards. */
export async function closeBrowsers(): Promise<void> {
  const running = await Promise.allSettled(browsers.values());
  browsers.clear();
  await Promise.all(running.map((browser) => browser.status === "fulfilled" && browser.value.close()));
}
