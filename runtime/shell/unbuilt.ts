import { EventEmitter } from "node:events";

/** Callable as any member of Electron would be, and always refused. */
export type Unbuilt = (...args: never[]) => never;

function refuse(name: string): never {
  throw new Error(`${name} is not part of the stand-in`);
}

/**
 * Members that Electron has and the stand-in has not: methods that throw their name when they are called, and
 * values that throw it when they are read or set. The type-checker holds the lists against the declarations.
 */
export function unbuilt<const Methods extends readonly string[], const Values extends readonly string[] = []>(
  owner: string,
  methods: Methods,
  values?: Values,
): Record<Methods[number], Unbuilt> & Record<Values[number], never> {
  const members = {};
  for (const name of methods) {
    const value = () => refuse(`${owner}.${name}`);
    Object.defineProperty(members, name, { value, configurable: true, enumerable: true, writable: true });
  }
  for (const name of values ?? []) {
    const access = () => refuse(`${owner}.${name}`);
    Object.defineProperty(members, name, { get: access, set: access, configurable: true, enumerable: true });
  }
  return members as ReturnType<typeof unbuilt<Methods, Values>>;
}

type EmitterClass<Members> = Omit<typeof EventEmitter, "prototype"> & (new () => EventEmitter & Members);

/** A base for classes: an event emitter with further members. */
export function emitterWith<A extends object, B extends object = object>(
  ...parts: [A, B?]
): EmitterClass<A & B> {
  class EmitterWithMembers extends EventEmitter {}
  for (const part of parts) {
    Object.defineProperties(EmitterWithMembers.prototype, Object.getOwnPropertyDescriptors(part ?? {}));
  }
  return EmitterWithMembers as never;
}

/** A whole module or class: it can be imported and passed on, and every use of it throws its name. */
export function unbuiltModule<T>(name: string): T {
  return new Proxy(class {}, {
    get: (target, member) =>
      typeof member === "symbol" || member === "then" || member in target
        ? Reflect.get(target, member)
        : () => refuse(`${name}.${member}`),
    apply: () => refuse(name),
    construct: () => refuse(name),
  }) as T;
}
