import { EventEmitter } from "node:events";

/** What still answers on an object whose native half is gone. */
const surviving = new Set<string | symbol>(["constructor", "isDestroyed"]);

function refuse(): never {
  throw new TypeError("Object has been destroyed");
}

/** From now on every member of this Electron object throws, apart from `isDestroyed` and the emitter's own. */
export function retire(object: EventEmitter): void {
  let prototype = Object.getPrototypeOf(object);
  while (prototype && prototype !== EventEmitter.prototype) {
    for (const [name, member] of Object.entries(Object.getOwnPropertyDescriptors(prototype))) {
      if (surviving.has(name)) continue;
      const isMethod = typeof member.value === "function";
      const replacement = isMethod ? { value: refuse } : { get: refuse, set: refuse };
      Object.defineProperty(object, name, { ...replacement, configurable: true });
    }
    prototype = Object.getPrototypeOf(prototype);
  }
}
