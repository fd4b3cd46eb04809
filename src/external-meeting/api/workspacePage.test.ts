import assert from "node:assert/strict";
import { mock, test } from "node:test";
import { session, type WebContents, webContents } from "electron";
import type { WorkspaceEntry } from "../../store/accounts/accounts.shared.ts";
import {
  setServerReferenceForWebContentsId,
  setWebContentsForServerUrl,
} from "../../workspaceContents/workspaceContents.ts";
import { resolveWorkspacePage } from "./workspacePage.ts";

const URL = "https://acme.palvix.example/";
const REGIONAL_URL = "https://acme.eu.palvix.example/";
const SERVER = { url: URL, partition: "persist:acme", webContentsId: 2 };
const WORKSPACE = { chatUrl: URL, subdomain: "acme", serverUrl: "eu.palvix.example" } as WorkspaceEntry;

const sessions = new Map<string, object>();
mock.method(session, "fromPartition", (name: string) => {
  if (!sessions.has(name)) sessions.set(name, {});
  return sessions.get(name) as never;
});
mock.method(console, "error", () => {});

function createContents(id: number, url: string, partition = "persist:acme") {
  const page = { id, url, isGone: false };
  return Object.assign(page, {
    session: session.fromPartition(partition),
    isDestroyed: () => page.isGone,
    getURL: () => page.url,
  });
}

test("finds an open page of the workspace's own partition, also on its regional host", () => {
  const home = createContents(1, `${URL}chat`);
  const remembered = createContents(2, URL);
  const other = createContents(3, URL, "persist:other");
  const tab = createContents(4, `${REGIONAL_URL}files`);
  for (const contents of [other, tab, home]) {
    setWebContentsForServerUrl(URL, contents as unknown as WebContents);
  }
  setServerReferenceForWebContentsId(home.id, "acme");
  mock.method(webContents, "fromId", (id: number) => (id === 2 ? remembered : undefined) as never);

  const find = () => resolveWorkspacePage({ workspace: WORKSPACE, server: SERVER, serverId: "acme" });
  assert.equal(find()?.contents.id, home.id);
  home.url = "https://elsewhere.example/";
  assert.equal(find()?.contents.id, remembered.id);
  remembered.isGone = true;
  assert.equal(find()?.contents.id, tab.id);
  tab.url = "";
  assert.equal(find(), undefined);
});
