/*
 * Defines the root state: account state and the list of servers.
 */
import type { Server } from "../servers/server.shared.ts";
import type { PalvixState } from "./accounts/accounts.shared.ts";

export interface RootState {
  readonly palvix: PalvixState;
  readonly servers: readonly Server[];
}
