import fs from "node:fs";
import { DatabaseSync } from "node:sqlite";
import { getDatabasePath } from "../database/databaseFile.ts";
import { readStateEnvelope } from "../database/stateEnvelope.ts";
import type { StateValues } from "../database/stateJson.ts";
import { getPackagedSettings, loadStartupUserOverrides } from "./overriddenSettings.ts";

/*
 * Settings that are needed before the store exists. They come from a short look into the database of their
 * own, which never waits long and never writes.
 */
const BUSY_TIMEOUT_MS = 1000;

let startupSnapshot: StateValues | undefined;

/** As it was saved when the application started; null when it was not, or cannot be read. */
export function readStartupSetting(key: string): unknown {
  startupSnapshot ??= readStoredSettings();
  return startupSnapshot[key] ?? null;
}

/** What will be in force: an override decides, as long as it is a boolean, before what was saved. */
export function readEffectiveStartupSetting(key: string): unknown {
  const overrides = [getPackagedSettings()[key], loadStartupUserOverrides()[key]];
  return overrides.find((value) => typeof value === "boolean") ?? readStartupSetting(key);
}

function readStoredSettings(): StateValues {
  const path = getDatabasePath();
  if (!fs.existsSync(path)) return {};
  let db: DatabaseSync | undefined;
  try {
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
