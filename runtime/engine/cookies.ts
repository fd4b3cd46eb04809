import type { Protocol } from "devtools-protocol";
import type { Cookie, CookiesGetFilter, CookiesSetDetails } from "electron";
import { createEvent, emitSafely } from "../shell/shellEvents.ts";
import { emitterWith, unbuilt } from "../shell/unbuilt.ts";
import type { Session } from "./session.ts";
import { parseSetCookie } from "./setCookie.ts";

const CHECK_INTERVAL = 500;

const SAME_SITE = { no_restriction: "None", lax: "Lax", strict: "Strict", unspecified: undefined } as const;

/**
 * Implements `session.cookies`. The DevTools Protocol has no cookie change event, so while 'changed' has
 * listeners the store is compared with a snapshot: after each known write, and on a timer for pages' writes.
 */
export class Cookies extends emitterWith(unbuilt("cookies", [])) {
  readonly #session: Session;
  #known: ReadonlyMap<string, Cookie> | undefined;
  #comparing: Promise<void> = Promise.resolve();
  #checks: NodeJS.Timeout | undefined;

  constructor(session: Session) {
    super();
    this.#session = session;
    this.on("newListener", (name) => {
      if (name !== "changed" || this.#checks) return;
      this.#checks = setInterval(() => this.compare(), CHECK_INTERVAL).unref();
      void this.compare();
    });
    this.on("removeListener", () => {
      if (this.listenerCount("changed") > 0) return;
      clearInterval(this.#checks);
      this.#checks = undefined;
      this.#known = undefined;
    });
  }

  async get({ url, domain, ...exact }: CookiesGetFilter): Promise<Cookie[]> {
    const address = url ? new URL(url) : undefined;
    const cookies = await this.#readAll();
    return cookies.filter(
      (cookie) =>
        (!address || isVisibleAt(cookie, address)) &&
        (domain === undefined || isWithin(cookie.domain!, domain)) &&
        Object.entries(exact).every(
          ([name, value]) => value === undefined || cookie[name as keyof Cookie] === value,
        ),
    );
  }

  async set(details: CookiesSetDetails): Promise<void> {
    const {
      url,
      name = "",
      value = "",
      domain,
      path,
      secure,
      httpOnly,
      expirationDate,
      sameSite = "lax",
    } = details;
    if (!URL.canParse(url)) throw new Error("Failed to get cookie domain");
    await this.#write({
      url,
      name,
      value,
      domain: domain && withDot(domain),
      path: path ?? "/",
      secure: secure ?? sameSite === "no_restriction",
      httpOnly: httpOnly ?? false,
      expires: expirationDate,
      sameSite: SAME_SITE[sameSite],
    });
  }

  async remove(url: string, name: string): Promise<void> {
    const { browser, id: browserContextId } = await this.#session.openContext();
    const cookies = (await this.get({ url, name })).map(({ domain, hostOnly, path }) => ({
      ...(hostOnly ? { url: new URL(path!, url).href } : { domain }),
      name,
      value: "",
      path,
      expires: 1,
    }));
    if (cookies.length > 0) await browser.devtools.send("Storage.setCookies", { cookies, browserContextId });
    await this.compare();
  }

  /**
   * Only waits for a Chromium that is already starting. Chromium writes its cookies when it exits, even if
   * this process has exited first.
   */
  async flushStore(): Promise<void> {
    await this.#session.startedContext;
  }

  /** Internal: returns the `Cookie` header value for a request to `url`. */
  async headerFor(url: URL): Promise<string> {
    const cookies = await this.get({ url: url.href });
    return cookies
      .toSorted((left, right) => right.path!.length - left.path!.length)
      .map(({ name, value }) => (name ? `${name}=${value}` : value))
      .join("; ");
  }

  /** Internal: stores the `Set-Cookie` headers of a response from `url`. */
  async store(url: URL, headers: readonly string[]): Promise<void> {
    for (const header of headers) {
      const cookie = parseSetCookie(header, url);
      if (cookie) await this.#write(cookie);
    }
  }

  /** Internal: emits 'changed' for every difference from the last snapshot. */
  compare(): Promise<void> {
    if (!this.#checks) return Promise.resolve();
    // The comparison fails once Chromium has exited, when there are no more changes to report.
    this.#comparing = this.#comparing.then(() => this.#compareOnce()).catch(() => {});
    return this.#comparing;
  }

  async #compareOnce(): Promise<void> {
    const present = new Map((await this.#readAll()).map((cookie) => [identify(cookie), cookie]));
    const former = this.#known ?? present;
    this.#known = present;
    this.#emitChanges(former, present);
  }

  async #write({ url, ...given }: Protocol.Network.CookieParam): Promise<void> {
    // Chromium marks a cookie as secure if its URL is https, so make the scheme match `secure`.
    const cookie = { ...given, url: url!.replace(/^https?:/, given.secure ? "https:" : "http:") };
    const { browser, id: browserContextId } = await this.#session.openContext();
    // Wait for the first snapshot, so that a listener that was just added sees this write as a change.
    await this.#comparing;
    await browser.devtools.send("Storage.setCookies", { cookies: [cookie], browserContextId });
    await this.compare();
  }

  async #readAll(): Promise<Cookie[]> {
    const { browser, id: browserContextId } = await this.#session.openContext();
    const { cookies } = await browser.devtools.send("Storage.getCookies", { browserContextId });
    return cookies.map(describe);
  }

  #emitChanges(former: ReadonlyMap<string, Cookie>, present: ReadonlyMap<string, Cookie>): void {
    const emitChange = (cookie: Cookie, cause: string, removed: boolean) =>
      emitSafely(this, "changed", createEvent(), cookie, cause, removed);
    for (const [key, cookie] of former) {
      if (present.has(key)) continue;
      const isExpired = (cookie.expirationDate ?? Number.POSITIVE_INFINITY) * 1000 <= Date.now();
      emitChange(cookie, isExpired ? "expired" : "explicit", true);
    }
    for (const [key, cookie] of present) {
      const old = former.get(key);
      if (old && JSON.stringify(old) === JSON.stringify(cookie)) continue;
      if (old) emitChange(old, "overwrite", true);
      emitChange(cookie, "inserted", false);
    }
  }
}

function describe({ domain, expires, session, sameSite, ...cookie }: Protocol.Network.Cookie): Cookie {
  const { name, value, path, secure, httpOnly } = cookie;
  const policy = Object.entries(SAME_SITE).find(([, known]) => known === sameSite)?.[0] as Cookie["sameSite"];
  const lasting = session ? {} : { expirationDate: Math.floor(expires) };
  const hostOnly = !domain.startsWith(".");
  return { name, value, domain, hostOnly, path, secure, httpOnly, session, ...lasting, sameSite: policy };
}

function identify({ name, domain, path }: Cookie): string {
  return JSON.stringify([name, domain, path]);
}

function withDot(domain: string): string {
  return domain.startsWith(".") ? domain : `.${domain}`;
}

function isWithin(host: string, domain: string): boolean {
  return withDot(host).endsWith(withDot(domain));
}

function isVisibleAt({ domain = "", hostOnly, path = "/", secure }: Cookie, url: URL): boolean {
  const host = url.hostname;
  const isHost = hostOnly ? host === domain : isWithin(host, domain);
  const isPath = url.pathname === path || url.pathname.startsWith(path.endsWith("/") ? path : `${path}/`);
  const isSecure = !secure || url.protocol === "https:" || host === "localhost" || host === "127.0.0.1";
  return isHost && isPath && isSecure;
}
