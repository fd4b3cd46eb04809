/**
 * A page's own scripts and its bridge script run in two worlds that share the document and nothing else. Here they
 * call each other synchronously: an event target that only these two know carries events whose details are
 * cloned on the way.
 */
export interface OtherWorld {
  /** Fails as the other world's answer does, or when it is not there (yet). */
  call(message: unknown): unknown;
  /** Once more, because in a window that has just been opened no event is heard at first. */
  greet(): void;
}

interface Reply {
  value?: unknown;
  error?: string;
}

const REFUSED = "An object could not be cloned.";

// The page may replace any of these later on.
const { dispatchEvent, addEventListener } = EventTarget.prototype;
const { apply } = Reflect;
const { CustomEvent, EventTarget: PrivateTarget, Error: PrivateError } = globalThis;
const readDetail = Object.getOwnPropertyDescriptor(CustomEvent.prototype, "detail")!.get!;

export function joinWorlds(
  { greeting, own, other }: { greeting: string; own: string; other: string },
  answer: (message: unknown) => unknown,
  onJoined: () => void = () => {},
): OtherWorld {
  let channel: EventTarget | undefined;
  let reply: Reply | undefined;

  const send = (target: EventTarget, type: string, detail?: unknown) =>
    apply(dispatchEvent, target, [new CustomEvent(type, { detail })]);
  const listen = (target: EventTarget, type: string, listener: (detail: unknown) => void) =>
    apply(addEventListener, target, [type, (event: Event) => listener(apply(readDetail, event, []))]);

  function join(shared: EventTarget): void {
    channel = shared;
    listen(shared, `${own}-reply`, (detail) => {
      reply = detail as Reply;
    });
    listen(shared, `${own}-call`, (message) => {
      let answered: Reply;
      try {
        // The browser gives nothing in place of what it cannot clone.
        if (message === null) throw new PrivateError(REFUSED);
        answered = { value: answer(message) };
      } catch (error) {
        answered = { error: error instanceof PrivateError ? error.message : String(error) };
      }
      send(shared, `${other}-reply`, answered);
    });
  }

  const offered = new PrivateTarget();
  listen(offered, "joined", () => {
    join(offered);
    onJoined();
  });
  let isGreeting = false;
  const greet = () => {
    if (channel) return;
    isGreeting = true;
    document.dispatchEvent(new MouseEvent(greeting, { relatedTarget: offered }));
    isGreeting = false;
  };

  // Either world may come first. The second one greets, and the first one answers on what the greeting brings.
  document.addEventListener(greeting, (event) => {
    if (isGreeting || channel) return;
    const brought = event as MouseEvent;
    join(brought.relatedTarget!);
    send(brought.relatedTarget!, "joined");
    onJoined();
  });
  greet();

  return {
    greet,
    call(message) {
      if (!channel) throw new PrivateError("The page's own world has not been entered yet");
      reply = undefined;
      send(channel, `${other}-call`, message);
      const received = reply as Reply | undefined;
      reply = undefined;
      if (!received) throw new PrivateError(REFUSED);
      if (received.error !== undefined) throw new PrivateError(received.error);
      return received.value;
    },
  };
}
