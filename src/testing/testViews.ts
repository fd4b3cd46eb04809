/*
 * Mounts real workspace views in a host window while their pages load nothing. Importing this
 * module has lasting effects: it marks the app and store ready, hooks the creation of web contents
 * and opens the host window. From then on each new `WebContents` gets a `TestViewPage`, which
 * records the calls made on it and emits navigation events when a test says so. A typical test
 * mounts a view, ends its load through the page and reads the events that the root page received.
 * The hooks at the end mock the timers before each test and unmount the views after it.
 */
import { afterEach, beforeEach, mock } from "node:test";
import { app, BrowserWindow, type Cookie, session, type WebContents } from "electron";
import { pageControl } from "../../runtime/engine/pages/webContents.ts";
import { becomeReady } from "../../runtime/shell/application/readiness.ts";
import { setUpTranslator } from "../i18n/translate.shared.ts";
import type { WorkspaceViewEvent } from "../ipc/workspaceViewEvent.shared.ts";
import { DEVELOPMENT_ROOT } from "../palvixProtocol/serviceHostNames.shared.ts";
import { followPageFocus } from "../rootWindow/pageFocus.ts";
import { registerRootWindow } from "../rootWindow/rootWindow.ts";
import { mountServerWebContentsView, type WorkspaceViewMountRequest } from "../serverView/views/mount.ts";
import { getLiveEntry } from "../serverView/views/registry.ts";
import { unmountAllForServer } from "../serverView/views/unmount.ts";
import { markStoreReady } from "../store/store.shared.ts";

/*
 * Support for view tests: a host window, mocked timers, and fake pages that tests drive instead of loading.
 */

export const SERVER_URL = `https://larkspur.${DEVELOPMENT_ROOT}/`;
export const SERVER_ID = "palvix:workspace-user:1";
export const OTHER_SERVER_ID = "palvix:workspace-user:2";
export const VIEW_BOUNDS = { x: 48, y: 38, width: 952, height: 562 };
const PARTITION = "persist:test";

export const tab = (tabId = "a", serverId = SERVER_ID) => ({ serverId, tabId });

/** Waits until pending promise and `nextTick` callbacks have run. */
export const settle = () => new Promise((resolve) => setImmediate(resolve));

/**
 * Settling first lets pending callbacks set their timers, so that the tick counts them. Settling
 * again lets the work started by those timers finish.
 */
export async function advanceTime(milliseconds: number): Promise<void> {
  await settle();
  mock.timers.tick(milliseconds);
  await settle();
}

/**
 * Takes over the navigation methods of one `WebContents`. A load stays open until the test ends it
 * with `finishLoad`, `fail`, `cancelLoad` or `abortAfterCommit`, which emit the matching events
 * and settle the promise of the last `loadURL`.
 */
export class TestViewPage {
  readonly contents: WebContents;
  /** The load, reload, crash and focus calls made on this page, in order. */
  readonly calls: string[] = [];
  readonly received: [channel: string, value: unknown][] = [];
  /**
   * Holds one entry for each `loadURL`. A reload adds none, and the earlier entry is settled by
   * then, so ending a reload changes no promise.
   */
  readonly loads: PromiseWithResolvers<void>[] = [];
  /** The last committed URL. */
  url = "";
  isLoading = false;
  /**
   * Answers `executeJavaScript` on both the page and its main frame. A throw in here reaches the
   * caller as a rejection.
   */
  runScript: (code: string) => unknown = () => true;
  /**
   * A test can replace this to make a page that does not go away when it is asked to close.
   */
  onClose: () => void = () => this.destroy();

  constructor(contents: WebContents) {
    this.contents = contents;
    const start = (call: string, url: string) => {
      this.calls.push(call);
      this.startNavigation(url);
    };
    Object.assign(contents, {
      getURL: () => this.url,
      isLoading: () => this.isLoading,
      isLoadingMainFrame: () => this.isLoading,
      loadURL: (url: string) => {
        // The navigation starts before the new promise is stored, because `startNavigation`
        // rejects the last entry. In the other order, each load would abort itself.
        start(`load ${url}`, url);
        const load = Promise.withResolvers<void>();
        this.loads.push(load);
        return load.promise;
      },
      reload: () => start("reload", this.url),
      reloadIgnoringCache: () => start("reload ignoring the cache", this.url),
      forcefullyCrashRenderer: () => this.calls.push("crash"),
      focus: () => this.calls.push("focus"),
      // Deferred, so the caller of `close()` carries on before the page is gone. `onClose` is
      // looked up only then, so a late replacement still counts.
      close: () => setImmediate(() => this.onClose()),
      executeJavaScript: async (code: string) => this.runScript(code),
      send: (channel: string, value: unknown) => this.received.push([channel, value]),
    });
    // Defined as a getter, since `Object.assign` would copy the URL of this moment and never
    // follow later changes.
    Object.defineProperties(contents.mainFrame, {
      url: { get: () => this.url },
      executeJavaScript: { value: async (code: string) => this.runScript(code) },
    });
  }

  /**
   * The empty object stands where Electron passes its event, so `details` begins with the second
   * listener argument.
   */
  emit(event: string, ...details: unknown[]): void {
    this.contents.emit(event, {}, ...details);
  }

  /**
   * A new navigation aborts the one before it, hence -3 (ERR_ABORTED). `url` stays on the old page
   * until a commit changes it.
   */
  startNavigation(url: string): void {
    this.#rejectLoad(-3);
    this.isLoading = true;
    this.contents.emit("did-start-navigation", { url, isMainFrame: true, isSameDocument: false });
  }

  /**
   * Has no effect without a load, or when the last one is already settled, since a promise settles
   * once.
   */
  #rejectLoad(errno: number): void {
    this.loads.at(-1)?.reject(Object.assign(new Error("failed"), { errno }));
  }

  /**
   * The URL changes before `did-navigate`, so a listener that calls `getURL()` sees the new page.
   */
  finishLoad(url: string, httpResponseCode = 200): void {
    this.url = url;
    this.emit("did-navigate", url, httpResponseCode);
    this.#showDocument();
    this.loads.at(-1)?.resolve();
  }

  /** Fails the load. As in Chromium, an error page then loads and emits the usual load events. */
  fail(errno: number, url = SERVER_URL): void {
    this.url = url;
    for (const event of ["did-fail-provisional-load", "did-fail-load"]) {
      this.emit(event, errno, "ERR", url, true);
    }
    this.#showDocument();
    this.#rejectLoad(errno);
  }

  /** Cancels the load before it commits, as `stop()`, a download or a refused redirect does. */
  cancelLoad(): void {
    // Nothing was committed, so `url` keeps the address of the previous page.
    this.isLoading = false;
    this.emit("did-stop-loading");
    this.#rejectLoad(-2);
  }

  /** Aborts the load after the document has started to arrive. */
  abortAfterCommit(url = SERVER_URL): void {
    this.url = url;
    this.emit("did-navigate", url);
    // The document was committed but never completed, so neither `dom-ready` nor `did-finish-load`
    // is emitted.
    this.emit("did-fail-load", -3, "ERR_ABORTED", url, true);
    this.#rejectLoad(-3);
    this.isLoading = false;
    this.emit("did-stop-loading");
  }

  /**
   * `isLoading` stays true during the first two events and is false by the time `did-stop-loading`
   * is heard.
   */
  #showDocument(): void {
    this.emit("dom-ready");
    this.emit("did-finish-load");
    this.isLoading = false;
    this.emit("did-stop-loading");
  }

  destroy(): void {
    pageControl(this.contents as never).destroy();
  }

  receivedOn(channel: string): unknown[] {
    return this.received.filter(([name]) => name === channel).map(([, value]) => value);
  }
}

becomeReady();
setUpTranslator();
markStoreReady();

const pages = new WeakMap<WebContents, TestViewPage>();
// Must be registered before the host window is created below, or the root page would have no
// `TestViewPage`.
app.on("web-contents-created", (_event, contents) => pages.set(contents, new TestViewPage(contents)));

/**
 * The stub ignores its filter and returns this very array, so tests set cookies by changing its
 * contents. The hooks don't empty it.
 */
export const cookies: Partial<Cookie>[] = [];
Object.assign(session.fromPartition(PARTITION).cookies, { get: async () => cookies });

export const host = new BrowserWindow({ width: 1000, height: 600, useContentSize: true });
registerRootWindow(host);
followPageFocus(host);
export const findTestPage = (contents: WebContents) => pages.get(contents)!;
const rootPage = findTestPage(host.webContents);

/** Returns the view events sent to the root page since the last call. */
export function takeEvents(): WorkspaceViewEvent[] {
  // `splice(0)` empties the list in place, which is why a second call returns only newer events.
  // The channel is dropped, not checked.
  return rootPage.received.splice(0).map(([, record]) => record as WorkspaceViewEvent);
}

export const takeEventNames = () => takeEvents().map(({ event }) => event);

export function pageOf(identity = tab()): TestViewPage | undefined {
  const entry = getLiveEntry(identity);
  return entry && pages.get(entry.webContents);
}

export const viewOf = (identity = tab()) => getLiveEntry(identity)!.view;

/**
 * Later spreads win: `{ tabId: "b" }` gives the default request for a second tab of the same
 * server.
 */
export function mountRequest(changes: Partial<WorkspaceViewMountRequest> = {}): WorkspaceViewMountRequest {
  const place = { serverUrl: SERVER_URL, url: SERVER_URL, partition: PARTITION, initialBounds: VIEW_BOUNDS };
  return { ...tab(), ...place, ...changes };
}

export function mount(changes?: Partial<WorkspaceViewMountRequest>): TestViewPage {
  const request = mountRequest(changes);
  mountServerWebContentsView(request);
  return pageOf(request)!;
}

/** Mounts a view, finishes its first load and clears the calls and events recorded so far. */
export async function mountLoaded(changes: Partial<WorkspaceViewMountRequest> = {}): Promise<TestViewPage> {
  const page = mount(changes);
  page.finishLoad(changes.url ?? SERVER_URL);
  await settle();
  // Emptied in place, because callers may hold these arrays.
  page.calls.length = 0;
  page.received.length = 0;
  takeEvents();
  return page;
}

beforeEach(() => {
  // `setImmediate` is left real, since `settle` would never resolve if it were mocked.
  mock.timers.enable({ apis: ["setTimeout", "Date"] });
  host.show();
});

afterEach(async () => {
  // Covers just these two servers. A test that mounts a view for another one must unmount it
  // itself.
  for (const serverId of [SERVER_ID, OTHER_SERVER_ID]) unmountAllForServer(serverId);
  // Pages close in a `setImmediate`, so wait for that, then drop the events of the unmounting
  // before the next test can see them.
  await settle();
  takeEvents();
  mock.timers.reset();
  mock.restoreAll();
});
