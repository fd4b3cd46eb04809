/*
 * Checks that a partition string maps to one lasting session, that creation is announced before
 * `fromPartition` returns, and how the string determines the storage path.
 */
import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { connectApplication } from "../applicationHooks.ts";
import { type Session, session } from "./session.ts";

test("fromPartition returns one session per partition and emits 'session-created' synchronously", () => {
  const created: Session[] = [];
  connectApplication({ sessionCreated: (own) => created.push(own), sessionDataPath: () => "/data" });
  const first = session.fromPartition("persist:Palvix user:1 é");
  assert.deepEqual(created, [first]);
  assert.equal(session.fromPartition("persist:Palvix user:1 é"), first);
  assert.equal(created.length, 1);
  // The "persist:" prefix is part of the key, so this is a separate session.
  assert.notEqual(session.fromPartition("Palvix user:1 é"), first);
  assert.equal(session.fromPartition(""), session.defaultSession);

  // Letters are lowercased before escaping, so the escapes keep their capitals: the space becomes
  // %20, the colon %3A and "é" its two UTF-8 bytes, %C3%A9.
  assert.equal(first.storagePath, join("/data", "Partitions", "palvix%20user%3A1%20%C3%A9"));
  assert.equal(session.fromPartition("memory").storagePath, null);
  assert.equal(session.defaultSession.storagePath, "/data");
});
