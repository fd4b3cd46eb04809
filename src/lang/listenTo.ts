import type { Undo } from "./undo.shared.ts";

type Emitter = Pick<NodeJS.EventEmitter, "on" | "once" | "removeListener">;
type Listener = Parameters<Emitter["on"]>[1];

/** Listens to an emitter with its own event names and types; `stop` takes back all that were added this way. */
export function listenTo<Source extends Emitter>(
  source: Source,
): Pick<Source, "on" | "once"> & { readonly stop: Undo } {
  const added: [string | symbol, Listener][] = [];
  const adding = (way: "on" | "once") => (event: string | symbol, listener: Listener) => {
    added.push([event, listener]);
    return source[way](event, listener);
  };
  return {
    on: adding("on") as Source["on"],
    once: adding("once") as Source["once"],
    stop() {
      for (const [event, listener] of added.splice(0)) source.removeListener(event, listener);
    },
  };
}
