import { areJsonValuesEqual } from "../../lang/values.shared.ts";
import { tryNormalizeServer } from "../../servers/normalizeServer.shared.ts";
import type { Server } from "../../servers/server.shared.ts";
import { getServerId, tryNormalizeHttpUrl } from "../../servers/serverIdentity.shared.ts";

/** Actions refer to a server by id or by URL. Normalizes URLs so that equivalent spellings compare equal. */
export function canonicalizeUrlReference(reference: string): string {
  return tryNormalizeHttpUrl(reference) ?? reference;
}

export function findServerIndexByReference(servers: readonly Server[], reference: string): number {
  if (!reference) return -1;
  const canonical = canonicalizeUrlReference(reference);
  return servers.findIndex((server) => getServerId(server) === canonical || server.url === canonical);
}

/** Merges `fields` into the referenced server. Returns the same array if nothing changes. */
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
