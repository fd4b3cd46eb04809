import { getMainRuntime } from "../platform/mainRuntime.ts";
import { type ActionBusTransport, installActionBus } from "./actionBus.ts";
import { mirrorAtoms } from "./atomSync.ts";
import { markStoreReady } from "./store.shared.ts";

/** Opens the state to the pages: its actions over the transport, its atoms over channels of their own. */
export function createMainActionBus(transport: ActionBusTransport): void {
  installActionBus(transport);
  mirrorAtoms(getMainRuntime());
  markStoreReady();
}
