import { EventEmitter } from "node:events";

/** Callable as any member of Electron would be, and always refused. */
export type Unbuilt = (...args: never[]) => never;

function refuse(name: string): never {
  throw new Error(`${name} is not part of the stand-in`);
}

/** Members that Electron has and the stand-in has not. The type-checker holds the lists against the declarations. */
export function unbuilt<const Names extends readonly string[]>(
  owner: string,
  names: Names,
): Record<Names[number], Unbuilt> {
  const members: Record<string, Unbuilt> = {};
  for (const name of names) members[name] = () => refuse(`${owner}.${name}`);
  return members as Record<Names[number], Unbuilt>;
}

/** The same for members that are values: reading or setting one throws its name. */
export function unbuiltValues<const Names extends readonly string[]>(
  owner: string,
  names: Names,
): Record<Names[number], never> {
  const members = {};
  for (const name of names) {
    const accessor = () => refuse(`${owner}.${name}`);
    Object.defineProperty(members, name, {
      get: accessor,
      set: accessor,
      configurable: true,
      enumerable: true,
    });
  }
  return members as Record<Names[number], never>;
}

type EmitterClass<Members> = Omit<typeof EventEmitter, "prototype"> & (new () => EventEmitter & Members);

/** A base for classes: an event emitter with further members. */
export function emitterWith<Members extends object>(members: Members): EmitterClass<Members> {
  class EmitterWithMembers extends EventEmitter {}
  Object.defineProperties(EmitterWithMembers.prototype, Object.getOwnPropertyDescriptors(members));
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
