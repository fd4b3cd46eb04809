/*
 * Checks the names under which a workspace is known: its id, its storage partition, its canonical
 * URL and the references that find it. An id is built from the workspace user and the origin, and
 * the origin can be read back from it, so both directions are tested. Lookups build on these,
 * trying the id first and then the URL.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Server } from "./server.shared.ts";
import {
  findServerByReference,
  getServerId,
  getServerPartition,
  isDefaultBrandLogoUrl,
  normalizeServerIdReference,
  normalizeServerReference,
  resolveCanonicalServerUrl,
  resolveSelectedServer,
  tryNormalizeHttpUrl,
  tryResolvePalvixWorkspaceUrl,
} from "./serverIdentity.shared.ts";

const acme = "https://acme.palvix.example/";

test("keeps ids and partition names stable, since users' sessions are stored under them", () => {
  // Rows hold a server, its id and its partition. The first two differ only in path and port: an
  // https port is left out of the id but is part of the hashed origin, so the ids match and the
  // partitions don't. Loopback http keeps its port in both. A workspaceUserId of 0 counts as none,
  // so the last two rows share the partition of their origin.
  const named: [Partial<Server> & { url: string }, string, string][] = [
    [
      { workspaceUserId: 42, url: `${acme}board?a=1` },
      "palvix:workspace-user:42:acme.palvix.example",
      "persist:palvix-workspace-user-v2-42-7fc096f974cf045c8f065f1fdf2201571fbabcdb0a5dff9ae78115b1051935e9",
    ],
    [
      { workspaceUserId: 42, url: "https://acme.palvix.example:8443/" },
      "palvix:workspace-user:42:acme.palvix.example",
      "persist:palvix-workspace-user-v2-42-8e5aac4317e3c2f44758093ee1bd5781d3a2b76a4f698fd433d43b35a0930165",
    ],
    [
      { workspaceUserId: 7, url: "http://localhost:3000/" },
      "palvix:workspace-user:7:http@localhost:3000",
      "persist:palvix-workspace-user-v2-7-f1de9e489ba88cb15968b97f40f59e8ef0da5ca03ad1f37fc13a2aa45a2512a9",
    ],
    [
      { workspaceUserId: 7, url: "http://[::1]:3000/" },
      "palvix:workspace-user:7:http@[::1]:3000",
      "persist:palvix-workspace-user-v2-7-12d032a48889dc4410d50a0580ceae0be7948c815ccf8082bbc6478e3dee71fc",
    ],
    [{ workspaceUserId: 42, url: "" }, "palvix:workspace-user:42", "persist:palvix-workspace-user-v2-42"],
    [
      { workspaceUserId: 0, id: "managed-1", url: "https://acme.palvix.test" },
      "managed-1",
      "persist:zorbel-origin-v2-0612e594696c239bb0858fa3fdbd26fb43e2b96c00731073155e1df00c24b1e0",
    ],
    [
      { url: "https://acme.palvix.test" },
      "https://acme.palvix.test/",
      "persist:zorbel-origin-v2-0612e594696c239bb0858fa3fdbd26fb43e2b96c00731073155e1df00c24b1e0",
    ],
  ];
  for (const [server, id, partition] of named) {
    assert.equal(getServerId(server), id);
    assert.equal(getServerPartition(server), partition);
    assert.match(partition, /^persist:[A-Za-z0-9][A-Za-z0-9._-]{0,254}$/);
  }
});

test("extracts the origin from a server id", () => {
  // Port 443 is the default for https and vanishes in parsing, while 8443 remains and is refused,
  // since ids never carry an https port. The http@ form is accepted for loopback hosts only.
  const origins: [string, string | undefined][] = [
    ["Palvix:Workspace-User:42:ACME.palvix.example", acme],
    ["palvix:workspace-user:42:acme.palvix.example:443", acme],
    ["palvix:workspace-user:7:http@localhost:3000", "http://localhost:3000/"],
    ["palvix:workspace-user:7:http@[::1]:3000", "http://[::1]:3000/"],
    ["palvix:workspace-user:42", undefined],
    ["palvix:workspace-user:42:acme.palvix.example:8443", undefined],
    ["palvix:workspace-user:42:me@acme.palvix.example", undefined],
    ["palvix:workspace-user:7:http@acme.palvix.example", undefined],
    ["palvix:workspace-user:7:http@me@localhost", undefined],
    ["palvix:workspace-user:42:acme.palvix.example/a", undefined],
    [acme, undefined],
  ];
  for (const [id, origin] of origins) assert.equal(tryResolvePalvixWorkspaceUrl(id), origin, id);
});

test("resolves the canonical URL from id, then url, then lastPath", () => {
  const id = "palvix:workspace-user:42:acme.palvix.example";
  // An id stored in the url field is understood too. From lastPath only the directory is used, so
  // a/b?c#d becomes a/.
  const resolved: [Parameters<typeof resolveCanonicalServerUrl>[0], string | undefined][] = [
    [{ id, url: "https://stale.example/" }, acme],
    [{ id: "managed-1", url: "https://ACME.palvix.example" }, acme],
    [{ url: id }, acme],
    [{ url: "acme", lastPath: `${acme}a/b?c#d` }, `${acme}a/`],
    [{ url: "http://acme.palvix.example/" }, undefined],
  ];
  for (const [record, url] of resolved) assert.equal(resolveCanonicalServerUrl(record), url);
});

test("normalises URL references and leaves server ids unchanged", () => {
  assert.equal(tryNormalizeHttpUrl("https://ACME.palvix.example?token=1"), acme);
  // A user name makes the URL invalid; it is not merely stripped.
  assert.equal(tryNormalizeHttpUrl("https://me@acme.palvix.example"), undefined);
  // Ids are trimmed but keep their case.
  assert.equal(normalizeServerIdReference(" Palvix:Workspace-User:42 ", acme), "Palvix:Workspace-User:42");
  // The fallback replaces an http or https reference that fails to normalise. Blank input gives
  // undefined instead.
  assert.equal(normalizeServerIdReference("HTTP://acme.palvix.example", acme), acme);
  assert.equal(normalizeServerIdReference("  ", acme), undefined);
  assert.equal(normalizeServerReference("http://acme.palvix.example"), "");
  assert.ok(isDefaultBrandLogoUrl(`${acme}API/v1/Zorbel-Logo_Dark.svg`));
  assert.ok(!isDefaultBrandLogoUrl(`${acme}images/zorbel-logo.svg`));
});

test("finds a server by id, URL or displayUrl", () => {
  const manual: Server = {
    id: "managed-1",
    url: "https://other.example/",
    displayUrl: "https://shown.example",
  };
  const first: Server = { workspaceUserId: 1, url: acme };
  // The workspace user decides this server's id, so old-id is found only because lookups also
  // compare the stored id field.
  const second: Server = { workspaceUserId: 2, url: acme, id: "old-id" };
  const servers = [manual, first, second];
  // User 3 doesn't exist, so the origin in that id is used as a URL and finds the first server
  // there. A path such as board is kept when normalising and therefore matches no server.
  const found: [string, Server | undefined][] = [
    ["managed-1", manual],
    ["palvix:workspace-user:2:acme.palvix.example", second],
    ["old-id", second],
    ["https://acme.palvix.example", first],
    ["palvix:workspace-user:3:acme.palvix.example", first],
    [`${acme}board`, undefined],
    ["", undefined],
  ];
  for (const [reference, server] of found) assert.equal(findServerByReference(servers, reference), server);

  const resolve = (reference: string) => resolveSelectedServer(servers, reference);
  // Only resolveSelectedServer tries displayUrl, after id and URL have failed. Both sides are
  // normalised, so the missing slash doesn't matter.
  assert.deepEqual(resolve("https://shown.example/"), { server: manual, isFallback: false });
  assert.deepEqual(resolve("unknown"), { server: manual, isFallback: true });
  assert.equal(resolveSelectedServer([], "unknown"), undefined);
});
