/*
 * Makes server lists of any length and servers with unloaded tabs, as plain data without starting
 * anything.
 */
import { WORKSPACE_SERVERS } from "../../../service/workspaces.ts";
import type { Server } from "../../../src/servers/server.shared.ts";

/** Returns the service's own workspaces, followed by made-up ones without a logo. */
export function listWorkspaces(count: number): Server[] {
  const first = WORKSPACE_SERVERS[0]!;
  return Array.from({ length: count }, (_, index) => {
    const subdomain = `team${index}`;
    const url = first.url.replace(first.subdomain!, subdomain);
    const title = `Team ${index}`;
    const ids = { workspaceId: 7000 + index, workspaceUserId: 70_000 + index };
    const names = { title, workspaceName: title, subdomain, url, displayUrl: url };
    // The service's own entry wins at its index, so made-up numbers continue from there: after two
    // own entries, the first made-up one is `team2` with workspace id 7002.
    return WORKSPACE_SERVERS[index] ?? { ...first, ...ids, ...names, logoUrl: undefined };
  });
}

export function withUnloadedTabs(server: Server, titles: readonly string[]): Server {
  // These ids are unique only within one server; two servers built here both have a `tab-0`.
  const tabs = titles.map((title, index) => ({
    id: `tab-${index}`,
    title,
    url: `${server.url}chats?${index}`,
    active: false,
  }));
  return { ...server, tabs };
}
