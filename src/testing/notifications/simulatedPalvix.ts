/*
 * Keeps the messages, notification items and calls of one workspace, and tells clients about them
 * in two ways: frames pushed to sockets, and answers to requests. Methods that simulate an event
 * change the state and push a frame through `#send`, while `answer` reads the same arrays, so both
 * ways agree. A socket gets pushed frames only after `accept` has opened it and it has
 * authenticated. Both steps wait 50 ms on `setTimeout`, so the test must advance its clock.
 */
import type { SentRequest } from "../testFetch.ts";
import type { TestSocket } from "./testNotifierNetwork.ts";
import { ADA } from "./testNotifierNetwork.ts";

/*
 * A workspace of the service, in memory and on the test's clock. It knows what is true: which messages are
 * unread, and which call rings.
 */

const RING_MS = 60_000;

export interface SimulatedMessage {
  readonly id: string;
  readonly room: string;
  readonly sentAt: number;
  isRead: boolean;
}

export interface SimulatedCall {
  readonly number: number;
  readonly callId: string;
  readonly caller: string;
  readonly startedAt: number;
  endedAt?: number;
}

export class SimulatedWorkspace {
  readonly label: string;
  readonly workspaceId: number;
  readonly workspaceUserId: number;
  readonly messages: SimulatedMessage[] = [];
  /** Items of the notification center. */
  readonly items: SimulatedMessage[] = [];
  readonly calls: SimulatedCall[] = [];
  /** Set to false to refuse connections and requests. */
  isReachable = true;
  areCallsDown = false;
  /** When a snapshot of the calls was last answered. */
  snapshotAt = 0;
  #revision = 0;
  #generation = 1;
  readonly #sockets = new Set<TestSocket>();
  /**
   * Frames are kept even when no socket is connected, so `repeatFrame` can also deliver one that
   * was missed.
   */
  readonly #sentFrames: [type: string, data: object][] = [];

  constructor(index: number) {
    this.label = `team${index}`;
    this.workspaceId = 100 + index;
    this.workspaceUserId = 1 + index;
  }

  /** True if a notifier receives what happens now. */
  get isConnected(): boolean {
    return [...this.#sockets].some(({ readyState }) => readyState === 1);
  }

  /**
   * Looking at the last call is enough, because `ring` ends the previous one first. Time alone
   * does not end a call: it rings until `endCall` runs.
   */
  get ringing(): SimulatedCall | undefined {
    const call = this.calls.at(-1);
    return call?.endedAt === undefined ? call : undefined;
  }

  get unreadCount(): number {
    return [...this.messages, ...this.items].filter(({ isRead }) => !isRead).length;
  }

  accept(socket: TestSocket): void {
    setTimeout(() => {
      if (!this.isReachable) return socket.drop();
      // Set before opening, so that a frame sent from the client's open handler is answered too.
      socket.onsend = ({ type }) => this.#answerFrame(socket, type);
      socket.open();
    }, 50);
  }

  /**
   * `authenticate` makes the socket a receiver; other frames are echoed by type, but only to
   * receivers. A socket that was cut gets silence, as does a new one while the service is
   * unreachable.
   */
  #answerFrame(socket: TestSocket, type: string): void {
    setTimeout(() => {
      if (type === "authenticate" && this.isReachable) {
        this.#sockets.add(socket);
        socket.receive("authenticated");
      } else if (this.#sockets.has(socket)) {
        socket.receive(type);
      }
    }, 50);
  }

  /** Ends the connections. If that is not noticed, the client has to find out by itself. */
  cut(isNoticed: boolean): void {
    const sockets = [...this.#sockets];
    // Emptied before the drops, so `isConnected` is already false when a close handler runs.
    // Without a drop, the sockets stay open but get neither pushed frames nor echoes.
    this.#sockets.clear();
    if (isNoticed) for (const socket of sockets) socket.drop();
  }

  #send(type: string, data: object): void {
    this.#sentFrames.push([type, data]);
    for (const socket of this.#sockets) if (socket.readyState === 1) socket.receive(type, data);
  }

  /** Sends one of the latest frames again. */
  repeatFrame(age: number): void {
    // Age 0 is the latest frame: after three frames, age 1 reads index -2, the second. A repeated
    // call event keeps its old revision, and an age beyond the list sends nothing.
    const frame = this.#sentFrames.at(-1 - age);
    if (frame) for (const socket of this.#sockets) socket.receive(...frame);
  }

  receiveMessage(room: string): SimulatedMessage {
    const message = { id: `${this.label}-m${this.messages.length}`, room, sentAt: Date.now(), isRead: false };
    this.messages.push(message);
    this.#send("messenger:message:new", {
      chat_room_hash: room,
      message: {
        chat_message_hash: message.id,
        kind: "text",
        author: { user_hash: "grace", first_name: "Grace" },
        body: message.id,
      },
    });
    return message;
  }

  readRoom(room: string): void {
    for (const message of this.messages) if (message.room === room) message.isRead = true;
    this.#send("messenger:room:read", { chat_room_hash: room, user_hash: ADA.userHash });
  }

  addItem(): SimulatedMessage {
    const item = { id: `${this.label}-i${this.items.length}`, room: "", sentAt: Date.now(), isRead: false };
    this.items.push(item);
    this.#send("notification", {
      notification_id: this.items.length,
      dst_user_id: ADA.userId,
      workspace_id: this.workspaceId,
      desktop_notification: { title: item.id, body: item.id, redirect_url: "/inbox" },
    });
    return item;
  }

  ring(): void {
    if (this.ringing) this.endCall();
    const number = this.calls.length + 1;
    const callId = `${String(number).padStart(8, "0")}-0000-4000-8000-${String(this.workspaceId).padStart(12, "0")}`;
    this.calls.push({ number, callId, caller: `${this.label} call ${number}`, startedAt: Date.now() });
    this.#sendCall("meeting:ring", { expires_at: RING_MS, started_at: 0 });
  }

  endCall(type = "meeting:ring:cancelled"): void {
    const call = this.ringing;
    if (!call) return;
    // Must go out before `endedAt` is set, because `#describeCall` needs a call that still rings.
    this.#sendCall(type, { callee_user_id: ADA.userId });
    call.endedAt = Date.now();
  }

  /** Counts the call events anew, and forgets what was sent. */
  restartCalls(): void {
    // A ringing call goes on. After the first restart, the next call event has generation g2 and
    // revision 1.
    this.#generation += 1;
    this.#revision = 0;
    this.#sentFrames.length = 0;
  }

  /**
   * Each event raises the revision, whereas a snapshot repeats the current one, so a client can
   * tell which of them is newer.
   */
  #sendCall(type: string, data: object): void {
    this.#revision += 1;
    this.#send(type, { workspace_id: this.workspaceId, ...this.#describeCall(), ...this.#ordering, ...data });
  }

  get #ordering() {
    return { generation: `g${this.#generation}`, revision: this.#revision };
  }

  #describeCall() {
    const { callId: call_id, number: call_order, caller } = this.ringing!;
    const person = { first_name: caller };
    return { meeting_hash: `m${call_order}`, call_id, call_order, user: person, caller: person };
  }

  /** Returns the `data` for a request to this workspace. */
  answer({ url, body }: SentRequest): unknown {
    const { pathname } = new URL(url);
    const path = pathname.replace("/api/v1", "");
    switch (path) {
      case "/messenger/rooms":
        return { rooms: this.#listRooms() };
      case "/user/notification":
        return { result: this.#listUnseenItems() };
      case "/meeting/call/active": {
        if (this.areCallsDown) return undefined;
        this.snapshotAt = Date.now();
        const incoming = this.ringing ? this.#describeCall() : null;
        return { workspace_id: this.workspaceId, call_identity_version: 1, incoming, ...this.#ordering };
      }
      case "/user/settings/notifications":
        return { result: { mode: 1 } };
      case "/task/decisions":
        return { result: [] };
    }
    if (path.endsWith("/ringtone")) return { lease_ms: 6000 };
    // Paths not handled above count as an answer to a call. The id is compared before `endCall`,
    // after which nothing rings. The id of an earlier call ends nothing and gives `applied:
    // false`.
    const isCurrent = this.ringing?.callId === body.call_id;
    if (isCurrent) this.endCall(path.endsWith("accept") ? "meeting:ring:accepted" : "meeting:ring:declined");
    return { applied: isCurrent };
  }

  /**
   * Rooms exist only through their messages, so `last` is always found. Messages in rooms a, b, a
   * give a and b in that order, and the third message is the last of a.
   */
  #listRooms(): object[] {
    return [...new Set(this.messages.map(({ room }) => room))].map((room) => {
      const messages = this.messages.filter((message) => message.room === room);
      const last = messages.at(-1)!;
      return {
        chat_room_hash: room,
        unread_count: messages.filter(({ isRead }) => !isRead).length,
        last_message_at: new Date(last.sentAt).toISOString(),
        last_message: { chat_message_hash: last.id },
      };
    });
  }

  #listUnseenItems(): object[] {
    // The index is taken before read items are left out, so ids match those sent by `addItem`: if
    // the first of two items is read, the list holds just id 2.
    return this.items.flatMap(({ isRead, sentAt }, index) =>
      isRead ? [] : [{ notification_id: index + 1, created_at: new Date(sentAt).toISOString() }],
    );
  }
}
