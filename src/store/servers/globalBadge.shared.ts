import type { Server } from "../../servers/server.shared.ts";
import type { RootState } from "../rootState.shared.ts";

/** What is unread in all workspaces together: its count, or "•" where nobody counts. */
export function selectGlobalBadge({ servers }: RootState): Server["badge"] {
  const count = servers.reduce((sum, { badge }) => sum + (typeof badge === "number" ? badge : 0), 0);
  return count || (servers.some(({ badge }) => badge === "•") ? "•" : undefined);
}
