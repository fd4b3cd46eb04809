/*
 * Records each listener as it is added to the source, so that one `stop` can remove them all. `on`
 * and `once` share the list and return what the source's own method returns.
 */
import type { Undo } from "./undo.shared.ts";

type Emitter = Pick<NodeJS.EventEmitter, "on" | "once" | "removeListener">;
type Listener = Parameters<Emitter["on"]>[1];

/** Wraps an emitter's typed `on` and `once`. `stop` removes all listeners added through the wrapper. */
export function listenTo<Source extends Emitter>(
  source: Source,
): Pick<Source, "on" | "once"> & { readonly stop: Undo } {
  const added: [string | symbol, Listener][] = [];
  const adding = (method: "on" | "once") => (event: string | symbol, listener: Listener) => {
    added.push([event, listener]);
    return source[method](event, listener);
  };
  return {
    on: adding("on") as Source["on"],
    once: adding("once") as Source["once"],
    stop() {
      // `splice(0)` empties the list, so a second `stop` removes nothing.
      for (const [event, listener] of added.splice(0)) source.removeListener(event, listener);
    },
  };
}
