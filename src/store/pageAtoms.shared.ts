import type { PrimitiveAtom } from "jotai/vanilla";
import { createLogger } from "../logging/logger.shared.ts";
import { desktopStore } from "./store.shared.ts";

const logger = createLogger("state/sync");

/** The bridge throws for channels that the page may not use. Logs the error and skips that step. */
function runWithBridge(channel: string, step: () => void): void {
  try {
    step();
  } catch (error) {
    logger.error(`Atom channel ${channel} is unavailable in this renderer`, error);
  }
}

/**
 * Keeps a page's copy of a main-process atom in sync. `accept` returns the value to store, or undefined to
 * ignore it. `write` updates the copy immediately and then sends the value to the main process.
 */
export function followAtomOfMain<Value>(
  atom: PrimitiveAtom<Value>,
  channel: string,
  valueChannel: string,
  accept: (value: unknown) => Value | undefined,
): { write(value: unknown): void } {
  const bridge = globalThis.desktopIpc;
  // Incremented for each value received or written, so that a late initial value cannot overwrite a newer
  // one.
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
        // If the version changed, a subscriber wrote the atom again and has already sent the newer value.
        if (version === written) {
          runWithBridge(`${channel}/set`, () => bridge.send(`${channel}/set`, desktopStore.get(atom)));
        }
      }
    },
  };
}
