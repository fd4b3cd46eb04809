/**
 * RPC between two processes over any channel that delivers whole messages in order. Supports JSON values,
 * `undefined`, byte arrays and functions. A function arrives as a proxy that calls the original and returns a
 * promise, so one side can expose an object of functions and the other can call them like local ones.
 */

/** The type that the other side receives when a `T` is sent. */
export type Remote<T> = T extends (...parameters: infer P) => infer R
  ? (...parameters: P) => Promise<Remote<Awaited<R>>>
  : T extends Uint8Array
    ? Uint8Array<ArrayBuffer>
    : T extends object
      ? { [Key in keyof T]: Remote<T[Key]> }
      : T;

export type Message = string | Uint8Array<ArrayBuffer>;

export interface Calls {
  /** Returns a proxy for the API that the other side exposes. */
  open<T>(): Promise<Remote<T>>;
  receive(message: Message): void;
  /** Rejects all pending and future calls with this reason. */
  close(reason: string): void;
}

type Callable = (...parameters: unknown[]) => unknown;

/** A request with sequence number `call` for the function `id`, or the reply to request number `answer`. */
type Envelope =
  | { call: number; id: number; parameters: unknown[] }
  | { answer: number; value?: unknown; error?: SentError };

interface SentError {
  name: string;
  message: string;
  code?: string | number;
}

/** Replaces a value that JSON cannot represent. */
interface Placeholder {
  $sent: "undefined" | "function" | "bytes";
  /** The function's id, or the byte length. */
  of?: number;
}

const OPEN = 0;

export function createCalls(send: (message: Message) => void, api?: object): Calls {
  const functions = new Map<number, Callable>([[OPEN, () => api]]);
  const pending = new Map<number, { resolve(value: unknown): void; reject(error: SentError): void }>();
  let lastFunction = OPEN;
  let lastCall = 0;
  let closed: string | undefined;

  function register(callable: Callable): number {
    lastFunction += 1;
    functions.set(lastFunction, callable);
    return lastFunction;
  }

  function call(id: number, parameters: unknown[]): Promise<unknown> {
    // Created here so that the stack trace points to the caller rather than to the socket.
    const failure = new Error();
    return new Promise((resolve, reject) => {
      const fail = (error: SentError) => reject(Object.assign(failure, error));
      if (closed !== undefined) return fail({ name: "Error", message: closed });
      lastCall += 1;
      const number = lastCall;
      pending.set(number, { resolve, reject: fail });
      try {
        send(pack({ call: number, id, parameters }, register));
      } catch (error) {
        pending.delete(number);
        reject(error);
      }
    });
  }

  function connect(id: number): Callable {
    return (...parameters) => call(id, parameters);
  }

  async function answer(message: { call: number; id: number; parameters: unknown[] }): Promise<void> {
    let reply: Message;
    try {
      const callable = functions.get(message.id);
      if (!callable) throw new Error("Unknown remote function");
      reply = pack({ answer: message.call, value: await callable(...message.parameters) }, register);
    } catch (error) {
      reply = pack({ answer: message.call, error: describeError(error) }, register);
    }
    if (closed === undefined) send(reply);
  }

  function settle(message: { answer: number; value?: unknown; error?: SentError }): void {
    const call = pending.get(message.answer);
    pending.delete(message.answer);
    if (message.error) call?.reject(message.error);
    else call?.resolve(message.value);
  }

  return {
    open: <T>() => call(OPEN, []) as Promise<Remote<T>>,
    receive(message) {
      const envelope = unpack(message, connect);
      if ("call" in envelope) void answer(envelope);
      else settle(envelope);
    },
    close(reason) {
      closed ??= reason;
      for (const call of pending.values()) call.reject({ name: "Error", message: reason });
      pending.clear();
    },
  };
}

function describeError(error: unknown): SentError {
  if (!(error instanceof Error)) return { name: "Error", message: String(error) };
  const { name, message, code } = error as Error & { code?: string | number };
  return code === undefined ? { name, message } : { name, message, code };
}

/**
 * Encodes a message as JSON text. If it contains byte arrays, the message is binary instead: the length of
 * the JSON (4 bytes), the JSON, then the byte arrays.
 */
function pack(envelope: Envelope, register: (callable: Callable) => number): Message {
  const attached: Uint8Array[] = [];
  const text = JSON.stringify(replace(envelope));
  if (attached.length === 0) return text;

  const head = new TextEncoder().encode(text);
  const message = new Uint8Array(attached.reduce((sum, part) => sum + part.length, 4 + head.length));
  new DataView(message.buffer).setUint32(0, head.length);
  message.set(head, 4);
  let end = 4 + head.length;
  for (const part of attached) {
    message.set(part, end);
    end += part.length;
  }
  return message;

  function replace(value: unknown, owner?: object): unknown {
    if (value === undefined) return placeholder("undefined");
    if (typeof value === "function") {
      const id = register((...parameters) => value.apply(owner, parameters));
      return placeholder("function", id);
    }
    if (typeof value !== "object" || value === null) return value;
    if (value instanceof Uint8Array) {
      attached.push(value);
      return placeholder("bytes", value.length);
    }
    if (value instanceof Error) return describeError(value);
    if (Array.isArray(value)) return value.map((item) => replace(item));

    const prototype = Object.getPrototypeOf(value);
    if (prototype !== null && Object.getPrototypeOf(prototype) !== null) {
      throw new TypeError(`A ${value.constructor.name} cannot be sent`);
    }
    const entries = Object.entries(value).filter(([, member]) => member !== undefined);
    return Object.fromEntries(entries.map(([key, member]) => [key, replace(member, value)]));
  }
}

function placeholder($sent: Placeholder["$sent"], of?: number): Placeholder {
  return { $sent, of };
}

function unpack(message: Message, connect: (id: number) => Callable): Envelope {
  if (typeof message === "string") return JSON.parse(message, restore);
  const length = new DataView(message.buffer, message.byteOffset).getUint32(0);
  // The byte arrays follow the JSON in the order of their placeholders.
  let end = 4 + length;
  return JSON.parse(new TextDecoder().decode(message.subarray(4, end)), restore);

  function restore(_key: string, value: unknown): unknown {
    // `JSON.parse` leaves a hole in an array where the reviver returns undefined. Fill the holes.
    if (Array.isArray(value)) return Array.from(value);
    if (typeof value !== "object" || value === null || !("$sent" in value)) return value;
    const { $sent, of = 0 } = value as Placeholder;
    if ($sent === "undefined") return undefined;
    if ($sent === "function") return connect(of);
    end += of;
    return (message as Uint8Array<ArrayBuffer>).slice(end - of, end);
  }
}
