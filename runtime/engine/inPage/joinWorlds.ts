/**
 * Synchronous calls between the main world and the bridge world, which share only the DOM. Calls are events
 * on an `EventTarget` that only the two worlds hold, and Chromium clones each `detail` between them.
 */
export interface OtherWorld {
  /** Throws if the other world's handler throws, or if that world has not joined yet. */
  call(message: unknown): unknown;
  /** Repeats the handshake. Needed in a new popup, where events are not delivered at first. */
  greet(): void;
}

interface Reply {
  value?: unknown;
  error?: string;
}

const REFUSED = "An object could not be cloned.";

// Captured now, because page scripts may overwrite them later.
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
        // Chromium delivers null for a `detail` that it cannot clone.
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
    window.dispatchEvent(new MouseEvent(greeting, { relatedTarget: offered }));
    isGreeting = false;
  };

  // Either world may start first. The second one sends the greeting, and the first one replies on the channel
  // that the greeting carries as `relatedTarget`. Both use `window`, because a blank popup replaces its document.
  window.addEventListener(greeting, (event) => {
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
      if (!channel) throw new PrivateError("The other world has not joined yet");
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
