import type { Server } from "../../servers/server.shared.ts";
import type { RootState } from "../rootState.shared.ts";

/**
 * Returns the total unread count of all workspaces. If it is 0, returns "•" if any workspace has that badge.
 */
export function selectGlobalBadge({ servers }: RootState): Server["badge"] {
  const count = servers.reduce((sum, { badge }) => sum + (typeof badge === "number" ? badge : 0), 0);
  return count || (servers.some(({ badge }) => badge === "•") ? "•" : undefined);
}

/** The global badge as text. Empty if nothing is unread. */
export function selectGlobalBadgeText(state: RootState): string {
  return String(selectGlobalBadge(state) ?? "");
}
