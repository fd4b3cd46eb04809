import { existsSync } from "node:fs";
import { join } from "node:path";
import type { ClearStorageDataOptions } from "electron";
import { runSettings } from "../../settings.ts";
import { emitterWith, unbuilt } from "../../shell/unbuilt.ts";
import { getApplication } from "../applicationHooks.ts";
import { type Browser, closeBrowser, openBrowser } from "../browser/browserProcess.ts";
import type { DevtoolsSession } from "../browser/connection.ts";
import { Connections } from "../network/hostMapping.ts";
import { ProtocolHandlers } from "../network/protocolHandlers.ts";
import { toBrowserUrl } from "../network/schemes.ts";
import { type FetchInit, fetchInSession } from "../network/sessionFetch.ts";
import { WebRequest } from "../network/webRequest.ts";
import type { Page } from "../pages/chromiumPage.ts";
import { Cookies } from "./cookies.ts";
import { downloadUrl } from "./downloads.ts";
import type {
  DisplayMediaRequestHandler,
  PermissionCheckHandler,
  PermissionHandlers,
  PermissionRequestHandler,
} from "./permissions.ts";

const PERSISTENT = "persist:";
/** The characters that are percent-escaped in a partition's directory name. */
const ESCAPED_IN_PATHS = /[^\x21-\x7e]|["#%:<>?[\\\]^`{|}]/gu;

/** How long a partition keeps its Chromium without using it. Tests can shorten this. */
export const idleBrowser = { timeout: 10_000 };

/** Maps Electron's storage type names to those of the DevTools Protocol. */
const STORAGES = {
  cookies: "cookies",
  filesystem: "file_systems",
  indexdb: "indexeddb",
  localstorage: "local_storage",
  shadercache: "shader_cache",
  serviceworkers: "service_workers",
  cachestorage: "cache_storage",
} as const;

/** A session's Chromium process, and its browser context id if the session is in-memory. */
export interface BrowserContext {
  readonly browser: Browser;
  readonly id: string | undefined;
}

const NOT_BUILT = [
  "allowNTLMCredentialsForDomains",
  "clearAuthCache",
  "clearCodeCaches",
  "clearData",
  "clearHostResolverCache",
  "clearSharedDictionaryCache",
  "clearSharedDictionaryCacheForIsolationKey",
  "createInterruptedDownload",
  "disableNetworkEmulation",
  "enableNetworkEmulation",
  "forceReloadProxyConfig",
  "getAllExtensions",
  "getBlobData",
  "getCacheSize",
  "getExtension",
  "getPreloadScripts",
  "getPreloads",
  "getSharedDictionaryInfo",
  "getSharedDictionaryUsageInfo",
  "getStoragePath",
  "isPersistent",
  "isSpellCheckerEnabled",
  "loadExtension",
  "registerLocalAIHandler",
  "registerPreloadScript",
  "removeExtension",
  "removeWordFromSpellCheckerDictionary",
  "resolveHost",
  "resolveProxy",
  "setBluetoothPairingHandler",
  "setCertificateVerifyProc",
  "setCodeCachePath",
  "setDevicePermissionHandler",
  "setDownloadPath",
  "setPreloads",
  "setProxy",
  "setSSLConfig",
  "setSpellCheckerDictionaryDownloadURL",
  "setSpellCheckerEnabled",
  "setUSBProtectedClassesHandler",
  "unregisterPreloadScript",
] as const;

const VALUES_NOT_BUILT = ["extensions", "netLog", "serviceWorkers", "spellCheckerEnabled"] as const;

const Base = emitterWith(unbuilt("session", NOT_BUILT, VALUES_NOT_BUILT));

const preconnects: { partition: string; url: string; numSockets: number }[] = [];

export const readPreconnects = () => [...preconnects];

export class Session extends Base {
  readonly protocol = new ProtocolHandlers();
  readonly webRequest = new WebRequest();
  readonly cookies = new Cookies(this);
  /** Internal: `permissions`, `connections`, `pages` and `zoomFactors` are not part of Electron's API. */
  readonly permissions: PermissionHandlers = { request: null, check: null, displayMedia: null };
  readonly connections = new Connections();
  readonly pages = new Set<Page>();
  readonly zoomFactors = new Map<string, number>();
  readonly #partition: string;
  #context: Promise<BrowserContext> | undefined;
  #idleTimer: NodeJS.Timeout | undefined;
  /** The number of running `#clearInChromium` calls, whose pages are not in `pages`. */
  #runningClears = 0;
  #userAgent: string | undefined;
  readonly #dictionary = new Set<string>();
  #spellCheckerLanguages = [...runSettings().languages];

  constructor(partition: string) {
    super();
    this.#partition = partition;
  }

  get storagePath(): string | null {
    const root = getApplication().sessionDataPath();
    if (this.#partition === "") return root;
    if (!this.#partition.startsWith(PERSISTENT)) return null;
    const name = this.#partition
      .slice(PERSISTENT.length)
      .replaceAll(/[A-Z]/g, (letter) => letter.toLowerCase());
    return join(root, "Partitions", name.replaceAll(ESCAPED_IN_PATHS, encodeURIComponent));
  }

  fetch(input: string | Request, init?: FetchInit): Promise<Response> {
    return fetchInSession(this, input, init);
  }

  downloadURL(url: string): void {
    downloadUrl(this, url);
  }

  setPermissionRequestHandler(handler: PermissionRequestHandler): void {
    this.permissions.request = handler;
  }

  setPermissionCheckHandler(handler: PermissionCheckHandler): void {
    this.permissions.check = handler;
  }

  setDisplayMediaRequestHandler(handler: DisplayMediaRequestHandler, _options?: object): void {
    this.permissions.displayMedia = handler;
  }

  getUserAgent(): string {
    return this.#userAgent ?? getApplication().userAgent();
  }

  /** Does not affect pages that are already open. */
  setUserAgent(userAgent: string, _acceptLanguages?: string): void {
    this.#userAgent = userAgent;
  }

  async clearStorageData({ origin = "*", storages }: ClearStorageDataOptions = {}): Promise<void> {
    const storageTypes = storages?.map((name) => STORAGES[name]).join(",") ?? "all";
    await this.#clearInChromium((devtools) =>
      devtools.send("Storage.clearDataForOrigin", { origin: toBrowserUrl(origin), storageTypes }),
    );
    if (storages?.includes("cookies") ?? true) {
      await this.cookies.removeMatching(origin === "*" ? {} : { domain: new URL(origin).hostname });
    }
  }

  async clearCache(): Promise<void> {
    await this.#clearInChromium((devtools) => devtools.send("Network.clearBrowserCache"));
  }

  /** No-op: Chromium flushes its storage when it exits, even if this process has exited first. */
  flushStorageData(): void {}

  async closeAllConnections(): Promise<void> {
    this.connections.close();
  }

  /** Only records the call for `readPreconnects`. No connection is opened. */
  preconnect({ url, numSockets = 1 }: { url: string; numSockets?: number }): void {
    if (!URL.canParse(url)) throw new TypeError("Must pass non-empty valid url to session.preconnect.");
    preconnects.push({ partition: this.#partition, url, numSockets });
  }

  get availableSpellCheckerLanguages(): string[] {
    return ["de", "en-GB", "en-US", "es", "fr", "it", "nl", "pl", "pt-BR", "pt-PT", "sv", "tr"];
  }

  addWordToSpellCheckerDictionary(word: string): boolean {
    // As in Electron, an in-memory session has no custom dictionary.
    const isPersistent = this.#partition === "" || this.#partition.startsWith("persist:");
    if (isPersistent) this.#dictionary.add(word);
    return isPersistent;
  }

  async listWordsInSpellCheckerDictionary(): Promise<string[]> {
    return [...this.#dictionary];
  }

  getSpellCheckerLanguages(): string[] {
    return this.#spellCheckerLanguages;
  }

  setSpellCheckerLanguages(languages: string[]): void {
    const unknown = languages.find((language) => !this.availableSpellCheckerLanguages.includes(language));
    if (unknown !== undefined)
      throw new Error(`Invalid language code provided: "${unknown}" is not a valid language code`);
    this.#spellCheckerLanguages = [...languages];
  }

  /** Internal: returns the session's browser context, starting Chromium on the first call. */
  openContext(): Promise<BrowserContext> {
    this.#context ??= this.#open();
    this.#closeWhenIdle();
    return this.#context;
  }

  get startedContext(): Promise<BrowserContext> | undefined {
    return this.#context;
  }

  /** Internal: postpones the closing of an idle Chromium. Called whenever its state may be about to change. */
  keepBrowser(): void {
    if (this.#context) this.#closeWhenIdle();
  }

  /** Each persistent partition costs a whole Chromium here, so one without pages or downloads is closed. */
  #closeWhenIdle(): void {
    const profile = this.#profile;
    if (!profile || this.#partition === "") return;
    clearTimeout(this.#idleTimer);
    const closeIfIdle = async () => {
      const { browser } = await this.#context!;
      const cookies = this.pages.size > 0 ? undefined : await this.cookies.jar.read();
      if (this.#idleTimer !== timer || !cookies) return;
      if (browser.downloads.size > 0 || this.#runningClears > 0) return this.#closeWhenIdle();
      this.cookies.jar.takeBack(cookies);
      this.#context = undefined;
      await closeBrowser(profile);
    };
    // A failure means that Chromium is already closing, at quit.
    const timer = setTimeout(() => closeIfIdle().catch(() => {}), idleBrowser.timeout).unref();
    this.#idleTimer = timer;
  }

  async #open(): Promise<BrowserContext> {
    const profile = this.#profile;
    const browser = profile
      ? await openBrowser(profile, this)
      : (await session.defaultSession.openContext()).browser;
    const context = { browser, id: profile ? undefined : await browser.createContext(this) };
    await this.cookies.jar.handOver(context);
    return context;
  }

  /** The default session's directory also holds the application's files, so Chromium gets a subfolder. */
  get #profile(): string | null {
    const { storagePath } = this;
    return storagePath && this.#partition === "" ? join(storagePath, "Browser") : storagePath;
  }

  /** Runs `action` in a temporary hidden page. Skipped if Chromium has never stored anything to clear. */
  async #clearInChromium(action: (devtools: DevtoolsSession) => Promise<unknown>): Promise<void> {
    if (!this.#context && !(this.#profile && existsSync(join(this.#profile, "Default")))) return;
    this.#runningClears += 1;
    try {
      const { browser, id } = await this.openContext();
      // Chromium refuses to create a hidden target while it has no other page.
      const target = await browser.createTarget(id, { hidden: true }).catch(() => browser.createTarget(id));
      await action(target.devtools).finally(() =>
        browser.devtools.sendAndForget("Target.closeTarget", { targetId: target.id }),
      );
    } finally {
      this.#runningClears -= 1;
    }
  }
}

const sessions = new Map<string, Session>();

/** Writes every session's cookies to disk, as Electron does when it quits. */
export async function saveAllCookies(): Promise<void> {
  await Promise.allSettled(sessions.values().map(({ cookies }) => cookies.flushStore()));
}

export const session = {
  get defaultSession(): Session {
    return session.fromPartition("");
  },
  fromPartition(partition: string, _options?: { cache?: boolean }): Session {
    const known = sessions.get(partition);
    if (known) return known;
    const created = new Session(partition);
    sessions.set(partition, created);
    getApplication().sessionCreated(created);
    return created;
  },
  ...unbuilt("session", ["fromPath"]),
};
