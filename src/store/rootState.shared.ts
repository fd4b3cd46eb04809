import type { PalvixState } from "../palvix/accounts.shared.ts";
import type { Server } from "../servers/server.shared.ts";

export interface RootState {
  readonly palvix: PalvixState;
  readonly servers: readonly Server[];
}
