import fs from "node:fs";
import { DatabaseSync } from "node:sqlite";
import { fsyncFileSync } from "../../platform/files/durableFiles.ts";
import { USER_ONLY_FILE_MODE } from "../../platform/files/fileModes.ts";
import { renameSyncWithRetry } from "../../platform/files/renameWithRetry.ts";
import { quarantineCorruptDatabase } from "./quarantine.ts";

export const CREATE_TABLE =
  "CREATE TABLE IF NOT EXISTS kv (key TEXT PRIMARY KEY NOT NULL, value TEXT NOT NULL)";

type Rows = ReadonlyMap<string, string>;

interface Replacement {
  readonly quarantinedPath: string;
  readonly keptRows: readonly string[];
}

/** Quarantines a damaged database and replaces it with a new one that has every row that can still be read. */
export function replaceDamagedDatabase(dbPath: string): Replacement {
  const rows = readIntactRows(dbPath);
  const replacementPath = `${dbPath}.new`;
  try {
    writeDatabase(replacementPath, rows);
  } catch (error) {
    // The disk may be full. The damaged file stays where it is, so that the next start can try again.
    fs.rmSync(replacementPath, { force: true });
    throw error;
  }
  const quarantinedPath = quarantineCorruptDatabase(dbPath);
  installReplacement(dbPath);
  return { quarantinedPath, keptRows: [...rows.keys()] };
}

/**
 * Finishes a repair that stopped after it had quarantined the damaged database, because Zorbel was killed or the
 * new file was locked. Returns false if there is none.
 */
export function finishInterruptedRepair(dbPath: string): boolean {
  if (fs.existsSync(dbPath) || !fs.existsSync(`${dbPath}.new`)) return false;
  installReplacement(dbPath);
  return true;
}

function installReplacement(dbPath: string): void {
  // If the WAL of the damaged database is still there, SQLite would apply it to the new one.
  fs.rmSync(`${dbPath}-wal`, { force: true });
  renameSyncWithRetry(`${dbPath}.new`, dbPath);
}

function readIntactRows(dbPath: string): Rows {
  const rows = new Map<string, string>();
  let db: DatabaseSync | undefined;
  try {
    db = new DatabaseSync(dbPath, { defensive: false });
    // Without this, SQLite refuses a file that is shorter than its header says.
    db.exec("PRAGMA writable_schema = ON");
    // The index may be damaged too.
    const readRow = db.prepare("SELECT key, value FROM kv NOT INDEXED WHERE rowid = ?");
    for (const { rowid } of db.prepare("SELECT rowid FROM kv NOT INDEXED").iterate()) {
      try {
        const { key, value } = readRow.get(rowid!) as { key: string; value: string };
        // SQLite can return zeros for the missing end of a file.
        if (!value.includes("\0")) rows.set(key, value);
      } catch {
        // Only this row is damaged.
      }
    }
  } catch {
    // The rest of the file cannot be read.
  } finally {
    db?.close();
  }
  return rows;
}

function writeDatabase(path: string, rows: Rows): void {
  fs.writeFileSync(path, "", { mode: USER_ONLY_FILE_MODE });
  const db = new DatabaseSync(path);
  try {
    db.exec("PRAGMA journal_mode = OFF");
    db.exec(CREATE_TABLE);
    const insert = db.prepare("INSERT INTO kv (key, value) VALUES (?, ?)");
    for (const [key, value] of rows) insert.run(key, value);
  } finally {
    db.close();
  }
  fsyncFileSync(path);
}
