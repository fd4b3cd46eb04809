import { areJsonValuesEqual } from "../../lang/values.shared.ts";
import { tryNormalizeServer } from "../../servers/normalizeServer.shared.ts";
import type { Server } from "../../servers/server.shared.ts";
import { getServerId, tryNormalizeHttpUrl } from "../../servers/serverIdentity.shared.ts";

/** Actions name a server by its id or by its URL, which may be written in many ways. */
export function canonicalizeUrlReference(reference: string): string {
  return tryNormalizeHttpUrl(reference) ?? reference;
}

export function findServerIndexByReference(servers: readonly Server[], reference: string): number {
  if (!reference) return -1;
  const canonical = canonicalizeUrlReference(reference);
  return servers.findIndex((server) => getServerId(server) === canonical || server.url === canonical);
}

/** Lays fields over the server that the reference names; the very same list when that changes nothing. */
export function update(
  servers: readonly Server[],
  reference: string,
  fields: Partial<Server>,
): readonly Server[] {
  const index = findServerIndexByReference(servers, reference);
  const server = servers[index];
  const updated = server && tryNormalizeServer({ ...server, ...fields });
  return updated && !areJsonValuesEqual(server, updated) ? servers.with(index, updated) : servers;
}
