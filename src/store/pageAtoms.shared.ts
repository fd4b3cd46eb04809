import type { PrimitiveAtom } from "jotai/vanilla";
import { createLogger } from "../logging/logger.shared.ts";
import { desktopStore } from "./store.shared.ts";

const logger = createLogger("state/sync");

/** A page's bridge refuses the channels that the page may not use: that step is left out. */
function runWithBridge(channel: string, step: () => void): void {
  try {
    step();
  } catch (error) {
    logger.error(`Atom channel ${channel} is unavailable in this renderer`, error);
  }
}

/**
 * Keeps a page's copy of a value of the main process. `accept` gives the value to store, or nothing to ignore
 * it. `write` changes the copy at once and then tells the main process.
 */
export function followAtomOfMain<Value>(
  atom: PrimitiveAtom<Value>,
  channel: string,
  valueChannel: string,
  accept: (value: unknown) => Value | undefined,
): { write(value: unknown): void } {
  const bridge = globalThis.desktopIpc;
  // Counts the values that the page got or wrote, so that a late answer never replaces a newer value.
  let version = 0;

  runWithBridge(valueChannel, () =>
    bridge.on(valueChannel, (value) => {
      const accepted = accept(value);
      if (accepted === undefined) return;
      version += 1;
      desktopStore.set(atom, accepted);
    }),
  );

  runWithBridge(`${channel}/initial`, () =>
    bridge.invoke(`${channel}/initial`).then(
      (reply) => {
        const accepted = accept(reply);
        if (accepted !== undefined && version === 0) desktopStore.set(atom, accepted);
      },
      (error) => logger.warn(`Atom initial value for ${channel} is unavailable`, error),
    ),
  );

  return {
    write(value) {
      const accepted = accept(value);
      if (accepted === undefined) return;
      version += 1;
      const written = version;
      try {
        desktopStore.set(atom, accepted);
      } finally {
        // Otherwise a subscriber wrote the atom again, and has told the main process so.
        if (version === written) {
          runWithBridge(`${channel}/set`, () => bridge.send(`${channel}/set`, desktopStore.get(atom)));
        }
      }
    },
  };
}
