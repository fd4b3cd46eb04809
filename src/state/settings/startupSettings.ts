import { DatabaseSync } from "node:sqlite";
import { getDatabasePath, hasSqliteHeader } from "../database/databaseFile.ts";
import { readStateEnvelope } from "../database/stateEnvelope.ts";
import type { StateValues } from "../database/stateJson.ts";
import {
  forgetStartupUserOverrides,
  getPackagedSettings,
  loadStartupUserOverrides,
} from "./overriddenSettings.ts";

/*
 * Reads settings that are needed before the store exists, through a separate read-only database connection
 * with a short busy timeout.
 */
const BUSY_TIMEOUT_MS = 1000;

let startupSnapshot: StateValues | undefined;

/** Returns the value that was saved at launch, or null if it is missing or unreadable. */
export function readStartupSetting(key: string): unknown {
  startupSnapshot ??= readSqliteSettings();
  return startupSnapshot[key] ?? null;
}

/** Returns the packaged or administrator override if it is a boolean, or else the saved value. */
export function readEffectiveStartupSetting(key: string): unknown {
  const overrides = [getPackagedSettings()[key], loadStartupUserOverrides()[key]];
  return overrides.find((value) => typeof value === "boolean") ?? readStartupSetting(key);
}

/** Call after the profile has been wiped, so that nothing read from it earlier is used again. */
export function forgetStartupSettings(): void {
  startupSnapshot = undefined;
  forgetStartupUserOverrides();
}

function readSqliteSettings(): StateValues {
  const path = getDatabasePath();
  let db: DatabaseSync | undefined;
  try {
    // Even a read-only connection to a database without a header would delete its WAL.
    if (!hasSqliteHeader(path)) return {};
    db = new DatabaseSync(path, { readOnly: true, allowExtension: false, timeout: BUSY_TIMEOUT_MS });
    const read = readStateEnvelope(db);
    if (read.kind !== "ok") return {};
    const { palvix: _, ...settings } = read.envelope.values;
    return settings;
  } catch {
    return {};
  } finally {
    db?.close();
  }
}
