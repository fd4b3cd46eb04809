/*
 * Decides for each shell group whether its sessions use the network or the store, and answers
 * their https requests while the group is on disk. A group goes to disk when a session registers
 * while the system is offline, or when two probes confirm a failed load and a build is stored.
 * Both ways end in #setMode, which updates the handlers, starts or stops the probe timer and then
 * informs the hook. While a group is on disk, ticks probe its origins, and the first one that
 * answers brings the whole group back.
 */
import { net, type Session } from "electron";
import { discardBody } from "../../lang/discardBody.ts";
import { sleep } from "../../lang/time.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { type HandledRequest, passThrough } from "./passThrough.ts";
import { shellDocumentPathname } from "./shellDocumentUrls.ts";
import { resolveEligibleShellGroup, type ShellGroup } from "./shellGroups.ts";
import { SHELL_VERSION_PATH, shellVersionSchema } from "./shellManifest.ts";
import { fetchAnonymously, readJsonBody, type ShellOrigin } from "./shellRequests.ts";
import type { ShellStore } from "./shellStore.ts";
import { lookUpRequestedDocument, serveFromStore } from "./storedResponses.ts";

const logger = createLogger("shell-store");

const PROBE_TIMEOUT_MS = 2500;
/**
 * With two probes of at most 2.5 seconds each, a fallback is decided within about 5.4 seconds,
 * apart from the store lookups.
 */
const CONFIRM_DELAY_MS = 400;
/**
 * The first step whose untilTick exceeds the number of failed ticks applies: 0 to 19 wait 3
 * seconds, 20 to 31 wait 10, and later ones the maximum.
 */
const TICK_BACKOFF_MS = [
  { untilTick: 20, delayMs: 3000 },
  { untilTick: 32, delayMs: 10_000 },
];
const TICK_BACKOFF_MAX_MS = 30_000;

type ShellMode = "network" | "disk";
type ModeChangeReason = "os-offline" | "probe-failed" | "origin-reachable";

interface ServingHooks {
  onModeChange(group: ShellGroup, mode: ShellMode, reason: ModeChangeReason): void;
}

interface RegisteredSession {
  readonly session: Session;
  /** The latest origin in each group. A regional workspace has two, because the service redirects its pages. */
  readonly origins: Map<ShellGroup, string>;
  /**
   * Whether the handler was installed successfully. It stays false after a failed attempt, so the
   * next sync tries again.
   */
  isHandled: boolean;
}

/**
 * Switches each group between the network and the store. An https handler takes all of a session's traffic
 * through the main thread, so it is installed only while the group's origins are unreachable.
 */
export class ShellStoreServing {
  readonly #store: ShellStore;
  readonly #hooks: ServingHooks;
  readonly #probeSession: ShellOrigin["session"];
  readonly #diskGroups = new Set<ShellGroup>();
  readonly #sessions = new Map<Session, RegisteredSession>();
  /** The hosts from which the service redirects a workspace's pages, and the ones that they end up on. */
  readonly #redirectedHosts = new Map<string, string>();
  /**
   * Set only while a tick is waiting; undefined during the tick itself.
   */
  #timer: NodeJS.Timeout | undefined;
  #failedTicks = 0;
  #isTicking = false;
  #isDisposed = false;

  constructor(store: ShellStore, hooks: ServingHooks, probeSession: ShellOrigin["session"]) {
    this.#store = store;
    this.#hooks = hooks;
    this.#probeSession = probeSession;
  }

  getMode(group: ShellGroup): ShellMode {
    return this.#diskGroups.has(group) ? "disk" : "network";
  }

  register(session: Session, origin: string): void {
    const group = resolveEligibleShellGroup(new URL(origin));
    if (!group || this.#isDisposed) return;
    const entry = this.#sessions.get(session) ?? { session, origins: new Map(), isHandled: false };
    this.#sessions.set(session, entry);
    // Read before the origin is stored. Only the first registration in a group asks whether the
    // system is online, so a later one cannot push a recovered group back to disk.
    const isKnown = entry.origins.has(group);
    entry.origins.set(group, origin);
    if (!isKnown && !net.isOnline()) this.#setMode(group, "disk", "os-offline");
    // Still needed after #setMode, which does nothing if the group was already on disk and would
    // leave a new session without a handler.
    this.#syncHandler(entry);
  }

  /** Makes the store redirect the pages of a workspace as the service does. Both URLs may have the same host. */
  registerRedirect(session: Session, from: string, to: string): void {
    const [host, targetHost] = [new URL(from).host, new URL(to).host];
    // Set first, then delete: if both hosts are equal, no entry remains. After a redirect from a
    // to b and later from b to a, only the second is left, so the two cannot form a loop.
    this.#redirectedHosts.set(host, targetHost);
    // The host may have redirected before: the workspace has then moved back to it.
    this.#redirectedHosts.delete(targetHost);
    this.register(session, to);
  }

  /** Resolves to true if the store can answer when the URL is loaded again. */
  async handleConnectionFailure(url: URL): Promise<boolean> {
    const target = this.#followRedirect(url);
    // #followRedirect returns the same object if there is no redirect, so the identity check
    // avoids trying one URL twice.
    return (await this.#fallBackFor(target)) || (target !== url && (await this.#fallBackFor(url)));
  }

  async #fallBackFor(url: URL): Promise<boolean> {
    const group = resolveEligibleShellGroup(url);
    if (!group) return false;
    // The probes run only in network mode; a group that is already on disk goes straight to the
    // document lookup.
    const shouldFallBack =
      this.getMode(group) === "network" &&
      (await this.#isUnreachable(url.origin)) &&
      (await this.#store.isCurrentServable(group));
    if (shouldFallBack) this.#setMode(group, "disk", "probe-failed");
    // The mode is read again because it may have changed during the awaits, and because #setMode
    // refuses to switch after dispose.
    if (this.getMode(group) !== "disk") return false;
    // Disk mode alone is not enough: without a stored document for this path, a reload would fail
    // again.
    return (await this.#store.lookupDocument(group, shellDocumentPathname(url))) !== undefined;
  }

  /** Restarts the back-off, if probes are running. */
  probeSoon(): void {
    if (!this.#timer) return;
    // Clearing the timer first makes #syncTicking see none, reset the count and schedule the next
    // probe in 3 seconds.
    this.#cancelTick();
    this.#syncTicking();
  }

  /** Returns all sessions to the network for good. */
  dispose(): void {
    // Set before anything else, so that a probe still under way cannot switch a group back to
    // disk. The hook is not told about this change.
    this.#isDisposed = true;
    this.#diskGroups.clear();
    this.#cancelTick();
    for (const entry of this.#sessions.values()) this.#syncHandler(entry);
  }

  #setMode(group: ShellGroup, mode: ShellMode, reason: ModeChangeReason): void {
    if (this.#isDisposed || this.getMode(group) === mode) return;
    if (mode === "disk") this.#diskGroups.add(group);
    else this.#diskGroups.delete(group);
    // Handlers are in place before the hook runs, so whoever it informs can load pages again at
    // once.
    for (const entry of this.#sessions.values()) this.#syncHandler(entry);
    this.#syncTicking();
    this.#hooks.onModeChange(group, mode, reason);
  }

  #syncHandler(entry: RegisteredSession): void {
    const isWanted = entry.origins.keys().some((group) => this.#diskGroups.has(group));
    if (isWanted === entry.isHandled) return;
    const { session } = entry;
    entry.isHandled = false;
    try {
      // Electron throws if a scheme is handled twice, so an existing https handler is removed
      // before a new one is installed.
      if (!isWanted || session.protocol.isProtocolHandled("https")) session.protocol.unhandle("https");
      if (isWanted) session.protocol.handle("https", (request) => this.#answer(session, request));
      entry.isHandled = isWanted;
    } catch (error) {
      logger.warn(`could not ${isWanted ? "install" : "remove"} the https handler`, error);
    }
  }

  #followRedirect(url: URL): URL {
    const host = this.#redirectedHosts.get(url.host);
    // Changes a copy, so the caller's URL keeps its host. Path and query stay the same.
    return host ? Object.assign(new URL(url), { host }) : url;
  }

  async #answer(session: Session, request: HandledRequest): Promise<Response> {
    try {
      const url = new URL(request.url);
      const target = this.#followRedirect(url);
      // Redirects only if the store has the document for the target; otherwise the request goes on
      // under its original URL.
      if (target !== url && (await lookUpRequestedDocument(this.#store, request, target))) {
        return new Response(null, { status: 302, headers: { location: target.href } });
      }
      const stored = await serveFromStore(this.#store, request);
      if (stored) return stored;
    } catch (error) {
      logger.warn("store lookup failed; passing through", error);
    }
    return passThrough(session, request);
  }

  async #isReachable(origin: string): Promise<boolean> {
    try {
      const target = { session: this.#probeSession, origin };
      const response = await fetchAnonymously(target, SHELL_VERSION_PATH, PROBE_TIMEOUT_MS);
      // A captive portal answers 200 too, but not with a version file.
      if (response.status === 200) return shellVersionSchema.safeParse(await readJsonBody(response)).success;
      // An error status counts as reachable, since something did answer. Timeouts, refused
      // connections, redirects and unreadable JSON end in the catch instead.
      discardBody(response);
      return true;
    } catch {
      return false;
    }
  }

  async #isUnreachable(origin: string): Promise<boolean> {
    if (await this.#isReachable(origin)) return false;
    await sleep(CONFIRM_DELAY_MS);
    return !(await this.#isReachable(origin));
  }

  #syncTicking(): void {
    if (this.#diskGroups.size === 0) {
      // A waiting timer is left alone, so a second group that goes to disk joins the current
      // back-off without restarting it.
      this.#cancelTick();
    } else if (!this.#timer) {
      this.#failedTicks = 0;
      this.#scheduleTick();
    }
  }

  #cancelTick(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }

  #scheduleTick(): void {
    const step = TICK_BACKOFF_MS.find(({ untilTick }) => untilTick > this.#failedTicks);
    this.#timer = setTimeout(async () => {
      this.#timer = undefined;
      await this.#tick();
      // A mode change during the tick may already have scheduled a new timer through #syncTicking.
      // Going on would leave two chains of ticks running.
      if (this.#timer || this.#diskGroups.size === 0) return;
      this.#failedTicks += 1;
      this.#scheduleTick();
    }, step?.delayMs ?? TICK_BACKOFF_MAX_MS).unref();
  }

  async #tick(): Promise<void> {
    // Since no timer is set during a tick, a new one can be scheduled and fire while slow probes
    // are still running. That tick is skipped.
    if (this.#isTicking) return;
    this.#isTicking = true;
    try {
      for (const [group, origin] of this.#sessions.values().flatMap(({ origins }) => origins)) {
        // The mode is checked before each probe, so once one origin has answered, the group's
        // remaining origins are not asked.
        if (this.#diskGroups.has(group) && (await this.#isReachable(origin))) {
          this.#setMode(group, "network", "origin-reachable");
        }
      }
    } finally {
      this.#isTicking = false;
    }
  }
}
