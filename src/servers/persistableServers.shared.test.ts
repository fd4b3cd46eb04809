/*
 * Checks how stored server lists are repaired when read and cleaned before being saved. Coercion
 * drops bad fields, tabs and servers one by one; selection runs the same coercion, then removes
 * credentials, one-off page actions, private files and transient fields. The strict equal compares
 * arrays by reference, so it also proves that no copy was made. The selector keeps its last result
 * in module variables, so the calls in the final test depend on their order.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  coercePersistableServer,
  coercePersistableServers,
  selectPersistableServers,
} from "./persistableServers.shared.ts";
import { sanitizeTabForPersistence } from "./persistableTabs.shared.ts";
import type { Server, ServerTab } from "./server.shared.ts";

const acme = "https://acme.palvix.example/";

test("returns the same array for a valid or already repaired list", () => {
  const tabs = [{ id: "one", url: `${acme}1`, active: true }];
  const valid = [
    { url: acme, title: "", tabs },
    { workspaceUserId: 1, url: acme },
  ];
  // Both servers share a URL and still survive, because the second has a workspaceUserId.
  assert.equal(coercePersistableServers(valid), valid);

  const repaired = coercePersistableServers([{ url: acme, badge: 3 }]);
  assert.deepEqual(repaired, [{ url: acme }]);
  // The first call remembered its own result as valid, so this one returns it without another
  // pass.
  assert.equal(coercePersistableServers(repaired), repaired);
  assert.deepEqual(coercePersistableServers({ 0: valid[0], length: 1 }), []);
});

test("drops a stored server's malformed fields and keeps the rest", () => {
  const id = "palvix:workspace-user:42:acme.palvix.example";
  // The id names acme, so the stale url gives way to that origin. The title is one character over
  // the limit of 4096 and goes, while workspaceName is exactly at it and stays. The flag survives
  // as false because its validator tests the type, not the truth of the value.
  assert.deepEqual(
    coercePersistableServer({
      id,
      url: "https://stale.example/",
      title: "a".repeat(4097),
      workspaceName: "a".repeat(4096),
      isOwner: "yes",
      userLoggedIn: false,
      workspaceId: "42",
      workspaceUserId: 1.5,
      pageTitle: "of an earlier run",
      unknown: true,
      tabs: "none",
    }),
    { id, url: acme, workspaceName: "a".repeat(4096), userLoggedIn: false },
  );
  for (const lost of [
    null,
    [],
    "x",
    {},
    { url: "" },
    { url: `${acme}`.padEnd(8193, "a") },
    { url: "acme" },
  ]) {
    assert.equal(coercePersistableServer(lost), undefined);
  }
});

test("moves lastPath and tabs to the origin in the server id", () => {
  const id = "palvix:workspace-user:42:acme.palvix.example";
  const before = "https://acme.eu.palvix.example/";
  const tabs = [{ id: "tab", url: `${before}a?b=1`, active: true }];
  assert.deepEqual(coercePersistableServer({ id, url: before, lastPath: `${before}home`, tabs }), {
    id,
    url: acme,
    lastPath: `${acme}home`,
    tabs: [{ id: "tab", url: `${acme}a?b=1`, active: true }],
  });
});

test("keeps the first of duplicate servers, unless their workspace users differ", () => {
  const list = [
    { url: acme, title: "manual" },
    { url: "https://ACME.palvix.example", title: "manual again" },
    { workspaceUserId: 1, url: acme },
    { workspaceUserId: 2, url: acme },
    { workspaceUserId: 2, url: acme, title: "again" },
    { id: "other-id", url: acme },
  ];
  // Entry 1 normalises to the URL of entry 0, entry 4 repeats the id of entry 3, and entry 5 has a
  // new id but no workspace user, so its URL counts as taken.
  assert.deepEqual(coercePersistableServers(list), [list[0], list[2], list[3]]);
});

test("reads only the first 128 servers and tabs", () => {
  const tabs = Array.from({ length: 200 }, (_, index) => ({
    id: `${index}`,
    url: `${acme}${index}`,
    active: false,
  }));
  const servers = Array.from({ length: 200 }, (_, index) => ({ url: `https://s${index}.example/`, tabs }));
  const coerced = coercePersistableServers([{ url: "invalid" }, ...servers]);
  // The list is cut before it is validated, so the invalid first entry uses up one of the 128
  // places.
  assert.equal(coerced.length, 127);
  assert.equal(coerced[0]!.tabs!.length, 128);
});

test("repairs or drops each stored tab individually", () => {
  // Lays a variation over a valid tab and returns what is left of it. A dropped tab leaves an
  // empty array, so index 0 gives undefined.
  const coerceTab = (tab: object) =>
    coercePersistableServer({ url: acme, tabs: [{ id: "tab", url: `${acme}a`, active: false, ...tab }] })!
      .tabs![0];

  const dropped = [
    ...["root", "__home__", "__document_viewer__1", "", "a".repeat(513), 1].map((id) => ({ id })),
    { url: `${acme}api/v1/file/1` },
    { url: "http://acme.palvix.example/" },
    { url: "" },
  ];
  for (const tab of dropped) assert.equal(coerceTab(tab), undefined, JSON.stringify(tab).slice(0, 80));

  const kept = { id: "tab", url: `${acme}a`, active: false };
  // Relative URLs resolve against the server, and a missing url is taken from currentUrl. Any
  // active value other than true becomes false.
  const repaired: [object, ServerTab][] = [
    [{ url: "b?token=1" }, { ...kept, url: `${acme}b` }],
    [
      { url: undefined, currentUrl: "/b" },
      { ...kept, url: `${acme}b`, currentUrl: `${acme}b` },
    ],
    [{ originalUrl: "ftp://x.example", loadInBackground: 1, favicon: "x", active: "yes" }, kept],
    [{ title: "(12+) Board " }, { ...kept, title: "Board" }],
    [{ title: "  " }, kept],
  ];
  for (const [tab, expected] of repaired) assert.deepEqual(coerceTab(tab), expected);
});

test("keeps the first of duplicate tabs, and only the first active flag", () => {
  const tab = (id: string, path: string) => ({ id, url: acme + path, active: true });
  const { tabs } = coercePersistableServer({
    url: acme,
    tabs: [tab("a", "1"), tab("a", "2"), tab("b", "3")],
  })!;
  // Tab b arrives active too, but a has already claimed the flag.
  assert.deepEqual(tabs, [tab("a", "1"), { ...tab("b", "3"), active: false }]);
});

test("saves a tab opened with a credential under its currentUrl", () => {
  const opened = { id: "tab", url: `${acme}join?token=1`, originalUrl: `${acme}join?token=1`, active: true };
  const reached = `${acme}board`;
  assert.deepEqual(sanitizeTabForPersistence({ ...opened, currentUrl: reached }), {
    id: "tab",
    url: reached,
    currentUrl: reached,
    active: true,
  });
  // Without a currentUrl, the stripped url is all there is to save. The originalUrl is still left
  // out, because removing the token changed it.
  assert.deepEqual(sanitizeTabForPersistence(opened), { id: "tab", url: `${acme}join`, active: true });
});

test("saves the page of a meeting so that the next start doesn't join it", () => {
  const [joins, asks] = ["autojoin=true&call=video&prejoin=skip", "call=video"].map(
    (query) => `${acme}meetings/7/live?${query}`,
  ) as [string, string];
  const call = { id: "call", url: joins, currentUrl: joins, active: true };
  const invitation = { id: "invitation", url: `${acme}rooms/7/live?prejoin=skip`, active: false };
  const server = { url: acme, lastPath: joins, tabs: [call, invitation] };
  const tabs = [
    { ...call, url: asks, currentUrl: asks },
    { ...invitation, url: `${acme}rooms/7/live` },
  ];
  // Of the query, call=video stays in lastPath and in the tab, since it doesn't join by itself.
  // The invitation loses its only parameter and the question mark with it.
  assert.deepEqual(selectPersistableServers({ servers: [server] }), [{ url: acme, lastPath: asks, tabs }]);
});

test("saves the page of the clip recorder so that the next start doesn't open it", () => {
  const url = `${acme}?record=clip`;
  const lastPath = `${acme}dashboard?record=clip&view=week`;
  const server = { url: acme, lastPath, tabs: [{ id: "clip", url, currentUrl: url, active: true }] };
  const saved = {
    url: acme,
    lastPath: `${acme}dashboard?view=week`,
    tabs: [{ id: "clip", url: acme, currentUrl: acme, active: true }],
  };
  assert.deepEqual(selectPersistableServers({ servers: [server] }), [saved]);
});

test("sanitises saved servers, and returns the same list when only transient fields change", () => {
  const server: Server = {
    url: acme,
    title: "Acme",
    lastPath: `${acme}board?token=1`,
    logoUrl: "http://logo.example/a.png",
    tabs: [
      { id: "file", url: `${acme}a`, currentUrl: `${acme}api/v1/file/1`, active: false },
      { id: "tab", url: `${acme}a`, active: true },
    ],
  };
  // The first tab has an ordinary url, but its currentUrl shows a private file, which is enough to
  // drop it. The logo goes because plain http is accepted for loopback hosts only.
  const written = selectPersistableServers({ servers: [server] });
  assert.deepEqual(written, [
    {
      url: acme,
      title: "Acme",
      lastPath: `${acme}board`,
      tabs: [{ id: "tab", url: `${acme}a`, active: true }],
    },
  ]);

  const running = { badge: 3, favicon: "x", pageTitle: "(3) Acme", webContentsId: 7 };
  // The list and the server are new objects, so the selector does its work again, finds equal
  // content and hands back the earlier array.
  assert.equal(selectPersistableServers({ servers: [{ ...server, ...running }] }), written);
  const renamed = selectPersistableServers({ servers: [{ ...server, title: "Acme Inc." }] });
  assert.notEqual(renamed, written);
  assert.equal(renamed[0]!.title, "Acme Inc.");
});
