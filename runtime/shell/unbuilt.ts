import { EventEmitter } from "node:events";

/** A stub that is assignable to any Electron method and always throws. */
export type Unbuilt = (...args: never[]) => never;

function throwUnbuilt(name: string): never {
  throw new Error(`${name} is not part of the stand-in`);
}

/**
 * Creates stubs for Electron members that the stand-in does not implement. Methods throw when called and
 * values when read or set, naming the member. The lists are type-checked against Electron's typings.
 */
export function unbuilt<const Methods extends readonly string[], const Values extends readonly string[] = []>(
  owner: string,
  methods: Methods,
  values?: Values,
): Record<Methods[number], Unbuilt> & Record<Values[number], never> {
  const members = {};
  for (const name of methods) {
    const value = () => throwUnbuilt(`${owner}.${name}`);
    Object.defineProperty(members, name, { value, configurable: true, enumerable: true, writable: true });
  }
  for (const name of values ?? []) {
    const access = () => throwUnbuilt(`${owner}.${name}`);
    Object.defineProperty(members, name, { get: access, set: access, configurable: true, enumerable: true });
  }
  return members as ReturnType<typeof unbuilt<Methods, Values>>;
}

type EmitterClass<Members> = Omit<typeof EventEmitter, "prototype"> & (new () => EventEmitter & Members);

/** Returns an `EventEmitter` subclass with the given members, for use as a base class. */
export function emitterWith<A extends object, B extends object = object>(
  ...parts: [A, B?]
): EmitterClass<A & B> {
  class EmitterWithMembers extends EventEmitter {}
  for (const part of parts) {
    Object.defineProperties(EmitterWithMembers.prototype, Object.getOwnPropertyDescriptors(part ?? {}));
  }
  return EmitterWithMembers as never;
}

/** Stubs a whole module or class. It can be imported and passed around, but calling it or a member throws. */
export function unbuiltModule<T>(name: string): T {
  return new Proxy(class {}, {
    get: (target, member) =>
      typeof member === "symbol" || member === "then" || member in target
        ? Reflect.get(target, member)
        : () => throwUnbuilt(`${name}.${member}`),
    apply: () => throwUnbuilt(name),
    construct: () => throwUnbuilt(name),
  }) as T;
}
