import type { Protocol } from "devtools-protocol";
import { isApplicationRun } from "../../settings.ts";
import { handleRequest } from "../network/requests.ts";
import type { Page } from "../pages/chromiumPage.ts";
import type { WebFrameMain } from "../pages/webFrameMain.ts";
import type { DownloadItem } from "../session/downloadItem.ts";
import { followPageDownloads, stageDownloads } from "../session/downloads.ts";
import type { Session } from "../session/session.ts";
import { type Chromium, launchChromium } from "./chromium.ts";
import { type DevtoolsSession, ProtocolError } from "./connection.ts";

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

/** Longer than Chromium waits for a hung page to close. */
const CLOSE_AGAIN_AFTER_MS = 750;

/** A DevTools page target, paused before its first script until `Runtime.runIfWaitingForDebugger`. */
export interface Target {
  readonly id: string;
  readonly browser: Browser;
  readonly devtools: DevtoolsSession;
  /** Resolves when the target's renderer process has crashed for the first time. */
  readonly crashed: Promise<void>;
  /** The frame whose script or link opened the page. */
  readonly opener?: WebFrameMain;
}

/** One Chromium process. In-memory partitions are browser contexts in the default session's process. */
export class Browser {
  readonly devtools: DevtoolsSession;
  /** The downloads in progress, by their DevTools id. */
  readonly downloads = new Map<string, DownloadItem>();
  /** The URLs that each frame's latest document request went through, by frame id. */
  readonly documentRequests = new Map<string, readonly string[]>();
  /** Maps frame ids to pages, because paused requests carry only a frame id. */
  readonly #pages = new Map<string, Page>();
  readonly #sessions = new Map<string, Session>();
  readonly #workers = new Map<string, string | undefined>();
  readonly #created = new Map<string, PromiseWithResolvers<Target>>();
  /** Called when a target's renderer process has crashed, by target id. */
  readonly #reportCrash = new Map<string, (crash: Protocol.Target.TargetCrashedEvent) => void>();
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
        // A `ProtocolError` means that the page or worker that made the request is gone.
        if (!(error instanceof ProtocolError)) throw error;
      });
    });
    devtools.on("Target.attachedToTarget", (attached) => browser.#attach(attached));
    devtools.on("Target.targetCrashed", (crash) => browser.#reportCrash.get(crash.targetId)?.(crash));
    devtools.on("Target.detachedFromTarget", ({ sessionId, targetId }) => {
      browser.#chromium.connection.forget(sessionId);
      browser.#workers.delete(targetId ?? "");
      browser.#reportCrash.delete(targetId ?? "");
      const page = targetId && browser.pageOf(targetId);
      if (page) browser.#forget(page);
    });
    // Exclude Chromium's own UI targets.
    const filter = [
      ...["browser", "tab", "browser_ui"].map((type) => ({ type, exclude: true })),
      { exclude: false },
    ];
    devtools.sendAndForget("Target.setDiscoverTargets", { discover: true, filter });
    devtools.sendAndForget("Fetch.enable", { patterns: [{ urlPattern: "*" }] });
    browser.#grantEverything();
    followPageDownloads(browser);
    stageDownloads(browser);
    await devtools.send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter,
    });
    return browser;
  }

  /** Creates an in-memory browser context for a non-persistent session. */
  async createContext(owner: Session): Promise<string> {
    const { browserContextId } = await this.devtools.send("Target.createBrowserContext", {});
    this.#sessions.set(browserContextId, owner);
    this.#grantEverything(browserContextId);
    stageDownloads(this, browserContextId);
    return browserContextId;
  }

  /** Creates a page in its own window, or a hidden page that accepts commands but cannot be shown. */
  async createTarget(browserContextId: string | undefined, { hidden = false } = {}): Promise<Target> {
    // `background` creates the page unfocused. `Appearance` emulates focus from then on.
    const place = hidden ? { hidden } : { newWindow: true, background: true };
    const { targetId } = await this.devtools.send("Target.createTarget", {
      url: "about:blank",
      browserContextId,
      ...place,
    });
    return this.#await(targetId).promise.finally(() => this.#created.delete(targetId));
  }

  /**
   * Repeats `Target.closeTarget` until it fails, which means that the page is gone. Chromium drops the
   * command if the page commits a navigation at the same moment.
   */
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
    this.documentRequests.delete(frameId);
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

  /** Returns the session of a request's `frameId`, which identifies either a frame or a worker. */
  sessionOf(frameId: string): Session {
    const context = this.#workers.get(frameId);
    return this.pageOf(frameId)?.session ?? this.#sessions.get(context ?? "") ?? this.#session;
  }

  close(options: { readonly isExiting: boolean }): Promise<void> {
    return this.#chromium.close(options);
  }

  /** `Target.attachedToTarget` can arrive before or after the response to `Target.createTarget`. */
  #await(targetId: string): PromiseWithResolvers<Target> {
    const awaited = this.#created.get(targetId) ?? Promise.withResolvers<Target>();
    this.#created.set(targetId, awaited);
    return awaited;
  }

  /** Ends the tracks of every open microphone, as a revoked permission does. */
  async endMicrophoneCaptures(): Promise<void> {
    for (const browserContextId of [undefined, ...this.#sessions.keys()]) {
      const permission = { name: "microphone" };
      await this.devtools.send("Browser.setPermission", { permission, setting: "denied", browserContextId });
      await this.devtools.send("Browser.setPermission", { permission, setting: "granted", browserContextId });
    }
  }

  /** Chromium must never prompt. The guards in inPage/permissionGuards.ts ask the application instead. */
  #grantEverything(browserContextId?: string): void {
    this.devtools.sendAndForget("Browser.grantPermissions", {
      permissions: [...PERMISSIONS],
      browserContextId,
    });
  }

  #attach({ sessionId, targetInfo }: Protocol.Target.AttachedToTargetEvent): void {
    const devtools = this.#chromium.connection.session(sessionId);
    const { targetId: id, type, openerId, browserContextId } = targetInfo;
    if (type !== "page") {
      this.#workers.set(id, browserContextId);
      devtools.sendAndForget("Runtime.runIfWaitingForDebugger");
    }
    // Skip workers. A hidden page has the target type "other".
    if (type !== "page" && type !== "other") return;
    const { promise: crashed, resolve } = Promise.withResolvers<void>();
    this.#reportCrash.set(id, ({ status, errorCode }) => {
      resolve();
      // The crash is reported by the browser's session, and must not overtake the page's earlier events.
      devtools.runInOrder(() => this.pageOf(id)?.crashed(status, errorCode));
    });
    const target: Target = { id, browser: this, devtools, crashed };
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

/** The next `openBrowser` for this profile starts a new process, once this one has released the profile. */
export async function closeBrowser(profile: string): Promise<void> {
  const browser = browsers.get(profile);
  browsers.delete(profile);
  await (await browser)?.close({ isExiting: false });
}

export async function endMicrophoneCaptures(): Promise<void> {
  const running = await Promise.all(browsers.values());
  await Promise.all(running.map((browser) => browser.endMicrophoneCaptures()));
}

/** Shuts down every Chromium process gracefully, so that its storage is written to disk. */
export async function closeBrowsers(): Promise<void> {
  const running = await Promise.allSettled(browsers.values());
  browsers.clear();
  const isExiting = isApplicationRun();
  await Promise.all(
    running.map((browser) => browser.status === "fulfilled" && browser.value.close({ isExiting })),
  );
}
