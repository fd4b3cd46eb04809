import type { RootState } from "../store/rootState.shared.ts";
import type { Server } from "./server.shared.ts";

/** What is unread in all workspaces together: its count, or "•" where nobody counts. */
export function selectGlobalBadge({ servers }: RootState): Server["badge"] {
  const count = servers.reduce((sum, { badge }) => sum + (typeof badge === "number" ? badge : 0), 0);
  return count || (servers.some(({ badge }) => badge === "•") ? "•" : undefined);
}
