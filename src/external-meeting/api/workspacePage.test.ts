/*
 * Checks which pages count as a workspace's own by varying the URL, the partition and the
 * destroyed state of a fake page one at a time.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type Session, session, type WebContents } from "electron";
import { isExactWorkspaceContents } from "./workspacePage.ts";

const ORIGIN = "https://acme.palvix.example";
const PARTITION = "persist:acme";

test("a page belongs to the workspace in its partition, on its own and its regional host", (t) => {
  // Sessions are compared by reference, so the fake page and the mocked `fromPartition` must share
  // these objects.
  const sessions = new Map(
    [PARTITION, "persist:other"].map((partition) => [partition, {} as unknown as Session]),
  );
  t.mock.method(session, "fromPartition", (partition: string) => sessions.get(partition)!);
  const isWorkspacePage = (url: string, partition = PARTITION, isDestroyed = false) =>
    isExactWorkspaceContents(
      {
        session: sessions.get(partition),
        isDestroyed: () => isDestroyed,
        mainFrame: { url },
      } as unknown as WebContents,
      PARTITION,
      ORIGIN,
    );
  assert.equal(isWorkspacePage(`${ORIGIN}/chat`), true);
  // An extra label between subdomain and root domain is accepted, while another subdomain of the
  // same root, as in globex below, is not.
  assert.equal(isWorkspacePage("https://acme.eu.palvix.example/files"), true);
  assert.equal(isWorkspacePage("https://elsewhere.example/"), false);
  assert.equal(isWorkspacePage("https://globex.palvix.example/"), false);
  assert.equal(isWorkspacePage(`${ORIGIN}/chat`, "persist:other"), false);
  assert.equal(isWorkspacePage(`${ORIGIN}/chat`, PARTITION, true), false);
});
