/*
 * Streams PCM from one capture source to a service over WebSockets that are replaced when they
 * fail. Appended audio goes into a `PcmFrameQueue`, and `#pump` sends from it while the current
 * connection is authenticated and its buffer has room. Acknowledgements remove frames from the
 * queue, and after `stop` an emptied queue leads to a drain request, whose answer ends the
 * transport. Lost connections go through `#scheduleReconnect` to `#connect`, while a broken rule
 * in the stream goes through `#guard` and `#fail` to `onFatal`. A periodic health check advances
 * the clock for the ready, audio and drain limits.
 */
import { MS_PER_SECOND } from "../../lang/time.shared.ts";
import { isRecord, tryParseJson } from "../../lang/values.shared.ts";
import type { CaptureSource, PcmTransportStatus } from "./audioCapture.shared.ts";
import {
  encodePcmFrame,
  isValidOffset,
  isValidSequence,
  MAX_PCM_FRAME_BYTES,
  PCM_FRAME_VERSION,
  PcmFrameQueue,
} from "./pcmFrameQueue.shared.ts";

const TRANSCRIBE_WS_SUBPROTOCOL = "transcribe-ws-v1";
/**
 * Checked before each frame, so the buffer can pass this mark by up to one frame.
 */
const SOCKET_HIGH_WATER_BYTES = 262_144;
const MAX_UNACKNOWLEDGED_AUDIO_MS = 30_000;
/**
 * Shorter than the limit for unacknowledged audio, which leaves time to send a stalled frame again
 * on a new connection before its age ends the transport.
 */
const ACK_STALL_MS = 12_000;
const HEALTH_CHECK_INTERVAL_MS = 250;
const FIRST_READY_TIMEOUT_MS = 30_000;
const TOKEN_ROTATION_TIMEOUT_MS = 30_000;
const DRAIN_TIMEOUT_MS = 30_000;

/**
 * The longest delay doubles with each attempt: 500, 1000, 2000, 4000, then 8000 ms. The actual
 * delay is a random part of it, but at least the minimum.
 */
const RECONNECT_BASE_DELAY_MS = 500;
const RECONNECT_MAX_DELAY_MS = 8000;
const RECONNECT_MAX_DOUBLINGS = 4;
const RECONNECT_MIN_DELAY_MS = 250;
const AUTH_EXPIRED_RECONNECT_DELAY_MS = 1000;
const MAX_AUTH_EXPIRED_RECONNECTS = 3;

const NORMAL_CLOSE_CODE = 1000;
const POLICY_VIOLATION_CLOSE_CODE = 1008;
const RECONNECT_CLOSE_CODE = 4002;
/**
 * Matches the bare word or the word followed by a space and more text. "KEY:EXPIREDNOW" does not
 * match and counts as a rejection.
 */
const EXPIRED_TOKEN_REASON = /^KEY:EXPIRED(?: |$)/;

/**
 * These errors end the transport. An error that is neither listed here nor matched by the prefix
 * below makes it reconnect.
 */
const FATAL_TRANSCRIPTION_ERROR_KEYS: readonly string[] = [
  "ACCESS_TOKEN_INVALID",
  "BAD_REQUEST",
  "FORBIDDEN",
  "MEETING_ENDED",
  "MEETING_NOT_FOUND",
  "REFRESH_TOKEN_REVOKED",
  "REFRESH_TOKEN_EXPIRED",
  "REFRESH_TOKEN_INVALID",
  "REFRESH_TOKEN_NOT_DEFINED",
  "UNAUTHORIZED",
];
const FATAL_TRANSCRIPTION_ERROR_PREFIX = /^TRANSCRIPTION_(?:AUDIO|INTEGRITY|PERSISTENCE)_/;

/** The parts of a `WebSocket` that the transport uses. */
export interface PcmSocket {
  binaryType: string;
  readonly readyState: number;
  readonly bufferedAmount: number;
  onopen: (() => void) | null;
  onmessage: ((event: { readonly data: unknown }) => void) | null;
  onclose: ((event: { readonly code: number; readonly reason: string }) => void) | null;
  onerror: (() => void) | null;
  send(data: string | Uint8Array): void;
  close(code: number, reason: string): void;
}

const SOCKET_CONNECTING = 0;
const SOCKET_OPEN = 1;

export interface PcmTransportConfig {
  readonly url: string;
  readonly label: CaptureSource;
  readonly accessToken: string;
  readonly userId: number;
  /** Names the capture on the service. Both sources of a capture have the same. */
  readonly sessionId: string;
  readonly sessionStartedAt: string;
  readonly openSocket: (url: string, protocol: string) => PcmSocket;
  /** Called once, if the transport fails. */
  readonly onFatal: (error: Error) => void;
  /**
   * Can get the same status twice in a row, as "reconnecting" is reported when the delay starts
   * and again when the socket is opened.
   */
  readonly onStatus?: (status: PcmTransportStatus) => void;
  /** The service has closed the connection because the token expired. Answer with `reauthenticate`. */
  readonly onAuthExpired?: () => void;
  readonly onSocketError?: () => void;
}

interface TokenWaiter {
  /**
   * Number of the token that was the latest when the wait began. An answer to this or a later one
   * resolves the wait.
   */
  readonly epoch: number;
  readonly timeout: Timer;
  resolve(): void;
  reject(error: Error): void;
}

type Timer = ReturnType<typeof setTimeout>;
type MessageData = Readonly<Record<string, unknown>>;

/**
 * Delivers one source's audio to the transcription service exactly once and in order, over as many connections
 * as it takes. Audio is kept until the service has committed it, and sent again after a reconnect. Anything
 * that would mean a gap or a duplicate ends the transport with an error.
 */
export class PcmTransport {
  readonly #config: PcmTransportConfig;
  readonly #frames = new PcmFrameQueue();
  readonly #firstReady = Promise.withResolvers<void>();
  /** Set by `stop`, and settled once the service has committed all audio. */
  #drain: PromiseWithResolvers<void> | undefined;

  #hasStarted = false;
  #hasFinished = false;
  #terminalError: Error | undefined;

  /**
   * Undefined between connections and after the end. Both `#connect` and `#scheduleReconnect` do
   * nothing while it is set, so that there is one connection at a time.
   */
  #socket: PcmSocket | undefined;
  /** The number of the current connection. */
  #connectGeneration = 0;
  /** The state of the current connection. Audio is sent only while it is "accepted". */
  #authentication: "none" | "pending" | "accepted" = "none";
  /**
   * Connection on which the drain was requested, or 0. Connections are numbered from 1.
   */
  #drainSentGeneration = 0;
  #reconnectAttempt = 0;
  #authExpiredReconnectAttempt = 0;

  #latestAccessToken: string;
  /** Counts the tokens, so that a ready message can be matched to the token that it answers. */
  #latestTokenEpoch = 1;
  /**
   * Kept apart from the latest epoch, because a newer token can arrive while the answer to the
   * sent one is outstanding.
   */
  #authSentEpoch = 0;
  #ackedTokenEpoch = 0;
  readonly #tokenWaiters = new Set<TokenWaiter>();

  #reconnectTimer: Timer | undefined;
  #healthTimer: ReturnType<typeof setInterval> | undefined;
  /**
   * Milliseconds since `start`, counted by the health checks. Unlike the system's clock, it stands still while the
   * machine sleeps, so that the audio that is still waiting is sent afterwards.
   */
  #now = 0;
  /**
   * Lifted once the service has accepted the latest token. Later outages are limited by the age of
   * the waiting audio instead.
   */
  #readyDeadline = FIRST_READY_TIMEOUT_MS;
  #drainDeadline = Number.POSITIVE_INFINITY;

  constructor(config: PcmTransportConfig) {
    this.#config = config;
    this.#latestAccessToken = config.accessToken;
    // The failure is also passed to `onFatal`, so nobody has to await the first ready message.
    this.#firstReady.promise.catch(() => {});
  }

  /** Resolves once the service accepts audio. */
  start(): Promise<void> {
    if (this.#refusal) return Promise.reject(this.#refusal);
    if (!this.#hasStarted) {
      this.#hasStarted = true;
      this.#healthTimer = setInterval(() => this.#checkHealth(), HEALTH_CHECK_INTERVAL_MS);
      this.#connect();
    }
    return this.#firstReady.promise;
  }

  /** Appends 16-bit PCM. Throws if the transport has ended or if the audio exceeds its limits. */
  append(pcm: Uint8Array): void {
    if (this.#refusal) throw this.#refusal;
    if (pcm.byteLength === 0) return;
    // `#guard` turns an error of the queue into a failure of the transport, so `onFatal` hears of
    // it first and the caller then gets the same error. Before `start` the clock stands at 0, so
    // early audio begins to age with the start.
    this.#guard(() => this.#frames.append(pcm, this.#now));
    if (this.#terminalError) throw this.#terminalError;
    this.#pump();
  }

  /**
   * Resolves once the service has accepted this token or a newer one. Can also be called while `stop` waits for the
   * service, which would refuse the last audio with an expired token.
   */
  reauthenticate(accessToken: string): Promise<void> {
    if (!accessToken) return Promise.reject(new Error("Transcription token is empty"));
    if (this.#hasEnded) return Promise.reject(this.#refusal);
    // A token that was already accepted needs no message. The same token without an answer yet
    // just gets another waiter.
    if (accessToken !== this.#latestAccessToken) {
      this.#latestAccessToken = accessToken;
      this.#latestTokenEpoch += 1;
    } else if (this.#ackedTokenEpoch === this.#latestTokenEpoch) {
      return Promise.resolve();
    }
    const accepted = this.#waitForToken();
    // With a socket that is still connecting, or an answer outstanding, nothing is sent here.
    // `onopen` or the next ready message then sends the latest token.
    if (this.#socket) this.#sendAuthentication();
    else if (this.#hasStarted) this.#scheduleReconnect();
    return accepted;
  }

  /** Resolves once the service has committed all appended audio. */
  stop(): Promise<void> {
    if (this.#drain) return this.#drain.promise;
    if (this.#terminalError) return Promise.reject(this.#terminalError);
    this.#drain = Promise.withResolvers();
    this.#drain.promise.catch(() => {});
    // Nothing can be delivered without a connection, so the queued audio is released.
    if (!this.#hasStarted) {
      this.#finish();
      return this.#drain.promise;
    }
    this.#report("draining");
    this.#drainDeadline = this.#now + DRAIN_TIMEOUT_MS;
    this.#scheduleReconnect();
    this.#pump();
    return this.#drain.promise;
  }

  /** Ends the transport without waiting for the service. */
  abort(): void {
    if (this.#hasEnded) return;
    this.#end(this.#createError("PCM transport aborted"), "capture aborted");
    this.#report("stopped");
  }

  get #hasEnded(): boolean {
    return this.#hasFinished || this.#terminalError !== undefined;
  }

  /** Why the transport takes no more audio, if it does not. */
  get #refusal(): Error | undefined {
    return this.#terminalError ?? (this.#drain && this.#createError("PCM transport is stopping"));
  }

  #createError(message: string): Error {
    return new Error(`${this.#config.label}: ${message}`);
  }

  #report(status: PcmTransportStatus): void {
    this.#config.onStatus?.(status);
  }

  #connect(): void {
    if (this.#hasEnded || this.#socket || this.#reconnectTimer !== undefined) return;
    // A new number makes each uncommitted frame count as unsent again, since frames remember the
    // connection on which they were last sent.
    this.#connectGeneration += 1;
    this.#report(this.#reconnectAttempt === 0 ? "connecting" : "reconnecting");
    let socket: PcmSocket;
    try {
      socket = this.#config.openSocket(this.#buildUrl(), TRANSCRIBE_WS_SUBPROTOCOL);
      socket.binaryType = "arraybuffer";
    } catch {
      this.#scheduleReconnect();
      return;
    }
    this.#socket = socket;
    this.#forgetConnectionState();
    socket.onopen = () => this.#sendAuthentication();
    socket.onmessage = ({ data }) => this.#handleMessage(data);
    socket.onclose = ({ code, reason }) => this.#handleClose(code, reason);
    socket.onerror = () => this.#config.onSocketError?.();
  }

  #buildUrl(): string {
    const url = new URL(this.#config.url);
    const parameters = {
      session_started_at: this.#config.sessionStartedAt,
      session_id: this.#config.sessionId,
      resume_from: String(this.#frames.committedByteEnd),
    };
    for (const [name, value] of Object.entries(parameters)) {
      // A value already in the URL would otherwise stay beside the new one.
      url.searchParams.delete(name);
      url.searchParams.append(name, value);
    }
    return url.href;
  }

  #forgetConnectionState(): void {
    this.#authentication = "none";
    this.#drainSentGeneration = 0;
  }

  #isOpen(): boolean {
    return this.#socket?.readyState === SOCKET_OPEN;
  }

  #handleClose(code: number, reason: string): void {
    // Has to be cleared first, as `#scheduleReconnect` does nothing while a socket is set.
    this.#socket = undefined;
    this.#forgetConnectionState();
    if (code !== POLICY_VIOLATION_CLOSE_CODE) {
      this.#scheduleReconnect();
    } else if (!EXPIRED_TOKEN_REASON.test(reason)) {
      this.#fail("transcription authorization was rejected");
    } else if (this.#authExpiredReconnectAttempt === MAX_AUTH_EXPIRED_RECONNECTS) {
      this.#fail("transcription authorization expired and could not be renewed");
    } else {
      this.#authExpiredReconnectAttempt += 1;
      // Scheduled before the callback. If the callback calls `reauthenticate` directly, that finds
      // the timer set and can't replace the one-second delay by a shorter one.
      this.#scheduleReconnect(AUTH_EXPIRED_RECONNECT_DELAY_MS);
      this.#config.onAuthExpired?.();
    }
  }

  #scheduleReconnect(leastDelayMs = RECONNECT_MIN_DELAY_MS): void {
    if (this.#hasEnded || this.#socket || this.#reconnectTimer !== undefined) return;
    // On the third attempt the longest delay is 500 * 2 ** 2 = 2000 ms, and a random fraction of
    // 0.5 makes it 1000 ms.
    const doublings = Math.min(this.#reconnectAttempt, RECONNECT_MAX_DOUBLINGS);
    const longestDelayMs = Math.min(RECONNECT_MAX_DELAY_MS, RECONNECT_BASE_DELAY_MS * 2 ** doublings);
    this.#reconnectAttempt += 1;
    this.#report("reconnecting");
    this.#reconnectTimer = setTimeout(
      () => {
        this.#reconnectTimer = undefined;
        this.#connect();
      },
      Math.max(leastDelayMs, Math.floor(longestDelayMs * getRandomFraction())),
    );
  }

  /** Drops the connection, if there is one, and opens another. */
  #closeForReconnect(reason: string): void {
    this.#closeSocket(RECONNECT_CLOSE_CODE, reason);
    this.#forgetConnectionState();
    this.#scheduleReconnect();
  }

  #closeSocket(code: number, reason: string): void {
    const socket = this.#socket;
    this.#socket = undefined;
    if (!socket) return;
    // Without its handlers, a late event of the old socket can't disturb the next connection. It
    // also means that `#handleClose` will not run, so a caller that wants a reconnect has to
    // schedule it itself.
    socket.onopen = null;
    socket.onmessage = null;
    socket.onclose = null;
    socket.onerror = null;
    if (socket.readyState !== SOCKET_OPEN && socket.readyState !== SOCKET_CONNECTING) return;
    try {
      socket.close(code, reason);
    } catch {
      // The connection is dropped anyway, so a failed close does not matter.
    }
  }

  /** Reconnects and returns false if `send` throws. */
  #send(message: string | Uint8Array, failure: string): boolean {
    try {
      this.#socket!.send(message);
      return true;
    } catch {
      this.#closeForReconnect(failure);
      return false;
    }
  }

  /** Pauses sending until the service has answered. */
  #sendAuthentication(): void {
    if (!this.#isOpen() || this.#authentication === "pending") return;
    this.#authentication = "pending";
    this.#authSentEpoch = this.#latestTokenEpoch;
    const data = { token: this.#latestAccessToken, user_id: this.#config.userId };
    this.#send(JSON.stringify({ type: "authenticate", data }), "authentication send failed");
  }

  #waitForToken(): Promise<void> {
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    const timeout = setTimeout(() => {
      this.#tokenWaiters.delete(waiter);
      const limit = inSeconds(TOKEN_ROTATION_TIMEOUT_MS);
      reject(this.#createError(`token rotation was not acknowledged within ${limit}`));
    }, TOKEN_ROTATION_TIMEOUT_MS);
    const waiter: TokenWaiter = { epoch: this.#latestTokenEpoch, timeout, resolve, reject };
    this.#tokenWaiters.add(waiter);
    return promise;
  }

  #settleTokenWaiters(settle: (waiter: TokenWaiter) => void, epoch = this.#latestTokenEpoch): void {
    for (const waiter of this.#tokenWaiters) {
      // An answer to token 2 settles the waits for tokens 1 and 2 and leaves the one for token 3.
      if (waiter.epoch > epoch) continue;
      clearTimeout(waiter.timeout);
      this.#tokenWaiters.delete(waiter);
      settle(waiter);
    }
  }

  #handleMessage(text: unknown): void {
    if (typeof text !== "string") {
      this.#fail("unexpected binary server response");
      return;
    }
    const message = tryParseJson(text);
    if (!isRecord(message) || typeof message.type !== "string") {
      this.#fail("malformed transcription response");
      return;
    }
    // Missing data becomes an empty record, which the handlers of ready, ack and drained then
    // refuse. For an error it leads to a reconnect. Messages of other types are ignored.
    const data = isRecord(message.data) ? message.data : {};
    switch (message.type) {
      case "transcribe:ready":
        this.#guard(() => this.#handleReady(data));
        break;
      case "transcribe:ack":
        this.#guard(() => this.#handleAck(data));
        break;
      case "transcribe:drained":
        this.#guard(() => this.#handleDrained(data));
        break;
      case "error":
        this.#guard(() => this.#handleServerError(data));
        break;
    }
  }

  #handleReady(data: MessageData): void {
    const { committed_byte_end: committedByteEnd, max_pcm_bytes: maxPcmBytes } = data;
    // Each authentication allows one ready message. The state becomes "accepted" below, so a
    // second one fails here.
    if (this.#authentication !== "pending") throw new Error("unexpected ready acknowledgement");
    if (data.session_id !== this.#config.sessionId) throw new Error("ready session mismatch");
    if (
      !isValidOffset(committedByteEnd) ||
      data.frame_version !== PCM_FRAME_VERSION ||
      !isValidFrameLimit(maxPcmBytes)
    ) {
      throw new Error("invalid ready contract");
    }
    // Committed frames leave the queue first, so that the new limit is applied to the remaining
    // ones and can't clash with frames that are already done.
    this.#frames.reconcileCommittedOffset(committedByteEnd);
    // Rounded down to whole 16-bit samples, so 7 becomes 6. The queue refuses a smaller limit that
    // would cut a frame already sent on this connection, which can happen when a token is rotated.
    this.#frames.reframePendingPcm(maxPcmBytes - (maxPcmBytes % 2), this.#connectGeneration);

    this.#authentication = "accepted";
    this.#ackedTokenEpoch = this.#authSentEpoch;
    this.#settleTokenWaiters(({ resolve }) => resolve(), this.#ackedTokenEpoch);
    // The token was replaced while the answer was outstanding. Sending stays paused, and the rest
    // waits for the answer to the newest token.
    if (this.#latestTokenEpoch > this.#ackedTokenEpoch) {
      this.#sendAuthentication();
      return;
    }
    this.#reconnectAttempt = 0;
    this.#authExpiredReconnectAttempt = 0;
    this.#report(this.#drain ? "draining" : "connected");
    this.#readyDeadline = Number.POSITIVE_INFINITY;
    this.#firstReady.resolve();
    this.#pump();
  }

  #handleAck({ session_id, committed_byte_end, sequence }: MessageData): void {
    if (session_id !== this.#config.sessionId) throw new Error("ACK session mismatch");
    if (!isValidOffset(committed_byte_end) || !isValidSequence(sequence)) {
      throw new Error("malformed PCM ACK");
    }
    if (this.#frames.acknowledge(committed_byte_end, sequence)) this.#pump();
  }

  #handleDrained({ session_id, committed_byte_end }: MessageData): void {
    // The service may confirm the drain once `stop` was called and every frame is acknowledged,
    // and its offset must be the end of all appended audio.
    const isExpected =
      this.#drain !== undefined &&
      session_id === this.#config.sessionId &&
      this.#frames.isEmpty &&
      committed_byte_end === this.#frames.byteEnd;
    if (!isExpected) throw new Error("invalid drain acknowledgement");
    this.#finish();
  }

  #handleServerError({ error, committed_byte_end }: MessageData): void {
    // The offset is optional here, and one that lies behind the known one is ignored. Otherwise it
    // saves sending committed audio again after the reconnect.
    if (isValidOffset(committed_byte_end) && committed_byte_end >= this.#frames.committedByteEnd) {
      this.#frames.reconcileCommittedOffset(committed_byte_end);
    }
    const key = isRecord(error) && typeof error.key === "string" ? error.key : "TRANSCRIPTION_ERROR";
    if (FATAL_TRANSCRIPTION_ERROR_KEYS.includes(key) || FATAL_TRANSCRIPTION_ERROR_PREFIX.test(key)) {
      throw new Error(`transcription integrity stopped (${key})`);
    }
    this.#closeForReconnect("transcription service retry requested");
  }

  /** Sends what the connection takes, and asks for the drain once everything is committed. */
  #pump(): void {
    this.#guard(() => {
      if (this.#authentication !== "accepted" || !this.#isOpen()) return;
      for (const frame of this.#frames.getUnsent(this.#connectGeneration)) {
        if (this.#socket!.bufferedAmount >= SOCKET_HIGH_WATER_BYTES) break;
        if (!this.#send(encodePcmFrame(frame), "PCM send failed")) return;
        this.#frames.markSent(frame, this.#connectGeneration, this.#now);
      }
      this.#requestDrain();
    });
  }

  #requestDrain(): void {
    // One request for each connection. It is repeated after a reconnect, since the answer to the
    // earlier one can be lost with its connection.
    const isDue =
      this.#drain && this.#frames.isEmpty && this.#drainSentGeneration !== this.#connectGeneration;
    if (!isDue) return;
    this.#drainSentGeneration = this.#connectGeneration;
    const data = { session_id: this.#config.sessionId, final_byte_end: this.#frames.byteEnd };
    this.#send(JSON.stringify({ type: "transcribe:drain", data }), "drain request failed");
  }

  #checkHealth(): void {
    this.#now += HEALTH_CHECK_INTERVAL_MS;
    const now = this.#now;
    // The first frame that is not committed has waited longest, so checking it covers the queue.
    // Sending it again renews `sentAt` but not `createdAt`, so a reconnect does not extend the 30
    // s limit.
    const { oldest } = this.#frames;
    if (now >= this.#readyDeadline) {
      this.#fail(`transcription service did not become ready within ${inSeconds(FIRST_READY_TIMEOUT_MS)}`);
    } else if (now >= this.#drainDeadline) {
      this.#fail(`transcription audio did not drain within ${inSeconds(DRAIN_TIMEOUT_MS)}`);
    } else if (oldest && now - oldest.createdAt > MAX_UNACKNOWLEDGED_AUDIO_MS) {
      this.#fail(`unacknowledged transcription audio exceeded ${inSeconds(MAX_UNACKNOWLEDGED_AUDIO_MS)}`);
    } else if (oldest?.sentGeneration === this.#connectGeneration && now - oldest.sentAt > ACK_STALL_MS) {
      this.#closeForReconnect("PCM acknowledgement stalled");
    } else {
      // Resumes sending when the buffer of the socket has emptied without an acknowledgement.
      this.#pump();
    }
  }

  /** Fails the transport if `work` throws. */
  #guard(work: () => void): void {
    try {
      work();
    } catch (error) {
      this.#fail(error instanceof Error ? error.message : String(error));
    }
  }

  #fail(message: string): void {
    if (this.#hasEnded) return;
    const error = this.#createError(message);
    // Ended before the callback, so that `onFatal` sees a transport that already refuses audio.
    this.#end(error, "transcription integrity stopped");
    this.#config.onFatal(error);
  }

  #end(error: Error, closeReason: string): void {
    this.#terminalError = error;
    this.#release(error, closeReason);
    this.#firstReady.reject(error);
    this.#drain?.reject(error);
  }

  #finish(): void {
    this.#hasFinished = true;
    this.#release(this.#createError("PCM transport stopped"), "capture drained");
    this.#report("stopped");
    this.#drain?.resolve();
  }

  #release(tokenError: Error, closeReason: string): void {
    clearTimeout(this.#reconnectTimer);
    clearInterval(this.#healthTimer);
    this.#closeSocket(NORMAL_CLOSE_CODE, closeReason);
    this.#settleTokenWaiters(({ reject }) => reject(tokenError));
    this.#frames.clear();
  }
}

const inSeconds = (milliseconds: number) => `${milliseconds / MS_PER_SECOND}s`;

function isValidFrameLimit(value: unknown): value is number {
  // With a limit below 2, rounding down to an even number could give 0, and the loops that cut the
  // audio would not advance.
  return Number.isInteger(value) && Number(value) >= 2 && Number(value) <= MAX_PCM_FRAME_BYTES;
}

function getRandomFraction(): number {
  // At least 0 and below 1, as the largest value is 2 ** 32 - 1.
  return crypto.getRandomValues(new Uint32Array(1))[0]! / 2 ** 32;
}
