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

/** A base for classes: an event emitter with such members. */
export function emitterWithUnbuilt<const Names extends readonly string[]>(
  owner: string,
  names: Names,
): new () => EventEmitter & Record<Names[number], Unbuilt> {
  class WithUnbuilt extends EventEmitter {}
  for (const [name, member] of Object.entries(unbuilt(owner, names))) {
    Object.defineProperty(WithUnbuilt.prototype, name, { value: member, configurable: true, writable: true });
  }
  return WithUnbuilt as never;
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
