/*
 * Checks how a notifier target is derived from a server and the account's workspace entries, when
 * two targets count as the same, and which avatar addresses may serve as an icon. One valid server
 * and entry form the base, and the cases override single fields of them. The target built first is
 * reused for the comparisons and the icons.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { PRODUCTION_ROOT as ROOT } from "../../palvixProtocol/serviceHostNames.shared.ts";
import type { Server } from "../../servers/server.shared.ts";
import { getServerId } from "../../servers/serverIdentity.shared.ts";
import type { WorkspaceEntry } from "../../store/accounts/accounts.shared.ts";
import { buildNotifierTarget, isSameNotifierTarget, resolveNotifierIconUrl } from "./notifierTarget.ts";

const SERVER: Server = { url: `https://acme.${ROOT}/`, workspaceUserId: 1, title: "Acme Inc." };
/**
 * The padded, capitalised subdomain and the empty name are deliberate: the target is expected to
 * hold "acme" and the server's title instead.
 */
const ENTRY = {
  serverId: getServerId(SERVER),
  partition: "persist:acme",
  accountUserHash: "ada",
  workspaceId: 7,
  workspaceUserId: 1,
  subdomain: " Acme",
  workspaceName: "",
  serverUrl: ROOT,
  chatUrl: `https://acme.${ROOT}/chats`,
} as WorkspaceEntry;

test("builds the target from the server and the account's entry for it", () => {
  // The first entry differs only in its server id, so picking the right one depends on that id.
  const target = buildNotifierTarget(SERVER, [{ ...ENTRY, serverId: "other" }, ENTRY])!;
  assert.deepEqual(target, {
    serverId: ENTRY.serverId,
    serverUrl: SERVER.url,
    partition: "persist:acme",
    accountUserHash: "ada",
    workspaceId: 7,
    workspaceUserId: 1,
    subdomain: "acme",
    workspaceName: "Acme Inc.",
    apiOrigin: `https://acme.${ROOT}`,
    socketUrl: `wss://acme.${ROOT}/ws?subdomain=acme`,
  });
  // The socket address follows the chat address in scheme, host and port: http becomes ws, and
  // port 8000 is kept.
  const local = { ...ENTRY, chatUrl: "http://127.0.0.1:8000/" };
  assert.equal(buildNotifierTarget(SERVER, [local])?.socketUrl, "ws://127.0.0.1:8000/ws?subdomain=acme");
  // A new name leaves the target the same, while another account user makes it a different one.
  assert.ok(isSameNotifierTarget(target, { ...target, workspaceName: "Renamed" }));
  assert.ok(!isSameNotifierTarget(target, { ...target, accountUserHash: "grace" }));

  // Each case breaks one condition: a partition or user that contradicts the entry, a malformed
  // subdomain, one of 64 characters where a DNS label may have 63, a foreign host, and an empty
  // partition.
  const refused: [Partial<Server>, Partial<WorkspaceEntry>][] = [
    [{ partition: "persist:other" }, {}],
    [{ accountUserHash: "grace" }, {}],
    [{}, { subdomain: "-acme" }],
    [{}, { subdomain: "a".repeat(64) }],
    [{}, { chatUrl: "https://acme.evil.example/" }],
    [{}, { partition: "" }],
  ];
  for (const [server, entry] of refused) {
    assert.equal(buildNotifierTarget({ ...SERVER, ...server }, [{ ...ENTRY, ...entry }]), undefined);
  }
  // A relative path is resolved against the API origin and an https address is kept. Plain http
  // and the API's own file path give no icon.
  const icons: [avatar: string | undefined, icon: string | undefined][] = [
    [undefined, undefined],
    ["/ada.png", `https://acme.${ROOT}/ada.png`],
    ["https://cdn.example/a.png", "https://cdn.example/a.png"],
    ["http://cdn.example/a.png", undefined],
    ["/api/v1/file/9", undefined],
  ];
  for (const [avatar, icon] of icons) assert.equal(resolveNotifierIconUrl(target, avatar), icon);
});
