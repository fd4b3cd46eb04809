import type { Readable, Writable } from "node:stream";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.js";

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;
export type Command = keyof Commands;
type EventName = keyof Events;
type Listener = (event: never) => void;

interface Message {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { code: number; message: string };
}

export class ProtocolError extends Error {
  override readonly name = "ProtocolError";
}

/** A DevTools Protocol session with one target, or with the browser itself. */
export interface DevtoolsSession {
  send<Name extends Command>(
    command: Name,
    ...parameters: Commands[Name]["paramsType"]
  ): Promise<Commands[Name]["returnType"]>;
  /** Like `send`, but ignores the result and any error, such as the target having closed. */
  sendAndForget<Name extends Command>(command: Name, ...parameters: Commands[Name]["paramsType"]): void;
  on<Name extends EventName>(event: Name, listener: (event: Events[Name][0]) => void): void;
  /** Like `on`, but the listener is called immediately even while `hold` is queueing events. */
  watch<Name extends EventName>(event: Name, listener: (event: Events[Name][0]) => void): void;
  /** Removes all listeners. */
  mute(): void;
  /**
   * Queues this session's events until the promise settles, and the responses to `Runtime.evaluate` with them:
   * as in Electron, a script's result never overtakes the page's earlier events. No other response is delayed.
   */
  hold(until: Promise<unknown>): void;
  /** Calls the action after the events that are held now, or at once if there are none. */
  runInOrder(action: () => void): void;
}

export interface Connection {
  readonly browser: DevtoolsSession;
  /** Returns the session with this id, creating it on first use. */
  session(id: string): DevtoolsSession;
  /** Drops a detached session and rejects its pending commands, which Chromium may never answer. */
  forget(id: string): void;
  /** Leaves all pending and future commands unsettled. */
  abandon(): void;
  /** Rejects all pending and future commands. */
  close(reason: string): void;
}

interface WaitingCommand {
  readonly name: Command;
  readonly sessionId: string | undefined;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/** `onBusy` is called with true when a command becomes pending, and with false when none are left. */
export function createConnection(
  input: Writable,
  output: Readable,
  onBusy: (busy: boolean) => void = () => {},
): Connection {
  const waiting = new Map<number, WaitingCommand>();
  const sessions = new Map<string | undefined, ReturnType<typeof createSession>>();
  let lastId = 0;
  let closed: string | undefined;
  let isAbandoned = false;

  function createSession(sessionId: string | undefined) {
    const listeners = new Map<string, Listener[]>();
    const watchers = new Map<string, Listener[]>();
    const held: (() => void)[] = [];
    let holds = 0;

    function raise({ method, params }: Message): void {
      for (const listener of listeners.get(method!) ?? []) listener(params as never);
    }

    function receive(message: Message): void {
      for (const watcher of watchers.get(message.method!) ?? []) watcher(message.params as never);
      session.runInOrder(() => raise(message));
    }

    const session: DevtoolsSession = {
      send(command, ...[parameters]) {
        if (isAbandoned) return new Promise(() => {});
        if (closed !== undefined) return Promise.reject(new ProtocolError(closed));
        lastId += 1;
        const id = lastId;
        input.write(`${JSON.stringify({ id, sessionId, method: command, params: parameters })}\0`);
        return new Promise((resolve, reject) => {
          const fail = (error: Error) => reject(new ProtocolError(`${command}: ${error.message}`));
          if (waiting.size === 0) onBusy(true);
          const settle = { resolve: resolve as (result: unknown) => void, reject: fail };
          waiting.set(id, { name: command, sessionId, ...settle });
        });
      },
      sendAndForget(command, ...parameters) {
        session.send(command, ...parameters).catch(() => {});
      },
      on(event, listener) {
        listeners.set(event, [...(listeners.get(event) ?? []), listener as Listener]);
      },
      watch(event, listener) {
        watchers.set(event, [...(watchers.get(event) ?? []), listener as Listener]);
      },
      mute() {
        listeners.clear();
        watchers.clear();
      },
      hold(until) {
        holds += 1;
        const release = () => {
          holds -= 1;
          while (holds === 0 && held.length > 0) held.shift()!();
        };
        void until.finally(release);
      },
      runInOrder(action) {
        if (holds > 0) held.push(action);
        else action();
      },
    };
    return { session, receive };
  }

  function findSession(id: string | undefined) {
    const known = sessions.get(id) ?? createSession(id);
    sessions.set(id, known);
    return known;
  }

  function takeWaiting(id: number): WaitingCommand | undefined {
    const command = waiting.get(id);
    if (waiting.delete(id) && waiting.size === 0) onBusy(false);
    return command;
  }

  function receive(message: Message): void {
    if (message.id === undefined) {
      findSession(message.sessionId).receive(message);
      return;
    }
    const command = takeWaiting(message.id);
    if (!command) return;
    const settle = () => {
      if (message.error) command.reject(new Error(message.error.message));
      else command.resolve(message.result);
    };
    if (command.name === "Runtime.evaluate") findSession(command.sessionId).session.runInOrder(settle);
    else settle();
  }

  function forget(sessionId: string): void {
    sessions.delete(sessionId);
    for (const [id, command] of waiting) {
      if (command.sessionId === sessionId) takeWaiting(id)?.reject(new Error("The session has ended"));
    }
  }

  readMessages(output, receive);
  // The pipe breaks when Chromium exits. `launchChromium` reports the exit.
  input.on("error", () => {});

  return {
    browser: findSession(undefined).session,
    session: (id) => findSession(id).session,
    forget,
    abandon() {
      isAbandoned = true;
      waiting.clear();
    },
    close(reason) {
      closed = reason;
      for (const command of waiting.values()) command.reject(new Error(reason));
      waiting.clear();
    },
  };
}

/** Splits the stream into NUL-terminated JSON messages, which can span chunks. */
function readMessages(output: Readable, receive: (message: Message) => void): void {
  let parts: Buffer[] = [];
  output.on("data", (chunk: Buffer) => {
    let start = 0;
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      parts.push(chunk.subarray(start, end));
      const text = parts.length === 1 ? parts[0]!.toString() : Buffer.concat(parts).toString();
      parts = [];
      start = end + 1;
      receive(JSON.parse(text));
    }
    if (start < chunk.length) parts.push(chunk.subarray(start));
  });
}
