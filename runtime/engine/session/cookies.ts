import { isDeepStrictEqual } from "node:util";
import type { Cookie, CookiesGetFilter, CookiesSetDetails } from "electron";
import { createEvent, emitSafely } from "../../shell/shellEvents.ts";
import { emitterWith, unbuilt } from "../../shell/unbuilt.ts";
import { CookieJar, identifyCookie, isExpired } from "./cookieJar.ts";
import type { Session } from "./session.ts";
import { parseSetCookie } from "./setCookie.ts";

const CHECK_INTERVAL = 500;
const LONGEST_LIFE_SECONDS = 400 * 86_400;

/**
 * Implements `session.cookies`. The DevTools Protocol has no cookie change event, so while 'changed' has
 * listeners the store is compared with a snapshot: after each known write, and on a timer for pages' writes.
 */
export class Cookies extends emitterWith(unbuilt("cookies", [])) {
  /** Internal: not part of Electron's API. */
  readonly jar: CookieJar;
  #known: ReadonlyMap<string, Cookie> | undefined;
  #comparing: Promise<void> = Promise.resolve();
  #checks: NodeJS.Timeout | undefined;

  constructor(session: Session) {
    super();
    this.jar = new CookieJar(session);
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
    const cookies = await this.jar.read();
    return cookies.filter(
      (cookie) =>
        (!address || isVisibleAt(cookie, address)) &&
        (domain === undefined || isWithin(cookie.domain!, domain) || coversHost(cookie, domain)) &&
        Object.entries(exact).every(
          ([name, value]) => value === undefined || cookie[name as keyof Cookie] === value,
        ),
    );
  }

  async set(details: CookiesSetDetails): Promise<void> {
    const cookie = toCookie(details);
    if (!cookie)
      throw new Error("Failed to set cookie - The cookie was set with an invalid Domain attribute.");
    await this.#write([cookie]);
  }

  /** Removes every cookie of that name that is visible at `url`, whatever its domain. */
  async remove(url: string, name: string): Promise<void> {
    await this.removeMatching({ url, name });
  }

  flushStore(): Promise<void> {
    return this.jar.save();
  }

  /** Internal: removes the cookies that `get` returns for the filter. */
  async removeMatching(filter: CookiesGetFilter): Promise<void> {
    const cookies = await this.get(filter);
    await this.#write(cookies.map((cookie) => ({ ...cookie, value: "", expirationDate: 1 })));
  }

  /** Internal: returns the `Cookie` header value for a request to `url`. */
  async headerFor(url: URL): Promise<string> {
    const cookies = await this.get({ url: url.href });
    const header = cookies
      .toSorted((left, right) => right.path!.length - left.path!.length)
      .map(({ name, value }) => (name ? `${name}=${value}` : value))
      .join("; ");
    // Chromium sends UTF-8, and Node.js takes one character for each byte.
    return Buffer.from(header).toString("latin1");
  }

  /** Internal: stores the `Set-Cookie` headers of a response from `url`. */
  async store(url: URL, headers: readonly string[]): Promise<void> {
    for (const header of headers) {
      const details = parseSetCookie(header, url);
      const cookie = details && toCookie(details);
      if (cookie) await this.#write([cookie]);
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
    const present = new Map((await this.jar.read()).map((cookie) => [identifyCookie(cookie), cookie]));
    const former = this.#known ?? present;
    this.#known = present;
    this.#emitChanges(former, present);
  }

  async #write(cookies: readonly Cookie[]): Promise<void> {
    // Wait for the first snapshot, so that a listener that was just added sees this write as a change.
    await this.#comparing;
    await this.jar.write(cookies);
    await this.compare();
  }

  #emitChanges(former: ReadonlyMap<string, Cookie>, present: ReadonlyMap<string, Cookie>): void {
    const emitChange = (cookie: Cookie, cause: string, removed: boolean) =>
      emitSafely(this, "changed", createEvent(), cookie, cause, removed);
    for (const [key, cookie] of former) {
      if (!present.has(key)) emitChange(cookie, isExpired(cookie) ? "expired" : "explicit", true);
    }
    for (const [key, cookie] of present) {
      const old = former.get(key);
      if (isDeepStrictEqual(old, cookie)) continue;
      if (old) emitChange(old, "overwrite", true);
      emitChange(
        cookie,
        old?.value === cookie.value ? "inserted-no-value-change-overwrite" : "inserted",
        false,
      );
    }
  }
}

/** Applies Electron's defaults. Returns undefined if the URL's host may not set a cookie for `domain`. */
function toCookie(details: CookiesSetDetails): Cookie | undefined {
  const { url, name = "", value = "", domain, path = "/", expirationDate, sameSite = "lax" } = details;
  const host = URL.parse(url)?.hostname;
  if (!host || (domain && !isWithin(host, domain))) return undefined;
  const latestExpiry = Date.now() / 1000 + LONGEST_LIFE_SECONDS;
  return {
    name,
    value,
    domain: domain ? withDot(domain) : host,
    hostOnly: !domain,
    path,
    secure: details.secure ?? sameSite === "no_restriction",
    httpOnly: details.httpOnly ?? false,
    session: expirationDate === undefined,
    ...(expirationDate !== undefined && {
      expirationDate: Math.floor(Math.min(expirationDate, latestExpiry)),
    }),
    sameSite,
  };
}

function withDot(domain: string): string {
  return domain.startsWith(".") ? domain : `.${domain}`;
}

function isWithin(host: string, domain: string): boolean {
  return withDot(host).endsWith(withDot(domain));
}

function coversHost({ domain = "", hostOnly }: Cookie, host: string): boolean {
  return hostOnly ? host === domain : isWithin(host, domain);
}

function isVisibleAt(cookie: Cookie, { hostname, pathname, protocol }: URL): boolean {
  const { path = "/", secure } = cookie;
  const isPath = pathname === path || pathname.startsWith(path.endsWith("/") ? path : `${path}/`);
  const isSecure = !secure || protocol === "https:" || hostname === "localhost" || hostname === "127.0.0.1";
  return coversHost(cookie, hostname) && isPath && isSecure;
}
