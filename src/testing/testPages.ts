import { EventEmitter } from "node:events";
import type { TestContext } from "node:test";
import { runInNewContext } from "node:vm";
import { dialog, type MessageBoxOptions, type WebContents } from "electron";
import { setUpTranslator } from "../i18n/translate.shared.ts";
import type { Undo } from "../lang/undo.shared.ts";
import { HOME_TAB_ID, type ServerTab } from "../servers/server.shared.ts";
import { buildViewKey } from "../servers/viewKey.shared.ts";
import { views, type WorkspaceViewEntry } from "../serverView/views/registry.ts";
import { SERVERS_LOADED } from "../store/actions.shared.ts";
import { getState, internalDispatch, markStoreReady } from "../store/store.shared.ts";
import { invalidateWorkspaceDocumentPermissions } from "../workspaceContents/documentLifetimes.ts";
import {
  attachWorkspaceMediaTracking,
  type WorkspaceMediaReport,
} from "../workspaceContents/mediaOwnership.ts";
import { trackPageState } from "../workspaceContents/pageState.ts";
import { forgetPage, registerPage, setActiveKey } from "../workspaceContents/workspaceContents.ts";

/* Support for testing the confirmations shown before a page is torn down: fake pages and dialog answers. */

/** A workspace without an account uses its URL as its id. */
export const HERE = "https://here.example/";
export const THERE = "https://there.example/";

await setUpTranslator();
markStoreReady();

/** Loads both workspaces into the store and gives `HERE` these tabs. A trailing "*" marks the active one. */
export function loadTabs(...names: string[]): void {
  const tabs = names.map((name): ServerTab => {
    const id = name.replace("*", "");
    return { id, url: HERE + id, active: id !== name };
  });
  internalDispatch({ type: SERVERS_LOADED, payload: { servers: [] } });
  internalDispatch({ type: SERVERS_LOADED, payload: { servers: [{ url: HERE, tabs }, { url: THERE }] } });
}

export function readTabs(): string[] {
  return getState().servers[0]?.tabs?.map(({ id, active }) => (active ? `${id}*` : id)) ?? [];
}

const CONSENT_LISTENERS = {
  saved: ({ detail }: CustomEvent) => Object.assign(detail, { acknowledged: true }),
  unsaved: (event: CustomEvent) => event.preventDefault(),
  undecided: (event: CustomEvent) => [CONSENT_LISTENERS.saved(event), event.preventDefault()],
  unaware: () => {},
  /** Never called, because the script doesn't run. */
  hung: () => {},
};

export class TestPage extends EventEmitter {
  static count = 0;
  readonly id = ++TestPage.count;
  readonly contents = this as unknown as WebContents;
  readonly ipc = new EventEmitter();
  readonly mainFrame = {
    processId: this.id,
    frameToken: "main",
    executeJavaScript: (code: string) => this.#runScript(code),
    url: "",
  };
  readonly serverId: string;
  readonly tabId: string;
  /** The reloads and `loadURL` calls made on this page, in order. */
  readonly loads: string[] = [];
  work: keyof typeof CONSENT_LISTENERS = "saved";
  /** False until the user has clicked or typed in the page. */
  isUsed = true;
  readonly document = { readyState: "complete", contentType: "text/html" };
  hasCrashed = false;
  #isDestroyed = false;
  readonly #stopTracking = attachWorkspaceMediaTracking(this.contents);

  /** Registers the page as a mounted view until the test ends. */
  constructor(
    test: TestContext,
    tabId = HOME_TAB_ID,
    serverId = HERE,
    serverUrl = serverId,
    { hasDocument = true } = {},
  ) {
    super();
    trackPageState(this.contents);
    if (hasDocument) this.emit("did-navigate");
    this.serverId = serverId;
    this.tabId = tabId;
    this.url = serverUrl + tabId;
    registerPage({ contents: this.contents, serverUrl, serverReference: serverId, tabId });
    const key = buildViewKey(this);
    const entry = {
      key,
      serverId,
      serverUrl,
      tabId,
      webContents: this.contents,
      webContentsId: this.id,
      listeners: [] as Undo[],
    };
    views.set(key, entry as WorkspaceViewEntry);
    test.after(() => {
      this.destroy();
      views.delete(key);
      forgetPage(this.id);
      setActiveKey(null);
    });
  }

  get url(): string {
    return this.mainFrame.url;
  }

  set url(url: string) {
    this.mainFrame.url = url;
  }

  isDestroyed = () => this.#isDestroyed;
  isCrashed = () => this.hasCrashed;
  isLoading = false;
  isLoadingMainFrame = () => this.isLoading;
  getURL = () => this.url;
  reload = () => void this.loads.push("reload");
  reloadIgnoringCache = () => void this.loads.push("reload ignoring the cache");
  loadURL = async (url: string) => void this.loads.push(url);
  close = () => this.destroy();

  async #runScript(code: string): Promise<unknown> {
    if (this.work === "hung") return new Promise(() => {});
    const window = new EventTarget();
    window.addEventListener(
      "zorbel:desktop-before-discard",
      (event) => void CONSENT_LISTENERS[this.work](event as CustomEvent),
    );
    const navigator = { userActivation: { hasBeenActive: this.isUsed } };
    const { document } = this;
    const location = new URL(this.url);
    return runInNewContext(code, {
      window,
      CustomEvent,
      navigator,
      document,
      location,
      performance,
      setTimeout,
    });
  }

  show(): this {
    setActiveKey(buildViewKey(this));
    return this;
  }

  report(...reports: WorkspaceMediaReport[]): this {
    for (const report of reports) {
      this.ipc.emit("workspace-media/state-changed", { senderFrame: this.mainFrame }, report);
    }
    return this;
  }

  joinMeeting(): this {
    return this.report({ state: "meeting-active" });
  }

  /** Simulates the start of a load. */
  startLoad(url: string): this {
    this.isLoading = true;
    this.emit("did-start-navigation", { url, isMainFrame: true, isSameDocument: false });
    return this;
  }

  /** Simulates a navigation to a new document. */
  navigate(): void {
    invalidateWorkspaceDocumentPermissions(this.contents);
    this.emit("did-navigate");
  }

  destroy(): void {
    this.#isDestroyed = true;
    this.#stopTracking();
  }
}

export const [CONFIRM, CANCEL] = [0, 1];

/**
 * Mocks `dialog.showMessageBox` and returns the array that records each call's options. `answer` returns the
 * button index, and may change state first to simulate events while the dialog is open.
 */
export function answerMessageBoxes(
  test: TestContext,
  answer: (count: number) => number | Promise<number>,
): MessageBoxOptions[] {
  const shown: MessageBoxOptions[] = [];
  test.mock.method(dialog, "showMessageBox", async (...args: unknown[]) => {
    shown.push(args.at(-1) as MessageBoxOptions);
    return { response: await answer(shown.length) };
  });
  return shown;
}
