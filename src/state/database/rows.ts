import type { DatabaseSync } from "node:sqlite";
import { createLogger } from "../../logging/logger.shared.ts";

const logger = createLogger("app/persistence");

export type RowRead =
  | { readonly kind: "missing" }
  | { readonly kind: "oversized"; readonly byteLength: number }
  | { readonly kind: "ok"; readonly value: string };

/** The size is checked in SQL, so a value over `maxBytes` is never returned to JavaScript. */
export function getRawRow(db: DatabaseSync, key: string, maxBytes: number): RowRead {
  const row = db
    .prepare(
      `SELECT octet_length(value) AS byteLength,
              CASE WHEN octet_length(value) <= ? THEN CAST(value AS TEXT) END AS value
         FROM kv WHERE key = ?`,
    )
    .get(maxBytes, key) as { byteLength: number; value: string | null } | undefined;
  if (!row) return { kind: "missing" };
  return row.value === null
    ? { kind: "oversized", byteLength: row.byteLength }
    : { kind: "ok", value: row.value };
}

export function hasRawRow(db: DatabaseSync, key: string): boolean {
  return getRawRow(db, key, 0).kind !== "missing";
}

export function writeRawRow(db: DatabaseSync, key: string, raw: string, maxBytes: number): void {
  assertWithinByteLimit(raw, maxBytes);
  db.prepare(
    "INSERT INTO kv (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value",
  ).run(key, raw);
}

export function assertWithinByteLimit(text: string, maxBytes: number): void {
  if (Buffer.byteLength(text) > maxBytes) {
    throw new Error(`Persisted value exceeded the ${maxBytes}-byte limit`);
  }
}

export function deleteRawRow(db: DatabaseSync, key: string): void {
  db.prepare("DELETE FROM kv WHERE key = ?").run(key);
}

export function renameRawRow(db: DatabaseSync, key: string, newKey: string): void {
  db.prepare("UPDATE OR REPLACE kv SET key = ? WHERE key = ?").run(newKey, key);
}

/** Commits if `operation` returns and rolls back if it throws. Must not be nested. */
export function runInTransaction<Result>(db: DatabaseSync, operation: () => Result): Result {
  db.exec("BEGIN");
  try {
    const result = operation();
    db.exec("COMMIT");
    return result;
  } catch (error) {
    rollBack(db);
    throw error;
  }
}

function rollBack(db: DatabaseSync): void {
  // SQLite rolls back automatically after some errors, such as a full disk.
  if (!db.isTransaction) return;
  try {
    db.exec("ROLLBACK");
  } catch (error) {
    logger.error("Failed to roll back SQLite transaction:", error);
  }
}

/**
 * Like `runInTransaction`, but syncs the commit to disk so that it survives a power failure. Inside another
 * durable transaction, `operation` is committed with that one.
 */
export function runDurableTransaction<Result>(db: DatabaseSync, operation: () => Result): Result {
  if (db.isTransaction) return operation();
  db.exec("PRAGMA synchronous = FULL");
  try {
    return runInTransaction(db, operation);
  } finally {
    try {
      db.exec("PRAGMA synchronous = NORMAL");
    } catch (error) {
      logger.warn("Failed to restore normal SQLite synchronization:", error);
    }
  }
}
