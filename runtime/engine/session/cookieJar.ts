import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Protocol } from "devtools-protocol";
import type { Cookie } from "electron";
import type { BrowserContext, Session } from "./session.ts";

const SAME_SITE = { no_restriction: "None", lax: "Lax", strict: "Strict", unspecified: undefined } as const;

/**
 * Holds a session's cookies: in the session's Chromium while that is running, and in memory
 * otherwise. Between runs they are in the file "Cookies", which only `save` writes. As in
 * Electron, a killed process therefore loses the changes since its last flush.
 */
export class CookieJar {
  readonly #session: Session;
  #held: Cookie[] | undefined;
  #savedText = "[]";

  constructor(session: Session) {
    this.#session = session;
  }

  async read(): Promise<Cookie[]> {
    if (!this.#session.startedContext) return structuredClone(this.#readHeld());
    const { browser, id: browserContextId } = await this.#session.startedContext;
    const { cookies } = await browser.devtools.send("Storage.getCookies", { browserContextId });
    return cookies.map(fromChromium);
  }

  /** Replaces any cookies with the same name, domain and path. Writing an expired cookie deletes them. */
  async write(cookies: readonly Cookie[]): Promise<void> {
    this.#session.keepBrowser();
    if (this.#session.startedContext) return writeToChromium(await this.#session.startedContext, cookies);
    const replaced = new Set(cookies.map(identifyCookie));
    this.#held = [...this.#readHeld().filter((held) => !replaced.has(identifyCookie(held))), ...cookies];
  }

  /** Called with Chromium's cookies just before it is closed. */
  takeBack(cookies: Cookie[]): void {
    this.#held = cookies;
  }

  /** Called when Chromium has started and before any page uses it. */
  handOver(context: BrowserContext): Promise<void> {
    return writeToChromium(context, this.#readHeld());
  }

  async save(): Promise<void> {
    const { storagePath } = this.#session;
    if (storagePath === null || !this.#held) return;
    const text = JSON.stringify((await this.read()).filter((cookie) => !cookie.session));
    if (text === this.#savedText) return;
    mkdirSync(storagePath, { recursive: true });
    writeFileSync(join(storagePath, "Cookies-journal"), text, { mode: 0o600 });
    renameSync(join(storagePath, "Cookies-journal"), join(storagePath, "Cookies"));
    this.#savedText = text;
  }

  #readHeld(): Cookie[] {
    this.#held ??= this.#load();
    return this.#held.filter((cookie) => !isExpired(cookie));
  }

  #load(): Cookie[] {
    const { storagePath } = this.#session;
    const file = storagePath && join(storagePath, "Cookies");
    if (file && existsSync(file)) this.#savedText = readFileSync(file, "utf8");
    return JSON.parse(this.#savedText);
  }
}

export function identifyCookie({ name, domain, path }: Cookie): string {
  return JSON.stringify([name, domain, path]);
}

export function isExpired({ expirationDate = Number.POSITIVE_INFINITY }: Cookie): boolean {
  return expirationDate * 1000 <= Date.now();
}

async function writeToChromium({ browser, id }: BrowserContext, cookies: readonly Cookie[]): Promise<void> {
  if (cookies.length === 0) return;
  await browser.devtools.send("Storage.setCookies", {
    cookies: cookies.map(toChromium),
    browserContextId: id,
  });
}

function toChromium(cookie: Cookie): Protocol.Network.CookieParam {
  const { name, value, domain = "", hostOnly, path, secure, httpOnly, expirationDate, sameSite } = cookie;
  return {
    // Chromium marks a cookie as secure if its URL is https, so make the scheme match `secure`.
    url: `${secure ? "https" : "http"}://${domain.replace(/^\./, "")}/`,
    domain: hostOnly ? undefined : domain,
    name,
    value,
    path,
    secure,
    httpOnly,
    // 0 would make it a session cookie.
    expires: expirationDate === undefined ? undefined : Math.max(1, expirationDate),
    sameSite: SAME_SITE[sameSite],
  };
}

function fromChromium({ domain, expires, session, sameSite, ...cookie }: Protocol.Network.Cookie): Cookie {
  const { name, value, path, secure, httpOnly } = cookie;
  const policy = Object.entries(SAME_SITE).find(([, known]) => known === sameSite)?.[0] as Cookie["sameSite"];
  const lasting = session ? {} : { expirationDate: Math.floor(expires) };
  const hostOnly = !domain.startsWith(".");
  return { name, value, domain, hostOnly, path, secure, httpOnly, session, ...lasting, sameSite: policy };
}
