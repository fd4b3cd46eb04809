import type { EventEmitter } from "node:events";

/** What Electron's listeners get first: a veto, if the event knows one. */
export interface ShellEvent {
  readonly defaultPrevented: boolean;
  preventDefault(): void;
}

export function createEvent<Extra extends object>(extra?: Extra): ShellEvent & Extra {
  let prevented = false;
  const event = {
    get defaultPrevented() {
      return prevented;
    },
    preventDefault() {
      prevented = true;
    },
  };
  return Object.assign(event, extra);
}

/**
 * Electron raises its events from native code: what a listener throws becomes an uncaught exception,
 * and what raised the event goes on.
 */
export function emitSafely(emitter: EventEmitter, name: string, ...args: unknown[]): void {
  try {
    emitter.emit(name, ...args);
  } catch (error) {
    process.nextTick(() => {
      throw error;
    });
  }
}

/** Raises an event whose listeners get an event object first; true when one of them vetoed. */
export function emitVetoable(emitter: EventEmitter, name: string, ...args: unknown[]): boolean {
  const event = createEvent();
  emitSafely(emitter, name, event, ...args);
  return event.defaultPrevented;
}

/** Makes a module of an emitter and its members; accessors stay accessors. */
export function withMembers<A extends object, B extends object = object, C extends object = object>(
  emitter: EventEmitter,
  ...parts: [A, B?, C?]
): EventEmitter & A & B & C {
  for (const part of parts) Object.defineProperties(emitter, Object.getOwnPropertyDescriptors(part ?? {}));
  return emitter as EventEmitter & A & B & C;
}
