import { join } from "node:path";
import { emitterWith, unbuilt } from "../shell/unbuilt.ts";
import { getApplication } from "./application.ts";
import { type Browser, openBrowser } from "./browserProcess.ts";
import { ProtocolHandlers } from "./protocolHandlers.ts";

const PERSISTENT = "persist:";

/** Where a session's pages live: a browser process, and in it a context in memory or the process's own profile. */
export interface BrowserContext {
  readonly browser: Browser;
  readonly id: string | undefined;
}

const Base = emitterWith(unbuilt("session", []));

export class Session extends Base {
  readonly protocol = new ProtocolHandlers();
  readonly #partition: string;
  #context: Promise<BrowserContext> | undefined;

  constructor(partition: string) {
    super();
    this.#partition = partition;
  }

  get storagePath(): string | null {
    const root = getApplication().sessionDataPath();
    if (this.#partition === "") return root;
    if (!this.#partition.startsWith(PERSISTENT)) return null;
    const name = this.#partition.slice(PERSISTENT.length).toLowerCase();
    return join(root, "Partitions", encodeURIComponent(name));
  }

  /** For the engine. The browser starts at the first call. */
  openContext(): Promise<BrowserContext> {
    this.#context ??= this.#open();
    return this.#context;
  }

  async #open(): Promise<BrowserContext> {
    const { storagePath } = this;
    if (storagePath === null) {
      const { browser } = await session.defaultSession.openContext();
      return { browser, id: await browser.createContext(this) };
    }
    // The default session's directory is the application's own; the browser gets a folder in it.
    const profile = this.#partition === "" ? join(storagePath, "Browser") : storagePath;
    return { browser: await openBrowser(profile, this), id: undefined };
  }
}

const sessions = new Map<string, Session>();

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
};
