/*
 * Keeps one session object for each partition string and connects it to a browser context that
 * starts on first need. The partition decides where data lives: the empty string is the default
 * session in the application's own directory, a "persist:" name gets a directory below it, and any
 * other name lives in memory inside the default session's browser. Settings such as handlers, user
 * agent and languages are only stored on the object. Clearing storage or cache goes to the browser
 * through a short-lived hidden page, and therefore starts the browser if it is not running.
 */
import { join } from "node:path";
import type { ClearStorageDataOptions } from "electron";
import { runSettings } from "../settings.ts";
import { emitterWith, unbuilt } from "../shell/unbuilt.ts";
import { getApplication } from "./applicationHooks.ts";
import { type Browser, openBrowser } from "./browserProcess.ts";
import type { Page } from "./chromiumPage.ts";
import type { DevtoolsSession } from "./connection.ts";
import { Cookies } from "./cookies.ts";
import { Connections } from "./hostMapping.ts";
import type {
  DisplayMediaRequestHandler,
  PermissionCheckHandler,
  PermissionHandlers,
  PermissionRequestHandler,
} from "./permissions.ts";
import { ProtocolHandlers } from "./protocolHandlers.ts";
import { toBrowserUrl } from "./schemes.ts";
import { type FetchInit, fetchInSession } from "./sessionFetch.ts";
import { WebRequest } from "./webRequest.ts";

const PERSISTENT = "persist:";
/** What Chromium replaces in the name of a partition's directory. */
const ESCAPED_IN_PATHS = /[^\x21-\x7e]|["#%:<>?[\\\]^`{|}]/gu;

/** Electron's names of the kinds of storage, and the browser's. */
const STORAGES = {
  cookies: "cookies",
  filesystem: "file_systems",
  indexdb: "indexeddb",
  localstorage: "local_storage",
  shadercache: "shader_cache",
  serviceworkers: "service_workers",
  cachestorage: "cache_storage",
} as const;

/** Where a session's pages live: a browser process, and in it a context in memory or the process's own profile. */
export interface BrowserContext {
  readonly browser: Browser;
  readonly id: string | undefined;
}

const NOT_BUILT = [
  "addWordToSpellCheckerDictionary",
  "allowNTLMCredentialsForDomains",
  "clearAuthCache",
  "clearCodeCaches",
  "clearData",
  "clearHostResolverCache",
  "clearSharedDictionaryCache",
  "clearSharedDictionaryCacheForIsolationKey",
  "createInterruptedDownload",
  "disableNetworkEmulation",
  "downloadURL",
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
  "listWordsInSpellCheckerDictionary",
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

/**
 * Shared by all sessions and kept in call order. Entries are only ever added.
 */
const preconnects: { partition: string; url: string; numSockets: number }[] = [];

export const readPreconnects = () => [...preconnects];

export class Session extends Base {
  /**
   * These initializers run before the constructor body, so the partition is not yet set when the
   * cookie store receives this session. Its constructor must not read the storage path.
   */
  readonly protocol = new ProtocolHandlers();
  readonly webRequest = new WebRequest();
  readonly cookies = new Cookies(this);
  /** For the engine: who decides on what pages may do, the main process's own connections, and the pages. */
  readonly permissions: PermissionHandlers = { request: null, check: null, displayMedia: null };
  readonly connections = new Connections();
  readonly pages = new Set<Page>();
  readonly zoomFactors = new Map<string, number>();
  readonly #partition: string;
  /**
   * Undefined until the first openContext call, then the same promise for the life of the session.
   */
  #context: Promise<BrowserContext> | undefined;
  #userAgent: string | undefined;
  #spellCheckerLanguages = [...runSettings().languages];

  constructor(partition: string) {
    super();
    this.#partition = partition;
  }

  /**
   * Null means that the session is in memory. With the root "/data", the partition "" gives
   * "/data", "persist:Shop A" gives "/data/Partitions/shop%20a", and "shop" gives null.
   */
  get storagePath(): string | null {
    const root = getApplication().sessionDataPath();
    if (this.#partition === "") return root;
    if (!this.#partition.startsWith(PERSISTENT)) return null;
    const name = this.#partition.slice(PERSISTENT.length).toLowerCase();
    // The pattern's u flag matches a character outside the basic plane as a whole. Half of a
    // surrogate pair would make encodeURIComponent throw.
    return join(root, "Partitions", name.replaceAll(ESCAPED_IN_PATHS, encodeURIComponent));
  }

  fetch(input: string | Request, init?: FetchInit): Promise<Response> {
    return fetchInSession(this, input, init);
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
    // The application's value is read on each call, so a change to it shows here until the session
    // has a user agent of its own.
    return this.#userAgent ?? getApplication().userAgent();
  }

  /** Pages that are open already keep theirs. */
  setUserAgent(userAgent: string, _acceptLanguages?: string): void {
    this.#userAgent = userAgent;
  }

  async clearStorageData({ origin = "*", storages }: ClearStorageDataOptions = {}): Promise<void> {
    // For example, ["cookies", "indexdb"] becomes "cookies,indexeddb". Without a list, everything
    // is cleared.
    const storageTypes = storages?.map((name) => STORAGES[name]).join(",") ?? "all";
    await this.#ask((devtools) =>
      devtools.send("Storage.clearDataForOrigin", { origin: toBrowserUrl(origin), storageTypes }),
    );
    // Must follow the clearing, because it looks for differences in what the store holds now.
    await this.cookies.compare();
  }

  async clearCache(): Promise<void> {
    await this.#ask((devtools) => devtools.send("Network.clearBrowserCache"));
  }

  /** The browser writes what is left when it ends, and it outlives this process by that. */
  flushStorageData(): void {}

  async closeAllConnections(): Promise<void> {
    this.connections.close();
  }

  /** Only written down: the browser opens its connections when it needs them. */
  preconnect({ url, numSockets = 1 }: { url: string; numSockets?: number }): void {
    // Checked first, so an invalid URL throws and leaves no entry behind.
    if (!URL.canParse(url)) throw new TypeError("Must pass non-empty valid url to session.preconnect.");
    preconnects.push({ partition: this.#partition, url, numSockets });
  }

  get availableSpellCheckerLanguages(): string[] {
    return ["de", "en-GB", "en-US", "es", "fr", "it", "nl", "pl", "pt-BR", "pt-PT", "sv", "tr"];
  }

  getSpellCheckerLanguages(): string[] {
    return this.#spellCheckerLanguages;
  }

  setSpellCheckerLanguages(languages: string[]): void {
    // The whole list is checked before anything is stored, so one bad code leaves the former
    // languages in place. The comparison is exact: "en-US" passes and "en-us" throws.
    const unknown = languages.find((language) => !this.availableSpellCheckerLanguages.includes(language));
    if (unknown !== undefined)
      throw new Error(`Invalid language code provided: "${unknown}" is not a valid language code`);
    // A copy, so that later changes to the caller's array cannot bring in unchecked codes.
    this.#spellCheckerLanguages = [...languages];
  }

  /** For the engine. The browser starts at the first call. */
  openContext(): Promise<BrowserContext> {
    // The promise is stored before the browser is up, so calls made during the start share it and
    // do not open a second browser.
    this.#context ??= this.#open();
    return this.#context;
  }

  /**
   * Lets a caller find out whether a browser was requested without starting one. The promise may
   * still be pending.
   */
  get startedContext(): Promise<BrowserContext> | undefined {
    return this.#context;
  }

  async #open(): Promise<BrowserContext> {
    const { storagePath } = this;
    if (storagePath === null) {
      // An in-memory session borrows the default session's browser, starting it if necessary, and
      // is separated from it by the context id. The default session has a storage path, so this
      // call does not recurse further.
      const { browser } = await session.defaultSession.openContext();
      return { browser, id: await browser.createContext(this) };
    }
    // The default session's directory is the application's own; the browser gets a folder in it.
    const profile = this.#partition === "" ? join(storagePath, "Browser") : storagePath;
    return { browser: await openBrowser(profile, this), id: undefined };
  }

  /** Some questions about a session only a page of it can be asked; this one exists for that long. */
  async #ask<T>(question: (devtools: DevtoolsSession) => Promise<T>): Promise<T> {
    const { browser, id } = await this.openContext();
    // The page is created in this session's own context, so that the question concerns this
    // session's data and not that of others in the same browser.
    const target = await browser.createTarget(id, { hidden: true });
    try {
      return await question(target.devtools);
    } finally {
      // Runs after a failed question too, so no hidden page is left open. The answer does not wait
      // for the page to close.
      browser.devtools.tell("Target.closeTarget", { targetId: target.id });
    }
  }
}

/**
 * Keyed by the exact partition string. Sessions are never removed, so repeated lookups return the
 * same object with its handlers and settings.
 */
const sessions = new Map<string, Session>();

export const session = {
  // A getter, so that loading this module does not yet create a session or need the application.
  get defaultSession(): Session {
    return session.fromPartition("");
  },
  fromPartition(partition: string, _options?: { cache?: boolean }): Session {
    const known = sessions.get(partition);
    if (known) return known;
    const created = new Session(partition);
    // Registered before the application is told, so that a lookup of the same partition during
    // that call finds this session and does not create another.
    sessions.set(partition, created);
    getApplication().sessionCreated(created);
    return created;
  },
  ...unbuilt("session", ["fromPath"]),
};
