/**
 * Calls between two processes over any channel that carries whole messages in order. What JSON can hold is
 * sent, and besides it bytes and functions; a function arrives as one that calls its original and gives a
 * promise of the result. So one end hands over a record of functions, and the other uses it as if it were its own.
 */

/** What arrives at the other end when a `T` is sent. */
export type Sent<T> = T extends (...parameters: infer P) => infer R
  ? (...parameters: P) => Promise<Sent<Awaited<R>>>
  : T extends Uint8Array
    ? Uint8Array<ArrayBuffer>
    : T extends object
      ? { [Key in keyof T]: Sent<T[Key]> }
      : T;

export type Message = string | Uint8Array<ArrayBuffer>;

export interface Calls {
  /** Gives what the other end offers. */
  open<T>(): Promise<Sent<T>>;
  receive(message: Message): void;
  /** Fails every call that is still under way, and every later one. */
  close(reason: string): void;
}

type Callable = (...parameters: unknown[]) => unknown;

/** `call` asks for the function with that number; `answer` replies to the call of that number. */
type Envelope =
  | { call: number; id: number; parameters: unknown[] }
  | { answer: number; value?: unknown; error?: SentError };

interface SentError {
  name: string;
  message: string;
  code?: string | number;
}

/** Stands in the JSON where a value stands that JSON has no form for. */
interface Placeholder {
  $sent: "undefined" | "function" | "bytes";
  /** The function's number, or how many bytes there are. */
  of?: number;
}

const OPEN = 0;

export function createCalls(send: (message: Message) => void, offered?: object): Calls {
  const functions = new Map<number, Callable>([[OPEN, () => offered]]);
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: SentError): void }>();
  let lastFunction = OPEN;
  let lastCall = 0;
  let closed: string | undefined;

  function keep(callable: Callable): number {
    lastFunction += 1;
    functions.set(lastFunction, callable);
    return lastFunction;
  }

  function call(id: number, parameters: unknown[]): Promise<unknown> {
    // Made here, so that its stack leads to the caller and not to the socket.
    const failure = new Error();
    return new Promise((resolve, reject) => {
      const fail = (error: SentError) => reject(Object.assign(failure, error));
      if (closed !== undefined) return fail({ name: "Error", message: closed });
      lastCall += 1;
      const number = lastCall;
      waiting.set(number, { resolve, reject: fail });
      try {
        send(pack({ call: number, id, parameters }, keep));
      } catch (error) {
        waiting.delete(number);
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
      if (!callable) throw new Error("The other end never offered this function");
      reply = pack({ answer: message.call, value: await callable(...message.parameters) }, keep);
    } catch (error) {
      reply = pack({ answer: message.call, error: describeError(error) }, keep);
    }
    if (closed === undefined) send(reply);
  }

  function settle(message: { answer: number; value?: unknown; error?: SentError }): void {
    const call = waiting.get(message.answer);
    waiting.delete(message.answer);
    if (message.error) call?.reject(message.error);
    else call?.resolve(message.value);
  }

  return {
    open: <T>() => call(OPEN, []) as Promise<Sent<T>>,
    receive(message) {
      const envelope = unpack(message, connect);
      if ("call" in envelope) void answer(envelope);
      else settle(envelope);
    },
    close(reason) {
      closed ??= reason;
      for (const call of waiting.values()) call.reject({ name: "Error", message: reason });
      waiting.clear();
    },
  };
}

function describeError(error: unknown): SentError {
  if (!(error instanceof Error)) return { name: "Error", message: String(error) };
  const { name, message, code } = error as Error & { code?: string | number };
  return code === undefined ? { name, message } : { name, message, code };
}

/** JSON text, or, where bytes are sent along: the text's length in four bytes, the text, then all the bytes. */
function pack(envelope: Envelope, keep: (callable: Callable) => number): Message {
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
      const id = keep((...parameters) => value.apply(owner, parameters));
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
  // The text lists the pieces of bytes in the order in which they follow it.
  let end = 4 + length;
  return JSON.parse(new TextDecoder().decode(message.subarray(4, end)), restore);

  function restore(_key: string, value: unknown): unknown {
    // Where an item is given as undefined, the parser leaves a hole.
    if (Array.isArray(value)) return Array.from(value);
    if (typeof value !== "object" || value === null || !("$sent" in value)) return value;
    const { $sent, of = 0 } = value as Placeholder;
    if ($sent === "undefined") return undefined;
    if ($sent === "function") return connect(of);
    end += of;
    return (message as Uint8Array<ArrayBuffer>).slice(end - of, end);
  }
}
