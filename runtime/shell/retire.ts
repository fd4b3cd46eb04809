import { EventEmitter } from "node:events";

/** Members that stay usable on a destroyed object. */
const surviving = new Set<string | symbol>(["constructor", "isDestroyed"]);

function throwDestroyed(): never {
  throw new TypeError("Object has been destroyed");
}

/** Marks an Electron object as destroyed: every member throws, except `isDestroyed` and `EventEmitter`'s. */
export function retire(object: EventEmitter): void {
  let prototype = Object.getPrototypeOf(object);
  while (prototype && prototype !== EventEmitter.prototype) {
    for (const [name, member] of Object.entries(Object.getOwnPropertyDescriptors(prototype))) {
      if (surviving.has(name)) continue;
      const isMethod = typeof member.value === "function";
      const replacement = isMethod ? { value: throwDestroyed } : { get: throwDestroyed, set: throwDestroyed };
      Object.defineProperty(object, name, { ...replacement, configurable: true });
    }
    prototype = Object.getPrototypeOf(prototype);
  }
}
