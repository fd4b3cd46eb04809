/*
 * Plays the service for notifier code: HTTP requests go to the test's `answer` function, and each
 * socket the client opens becomes a `TestSocket` that the test drives by hand.
 * `fakeNotifierNetwork` installs both along with a mocked clock, and must run before the client
 * connects. What the client sends is recorded in arrays, while `open`, `receive` and `drop` act as
 * the remote end.
 */
import type { TestContext } from "node:test";
import { net, type Session, session, type WebSocketOptions } from "electron";
import type { NotifierTarget } from "../../notifications/notifiers/notifierTarget.ts";
import { createAccessToken, ISSUED_AT } from "../accounts/tokenFixtures.ts";
import { advanceClock } from "../advanceClock.ts";
import { createTestFetch, type SentRequest } from "../testFetch.ts";

/* Support for notifier tests: the service's answers and sockets, without a network. */

const CLOCK_STEP_MS = 100;

export const ADA = { userId: 42, userHash: "ada" };

export const TARGET: NotifierTarget = {
  serverId: "palvix:workspace-user:1:acme.palvix.example",
  serverUrl: "https://acme.palvix.example/",
  partition: "persist:acme",
  accountUserHash: ADA.userHash,
  workspaceId: 7,
  workspaceUserId: 1,
  subdomain: "acme",
  workspaceName: "Acme",
  apiOrigin: "https://acme.palvix.example",
  socketUrl: "wss://acme.palvix.example/ws?subdomain=acme",
};

/** Returns an access token of Ada that differs for each `id`. */
export function createAdaToken(id = 0, claims: object = {}): string {
  // `claims` is spread last, so it can override `sub` and `id` as well as add claims.
  return createAccessToken([ADA], { sub: ADA.userId, id, ...claims });
}

interface Frame {
  readonly type: string;
  readonly data?: unknown;
}

/** The client's end of a connection. Tests play the service's part. */
export class TestSocket {
  static readonly OPEN = 1;
  /**
   * One slot serves the whole class, so sockets go to whichever callback was set last.
   */
  static onCreate: (socket: TestSocket) => void = () => {};
  readonly url: URL;
  readonly options: WebSocketOptions;
  /**
   * Reads the mocked clock, so the difference between two sockets shows the exact reconnect delay.
   */
  readonly createdAt = Date.now();
  readonly sent: Frame[] = [];
  readyState = 0;
  onopen: (() => void) | null = null;
  onmessage: ((event: { data: unknown }) => void) | null = null;
  onclose: ((event: { code: number }) => void) | null = null;

  constructor(url: string, options: WebSocketOptions) {
    this.url = new URL(url);
    this.options = options;
    // The client has not attached its handlers yet, because the constructor is still running.
    // Calling `open` from this callback would find `onopen` null and notify no one.
    TestSocket.onCreate(this);
  }

  onsend: (frame: Frame) => void = () => {};

  send(text: string): void {
    const frame = JSON.parse(text) as Frame;
    // Recorded before the hook runs, so `onsend` already finds the frame in `sent`.
    this.sent.push(frame);
    this.onsend(frame);
  }

  answerHeartbeats(): void {
    this.onsend = ({ type }) => {
      // Answers after the client's `send` has returned, as a real network reply would, not from
      // inside the call.
      if (type === "--heartbeat--") queueMicrotask(() => this.receive("alive"));
    };
  }

  /**
   * Changes only the state and does not call `onclose`. A test that wants the client to see the
   * close calls `drop`.
   */
  close(): void {
    this.readyState = 3;
  }

  open(): void {
    this.readyState = TestSocket.OPEN;
    this.onopen?.();
  }

  receive(type: string, data?: unknown): void {
    // `JSON.stringify` omits undefined, so `receive("alive")` delivers {"type":"alive"} without a
    // data key.
    this.receiveText(JSON.stringify({ type, data }));
  }

  /**
   * Takes the payload as it is, so tests can also deliver malformed JSON or something other than
   * text.
   */
  receiveText(text: unknown): void {
    this.onmessage?.({ data: text });
  }

  authenticate(): void {
    this.open();
    this.receive("authenticated");
  }

  /**
   * The default 1006 is the standard code for a connection lost without a close frame.
   */
  drop(code = 1006): void {
    this.readyState = 3;
    this.onclose?.({ code });
  }
}

/** Mocks the clock, and replaces the sessions' `fetch` and `net.WebSocket`. */
export function fakeNotifierNetwork(t: TestContext, answer: (request: SentRequest) => unknown = () => null) {
  t.mock.timers.enable({ apis: ["setTimeout", "setInterval", "Date"], now: ISSUED_AT * 1000 });
  const sockets: TestSocket[] = [];
  const { fetchImpl, requests } = createTestFetch(async (request) => {
    const data = await answer(request);
    // A `Response` passes through untouched, which lets a test return error statuses. Other values
    // are wrapped as a success, so null becomes {"success":true,"data":null}.
    return data instanceof Response ? data : Response.json({ success: true, data });
  });
  const partitions: string[] = [];
  t.mock.method(session, "fromPartition", (partition: string) => {
    partitions.push(partition);
    // Sessions of all partitions share one `fetch`, so `requests` holds their calls in a single
    // sequence.
    return { partition, fetch: fetchImpl } as unknown as Session;
  });
  const { WebSocket } = net;
  Object.assign(net, { WebSocket: TestSocket });
  t.after(() => Object.assign(net, { WebSocket }));
  TestSocket.onCreate = (socket) => sockets.push(socket);
  for (const level of ["log", "warn"] as const) t.mock.method(console, level, () => {});
  return {
    sockets,
    requests,
    partitions,
    /** Returns the paths requested since the last call, below "/api/v1". */
    takePaths: () => requests.splice(0).map(({ url }) => url.replace(/.*\/api\/v1/, "")),
    advance: (milliseconds = 0) => advanceClock(t, milliseconds, CLOCK_STEP_MS),
  };
}
