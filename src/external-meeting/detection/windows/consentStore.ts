/*
 * Reads the open microphone sessions from the user's and the machine's registry keys. The native
 * helper is asked first; without a usable answer from it, reg.exe queries both keys in parallel
 * and the text is parsed. A failed query counts as "no sessions" only if the key is shown to be
 * missing, and that finding is kept for five minutes in a map that belongs to the reader.
 */
import { MS_PER_MINUTE } from "../../../lang/time.shared.ts";
import { createLogger, errorLogFields } from "../../../logging/logger.shared.ts";
import {
  backOffWindowsHelperCommand,
  runWindowsHelper,
} from "../../../platform/nativeHelpers/windowsHelper.ts";
import { runWindowsSystemTool } from "../../../platform/windowsSystem.ts";
import {
  type ActiveConsentEntry,
  parseActiveWindowsMicrophoneConsentEntries,
  parseWindowsHelperConsentEntries,
} from "./consentEntries.ts";

const logger = createLogger("external-meeting/windows-mic");

const CONSENT_STORE_PATH =
  "SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\CapabilityAccessManager\\ConsentStore\\microphone";
const WINDOWS_MICROPHONE_CONSENT_KEYS = [`HKCU\\${CONSENT_STORE_PATH}`, `HKLM\\${CONSENT_STORE_PATH}`];
const REG_QUERY_LIMITS = { timeout: 3000, maxBuffer: 4_194_304 };
const CONFIRMED_ABSENCE_TTL_MS = 5 * MS_PER_MINUTE;

/**
 * reg.exe prints hives by their full names even when asked with the short ones, so paths are
 * converted before they are compared.
 */
const FULL_HIVE_NAMES: Readonly<Record<string, string>> = {
  HKCU: "HKEY_CURRENT_USER",
  HKLM: "HKEY_LOCAL_MACHINE",
};

const queryRegistry = (...args: string[]) =>
  runWindowsSystemTool("reg.exe", ["query", ...args], REG_QUERY_LIMITS);

/** Reads the microphone sessions from the privacy settings of Windows. */
export function createConsentStoreReader() {
  /** Keys that don't exist, and until when that is assumed. reg.exe fails for them as for any other reason. */
  const absentUntil = new Map<string, number>();

  async function queryConsentStore(key: string): Promise<string | undefined> {
    try {
      const output = await queryRegistry(key, "/s");
      // The key exists after all, so a later failure must be examined afresh and not pass for
      // absence.
      absentUntil.delete(key);
      return output;
    } catch (error) {
      // Looked at only after a failed query, so a key that is created within the five minutes is
      // read at once.
      if (Date.now() < (absentUntil.get(key) ?? 0)) return "";
      if (await isConsentStoreAbsent(key)) {
        absentUntil.set(key, Date.now() + CONFIRMED_ABSENCE_TTL_MS);
        return "";
      }
      absentUntil.delete(key);
      logger.debug("Consent-store query failed", { ...errorLogFields(error), key });
      return undefined;
    }
  }

  /** Returns undefined if the sessions of either key can't be read. */
  return async function readActiveConsentEntries(): Promise<ActiveConsentEntry[] | undefined> {
    const answer = await runWindowsHelper(["mic-consent"]);
    const entries = answer && parseWindowsHelperConsentEntries(answer, Date.now());
    if (entries) return entries;
    if (answer) backOffWindowsHelperCommand("mic-consent");

    const outputs = await Promise.all(WINDOWS_MICROPHONE_CONSENT_KEYS.map(queryConsentStore));
    // The sessions of one key alone would make applications under the other seem to have stopped.
    if (outputs.includes(undefined)) return undefined;
    return outputs.flatMap((output) => parseActiveWindowsMicrophoneConsentEntries(output!, Date.now()));
  };
}

/** True if the nearest ancestor that can be read does not list the next key of the path. */
async function isConsentStoreAbsent(key: string): Promise<boolean> {
  const segments = key.split("\\");
  // Goes up from the parent to the hive. If ...\ConsentStore can't be read,
  // ...\CapabilityAccessManager is asked whether it lists ConsentStore, and so on.
  for (let depth = segments.length - 1; depth >= 1; depth -= 1) {
    const output = await queryRegistry(segments.slice(0, depth).join("\\")).catch(() => undefined);
    if (output === undefined) continue;
    const [hive = "", ...path] = segments.slice(0, depth + 1);
    const child = [FULL_HIVE_NAMES[hive] ?? hive, ...path].join("\\").toLowerCase();
    return !output.split("\n").some((line) => line.trim().toLowerCase() === child);
  }
  // Not even the hive could be read, which proves nothing about the key.
  return false;
}
