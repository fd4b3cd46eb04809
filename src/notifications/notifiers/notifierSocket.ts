/*
 * Maintains a workspace's notifier connection: it obtains a token, opens a socket, authenticates,
 * and then passes frames to the handlers. `#connect` starts each attempt, and `#replaceSocket`
 * ends one and schedules the next after a growing delay. Every attempt and every close raises
 * `#epoch`, and code that has awaited a token compares its own epoch before it touches shared
 * state. Token failures are counted across connections until one lasts long enough; too many of
 * them, or a terminal error, stop the socket for good. All timers hang on one abort signal, which
 * also serves as the stopped flag.
 */
import { net, session, type WebSocket } from "electron";
import * as z from "zod/mini";
import { BackgroundTimer } from "../../lang/backgroundTimer.ts";
import { getErrorMessage } from "../../lang/errors.shared.ts";
import { MAX_TIMEOUT_MS, MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { isBoundedString, tryParseJson } from "../../lang/values.shared.ts";
import { getAccessTokenWorkspaceUser } from "../../palvix/api/accessTokenUser.shared.ts";
import { getPalvixApiErrorStatus } from "../../palvix/api/apiErrors.shared.ts";
import { getRemainingTokenMs } from "../../palvix/api/serviceTime.ts";
import { lenient } from "./lenientFields.ts";
import type { NotifierLog } from "./notifierRequests.ts";
import type { NotifierTarget, TokenSource } from "./notifierTarget.ts";

const WS_PROTOCOL = "zorbel-ws-v1";
const HEARTBEAT_TYPE = "--heartbeat--";

const HEARTBEAT_INTERVAL_MS = 14_000;
/**
 * Longer than the heartbeat interval, so one heartbeat tick passes while an answer is still
 * awaited. `#armHeartbeat` allows for that.
 */
const PONG_TIMEOUT_MS = 18_000;
const AUTHENTICATION_TIMEOUT_MS = 15_000;
const RECONNECT_BASE_MS = 1000;
const RECONNECT_MAX_MS = 30_000;
/**
 * A token with 600 seconds left is renewed after 510.
 */
const REAUTH_LEAD_MS = 90_000;
/**
 * Keeps a token that is about to expire, or already has, from being renewed in a tight loop.
 */
const REAUTH_MIN_DELAY_MS = 5000;
/** A connection that has lasted this long resets the back-off and the failure count. */
const HEALTHY_CONNECTION_MS = MS_PER_MINUTE;
/**
 * The fourth failure gives up; the first three lead to another attempt.
 */
const MAX_CONSECUTIVE_AUTH_FAILURES = 4;
const MAX_FRAME_LENGTH = 4_194_304;

/** Errors for which another access token may help. */
const TOKEN_ERROR_KEYS: ReadonlySet<string> = new Set([
  "ACCESS_TOKEN_EXPIRED",
  "ACCESS_TOKEN_INVALID",
  "ACCESS_TOKEN_NOT_DEFINED",
  "REFRESH_TOKEN_REVOKED",
  "REFRESH_TOKEN_EXPIRED",
  "REFRESH_TOKEN_INVALID",
  "REFRESH_TOKEN_NOT_DEFINED",
]);
/** Errors that no retry can clear. */
const TERMINAL_ERROR_KEYS: ReadonlySet<string> = new Set(["REALTIME_HOME_UNAVAILABLE", "FORBIDDEN_ACCESS"]);

const frameSchema = z.object({ type: z.string(), data: z.optional(z.unknown()) });
const errorDataSchema = z.object({ key: lenient(z.string()) });

export interface NotifierSocketHandlers {
  /** Called only for the frames of an authenticated connection. */
  readonly onFrame: (type: string, data: unknown) => void;
  /** Called once per connection. `isReconnect` is true if an earlier one was authenticated too. */
  readonly onAuthenticated: (isReconnect: boolean, userId: number) => void;
  /** Called when an authenticated connection ends, except through `stop`. */
  readonly onDown: (reason: string) => void;
  /** Called once, after the socket has stopped itself for good. */
  readonly onUnhealthy: (reason: string) => void;
}

interface Identity {
  readonly token: string;
  readonly userId: number;
}

/** True if the token could not be obtained for a reason that is likely to pass. */
function isNetworkTokenFailure(error: unknown): boolean {
  const status = getPalvixApiErrorStatus(error);
  // An API error is judged by its status alone: 503 is likely to pass, while 401 counts as a
  // permanent failure.
  if (status !== undefined) return status === 0 || status === 408 || status === 429 || status >= 500;
  // `fetch` reports network failures as a `TypeError`, and Chromium's network stack as
  // "net::ERR_…". Any other error, such as a missing account, counts against the limit.
  return error instanceof TypeError || (error instanceof Error && error.message.startsWith("net::ERR_"));
}

/** Keeps one authenticated WebSocket to a workspace open, and reconnects until it is stopped or refused. */
export class NotifierSocket {
  readonly #target: NotifierTarget;
  readonly #getToken: TokenSource;
  readonly #handlers: NotifierSocketHandlers;
  readonly #log: NotifierLog;
  /**
   * Must be declared before `#timers`: fields are initialised in order, and `#createTimer` reads
   * this signal.
   */
  readonly #stopping = new AbortController();
  readonly #timers = {
    reconnect: this.#createTimer(),
    heartbeat: this.#createTimer(),
    pong: this.#createTimer(),
    authentication: this.#createTimer(),
    healthy: this.#createTimer(),
    reauthentication: this.#createTimer(),
  };
  #socket: WebSocket | undefined;
  #isAuthenticated = false;
  /**
   * Survives a change of socket, unlike `#isAuthenticated`, and so tells a reconnect from the
   * first connection.
   */
  #hasAuthenticatedBefore = false;
  /** Reconnects since the last healthy connection. */
  #attempt = 0;
  /**
   * Counts tokens refused by the service together with permanent failures to obtain one.
   * Authentication alone does not reset it, or a service that accepts each token and then refuses
   * it would be retried forever.
   */
  #authFailures = 0;
  /** Counts connection attempts and closes, so that a late result of an earlier one is recognised. */
  #epoch = 0;
  /**
   * The token last used on the connection. It is named as the rejected one after a refusal, and
   * its expiry sets the time of the next renewal.
   */
  #token: string | undefined;

  constructor(
    target: NotifierTarget,
    getToken: TokenSource,
    handlers: NotifierSocketHandlers,
    log: NotifierLog,
  ) {
    this.#target = target;
    this.#getToken = getToken;
    this.#handlers = handlers;
    this.#log = log;
  }

  start(): void {
    void this.#connect();
  }

  /** Calls no handler. A stopped socket cannot be started again. */
  stop(): void {
    // Aborting comes first, because `#closeSocket` would otherwise report `onDown`.
    this.#stopping.abort();
    this.#closeSocket("stopped");
  }

  /**
   * Skips any pending delay and starts the back-off over, but keeps the count of token failures.
   * An authenticated connection is reported as down first.
   */
  reconnectNow(reason: string): void {
    if (this.#isStopped) return;
    this.#log.info("Reconnecting the workspace notifier", { reason });
    this.#attempt = 0;
    this.#closeSocket(reason);
    void this.#connect();
  }

  get #isStopped(): boolean {
    return this.#stopping.signal.aborted;
  }

  #isCurrent(epoch: number): boolean {
    return !this.#isStopped && this.#epoch === epoch;
  }

  #createTimer(): BackgroundTimer {
    return new BackgroundTimer(this.#stopping.signal);
  }

  /**
   * Ends the current attempt in whatever state it is, even while it still waits for a token: the
   * raised epoch makes the late result void. All timers are cancelled, including the one for
   * reconnecting, so a new attempt must be scheduled after this call and not before.
   */
  #closeSocket(reason: string): void {
    this.#epoch += 1;
    for (const timer of Object.values(this.#timers)) timer.cancel();
    const [socket, wasAuthenticated] = [this.#socket, this.#isAuthenticated];
    this.#socket = undefined;
    this.#isAuthenticated = false;
    if (socket) {
      // Without this, the close event of the old socket would reach `#replaceSocket` and tear down
      // its successor.
      socket.onopen = socket.onmessage = socket.onerror = socket.onclose = null;
      try {
        socket.close();
      } catch {
        // The socket is no longer used, so a failed close does not matter.
      }
    }
    // Reported last, when the fields are already cleared, so a handler that calls back into this
    // object finds no half-closed connection.
    if (wasAuthenticated && !this.#isStopped) this.#handlers.onDown(reason);
  }

  #replaceSocket(reason: string, rejectedToken?: string): void {
    this.#closeSocket(reason);
    this.#scheduleReconnect(reason, rejectedToken);
  }

  #scheduleReconnect(reason: string, rejectedToken?: string): void {
    // A reconnect that is already scheduled stands, with its delay and its rejected token.
    if (this.#isStopped || this.#timers.reconnect.isArmed) return;
    // The delays run 1, 2, 4, 8 and 16 seconds, then stay at 30, since the next step of 32 exceeds
    // the maximum.
    const baseMs = Math.min(RECONNECT_MAX_MS, RECONNECT_BASE_MS * 2 ** Math.min(this.#attempt, 6));
    // Yields 80 to 120 per cent, so the first delay lies between 800 and 1200 ms. The spread keeps
    // clients that lost their connections together from returning together.
    const percentage = 80 + Math.floor(Math.random() * 41);
    const delayMs = Math.round((baseMs * percentage) / 100);
    this.#attempt += 1;
    this.#log.info("Workspace notifier reconnect scheduled", { reason, delayMs });
    this.#timers.reconnect.arm(delayMs, () => void this.#connect(rejectedToken));
  }

  #markUnhealthy(reason: string): void {
    this.#log.warn("Workspace notifier cannot serve this workspace", { reason });
    // Stopping first means that no `onDown` precedes `onUnhealthy`, even if the connection was
    // authenticated.
    this.stop();
    this.#handlers.onUnhealthy(reason);
  }

  /** Returns true if this was one failure too many, and the socket has given up. */
  #countAuthFailure(reason: string): boolean {
    this.#authFailures += 1;
    if (this.#authFailures < MAX_CONSECUTIVE_AUTH_FAILURES) return false;
    this.#markUnhealthy(reason);
    return true;
  }

  /**
   * Returns undefined on failure instead of throwing. By then a permanent failure has been
   * counted, which may have stopped the socket, so callers must check the epoch afterwards.
   */
  async #resolveIdentity(epoch: number, rejectedToken?: string): Promise<Identity | undefined> {
    try {
      const token = await this.#getToken(rejectedToken);
      // Sending the same token again would only be refused again. The error thrown here is not a
      // network failure, so it counts towards the limit.
      if (rejectedToken !== undefined && token === rejectedToken) {
        throw new Error("Token refresh returned the rejected access token");
      }
      return { token, userId: Number(getAccessTokenWorkspaceUser(token, this.#target).userId) };
    } catch (error) {
      // A failure that belongs to an abandoned attempt is neither logged nor counted.
      if (!this.#isCurrent(epoch)) return undefined;
      const network = isNetworkTokenFailure(error);
      this.#log.warn("Workspace notifier could not obtain an access token", {
        failures: this.#authFailures + (network ? 0 : 1),
        network,
        error: getErrorMessage(error),
      });
      if (!network) this.#countAuthFailure("token-unavailable");
      return undefined;
    }
  }

  async #connect(rejectedToken?: string): Promise<void> {
    if (this.#isStopped) return;
    this.#epoch += 1;
    const epoch = this.#epoch;
    const identity = await this.#resolveIdentity(epoch, rejectedToken);
    // During the wait the socket may have been stopped, or another attempt started, which then
    // owns the shared fields.
    if (!this.#isCurrent(epoch)) return;
    // The rejected token is carried along, so the next attempt still asks for a different one.
    if (!identity) return this.#scheduleReconnect("token", rejectedToken);

    this.#token = identity.token;
    let socket: WebSocket;
    try {
      socket = this.#openSocket(epoch);
    } catch (error) {
      this.#log.warn("Workspace notifier socket could not be created", { error: getErrorMessage(error) });
      return this.#scheduleReconnect("create");
    }
    this.#socket = socket;
    // Covers the opening of the socket as well as the answer to the authentication, and runs until
    // an "authenticated" frame cancels it.
    this.#timers.authentication.arm(AUTHENTICATION_TIMEOUT_MS, () =>
      this.#replaceSocket("authentication-timeout"),
    );
    socket.onopen = () => this.#sendAuthenticate(identity);
    socket.onmessage = ({ data }: { data: unknown }) => this.#handleMessage(data, identity.userId);
    socket.onclose = ({ code }: { code: number }) => this.#replaceSocket(`close ${code}`);
  }

  #openSocket(epoch: number): WebSocket {
    const url = new URL(this.#target.socketUrl);
    url.searchParams.set("auth_epoch", String(epoch));
    return new net.WebSocket(url.href, {
      session: session.fromPartition(this.#target.partition),
      protocols: [WS_PROTOCOL],
    });
  }

  /** Returns false if the socket is not open. */
  #send(type: string, data: object): boolean {
    if (this.#socket?.readyState !== net.WebSocket.OPEN) return false;
    try {
      this.#socket.send(JSON.stringify({ type, data }));
      return true;
    } catch {
      return false;
    }
  }

  #sendAuthenticate({ token, userId }: Identity): void {
    this.#send("authenticate", { token, user_id: userId, client_type: "web" });
  }

  #handleMessage(message: unknown, userId: number): void {
    if (!isBoundedString(message, MAX_FRAME_LENGTH)) return;
    // Any frame proves that the connection is alive.
    this.#timers.pong.cancel();
    // Text that does not parse is dropped here, but it has already counted as a sign of life
    // above.
    const frame = frameSchema.safeParse(tryParseJson(message)).data;
    if (!frame) return;
    const { type, data } = frame;
    // An "authenticated" frame is consumed here. An error that does not concern the connection
    // falls through to `onFrame` like other frames, and frames that arrive before authentication
    // are dropped.
    if (type === "authenticated") this.#handleAuthenticated(userId);
    else if (type === "error" && this.#handleErrorFrame(errorDataSchema.safeParse(data).data?.key)) return;
    else if (this.#isAuthenticated) this.#handlers.onFrame(type, data);
  }

  /** Returns false if the error does not concern the connection. */
  #handleErrorFrame(key: string | undefined): boolean {
    if (key === undefined) return false;
    if (TERMINAL_ERROR_KEYS.has(key)) {
      this.#markUnhealthy(key);
      return true;
    }
    if (!TOKEN_ERROR_KEYS.has(key)) return false;
    // Naming the current token makes the next attempt ask for another. If the limit is reached,
    // the socket has already stopped and nothing is scheduled.
    if (!this.#countAuthFailure(key)) this.#replaceSocket(key, this.#token);
    return true;
  }

  /**
   * Runs for the first authentication of a connection and again after each renewal. A renewal only
   * schedules the next one; the heartbeat, the health timer and `onAuthenticated` belong to the
   * first.
   */
  #handleAuthenticated(userId: number): void {
    // Both flags must be read before they are set below.
    const isReconnect = this.#hasAuthenticatedBefore;
    const isFirst = !this.#isAuthenticated;
    this.#isAuthenticated = true;
    this.#hasAuthenticatedBefore = true;
    this.#timers.authentication.cancel();
    this.#scheduleReauthentication(userId);
    if (!isFirst) return;
    // Closing the socket cancels this timer, so a connection that ends within the minute leaves
    // both counts as they are.
    this.#timers.healthy.arm(HEALTHY_CONNECTION_MS, () => {
      this.#attempt = 0;
      this.#authFailures = 0;
    });
    this.#armHeartbeat();
    this.#handlers.onAuthenticated(isReconnect, userId);
  }

  /**
   * Rearms itself before anything else, so the ticks continue whether or not a heartbeat is sent.
   * With a heartbeat at 14 s and no answer, the tick at 28 s sends nothing and leaves the deadline
   * at 32 s; a second heartbeat would otherwise push it back each time.
   */
  #armHeartbeat(): void {
    this.#timers.heartbeat.arm(HEARTBEAT_INTERVAL_MS, () => {
      this.#armHeartbeat();
      if (this.#timers.pong.isArmed || !this.#send(HEARTBEAT_TYPE, { message: HEARTBEAT_TYPE })) return;
      this.#timers.pong.arm(PONG_TIMEOUT_MS, () => this.#replaceSocket("heartbeat-timeout"));
    });
  }

  /** Renews the token on the open connection, shortly before it expires. */
  #scheduleReauthentication(userId: number): void {
    this.#timers.reauthentication.cancel();
    const remainingMs = getRemainingTokenMs(this.#token);
    // Without a known remaining time there is nothing to schedule, and the token stays in use.
    if (remainingMs === null) return;
    const epoch = this.#epoch;
    const delayMs = Math.max(REAUTH_MIN_DELAY_MS, remainingMs - REAUTH_LEAD_MS);
    this.#timers.reauthentication.arm(Math.min(delayMs, MAX_TIMEOUT_MS), async () => {
      // No token is named as rejected, because the current one has not been refused.
      const identity = await this.#resolveIdentity(epoch);
      if (!identity || !this.#isCurrent(epoch) || !this.#isAuthenticated) return;
      // The message handler and `onAuthenticated` are bound to the user of this connection, so
      // another user needs a new one.
      if (identity.userId !== userId) return this.reconnectNow("identity-changed");
      // Stored before the answer arrives, since the "authenticated" frame schedules the next
      // renewal from this token and a refusal names it.
      this.#token = identity.token;
      this.#sendAuthenticate(identity);
    });
  }
}
