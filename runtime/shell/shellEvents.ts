import type { EventEmitter } from "node:events";

/** The event object that Electron passes as a listener's first argument. */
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
 * Emits as Electron's native code does: an error thrown by a listener becomes an uncaught exception, and the
 * caller continues.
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

/** Emits with an event object as first argument. Returns true if a listener called `preventDefault()`. */
export function emitVetoable(emitter: EventEmitter, name: string, ...args: unknown[]): boolean {
  const event = createEvent();
  emitSafely(emitter, name, event, ...args);
  return event.defaultPrevented;
}

/** Builds an Electron module by copying members onto an emitter, preserving getters and setters. */
export function withMembers<A extends object, B extends object = object, C extends object = object>(
  emitter: EventEmitter,
  ...parts: [A, B?, C?]
): EventEmitter & A & B & C {
  for (const part of parts) Object.defineProperties(emitter, Object.getOwnPropertyDescriptors(part ?? {}));
  return emitter as EventEmitter & A & B & C;
}
