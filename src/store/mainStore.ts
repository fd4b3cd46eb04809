import { getMainRuntime } from "../platform/mainRuntime.ts";
import { type ActionBusTransport, installActionBus } from "./actionBus.ts";
import { mirrorAtoms } from "./atomSync.ts";
import { markStoreReady } from "./store.shared.ts";

/**
 * Exposes the store to pages (actions over `transport`, atoms over their own channels) and marks it ready.
 */
export function createMainActionBus(transport: ActionBusTransport): void {
  installActionBus(transport);
  mirrorAtoms(getMainRuntime());
  markStoreReady();
}
