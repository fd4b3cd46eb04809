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

interface TransactionStatements {
  readonly begin: string;
  readonly commit: string;
  readonly rollBack: string;
}

const TRANSACTION: TransactionStatements = { begin: "BEGIN", commit: "COMMIT", rollBack: "ROLLBACK" };

const NESTED_TRANSACTION: TransactionStatements = {
  begin: "SAVEPOINT nested",
  commit: "RELEASE nested",
  rollBack: "ROLLBACK TO nested; RELEASE nested",
};

/**
 * Commits if `operation` returns and rolls back if it throws. Inside another transaction, only the writes of
 * `operation` are rolled back, and they are committed with that transaction.
 */
export function runInTransaction<Result>(db: DatabaseSync, operation: () => Result): Result {
  const statements = db.isTransaction ? NESTED_TRANSACTION : TRANSACTION;
  db.exec(statements.begin);
  try {
    const result = operation();
    db.exec(statements.commit);
    return result;
  } catch (error) {
    rollBack(db, statements);
    throw error;
  }
}

function rollBack(db: DatabaseSync, statements: TransactionStatements): void {
  // SQLite rolls back automatically after some errors, such as a full disk.
  if (!db.isTransaction) return;
  try {
    db.exec(statements.rollBack);
  } catch (error) {
    logger.error("Failed to roll back SQLite transaction:", error);
    // The outer transaction would otherwise commit these writes.
    if (statements === NESTED_TRANSACTION) rollBack(db, TRANSACTION);
  }
}

/**
 * Like `runInTransaction`, but syncs the commit to disk so that it survives a power failure. An outer
 * transaction must be durable too, because SQLite does not change `synchronous` inside a transaction.
 */
export function runDurableTransaction<Result>(db: DatabaseSync, operation: () => Result): Result {
  if (db.isTransaction) return runInTransaction(db, operation);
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
