/*
 * Rewrites the cookies whose names start with a fixed prefix, in at most three attempts, steered
 * by a marker file that holds the number of attempts begun. Without the marker, or on a platform
 * other than Windows, nothing happens. A run raises the number, sets each matching cookie again,
 * flushes, and deletes the marker once all succeeded or the third attempt is over. A marker
 * already at 3 means that the third attempt broke off, and then only the refresh-token cookies are
 * removed.
 */
import fs from "node:fs";
import path from "node:path";
import { type Cookie, type Cookies, session } from "electron";
import { getErrorCode } from "../../../lang/values.shared.ts";
import { createLogger, errorLogFields } from "../../../logging/logger.shared.ts";
import { REFRESH_TOKEN_COOKIE_NAME } from "../../../palvixProtocol/workspaceSession.shared.ts";
import { writeAtomically } from "../../../platform/files/durableFiles.ts";
import { getCookieUrl, toCookieDetails } from "./cookieDetails.ts";
import { COOKIE_REENCRYPTION_PENDING_MARKER, removeMarker } from "./cookieStorageMigration.ts";
import { PERSIST_PARTITION_PREFIX } from "./partitionDirectories.ts";

const logger = createLogger("app/cookieStorageMigration");

const ZORBEL_COOKIE_NAME_PREFIX = "zorbel";
const MAX_COOKIE_REENCRYPTION_ATTEMPTS = 3;

/**
 * Stores our cookies again if an earlier Windows build left them in plaintext, because Chromium encrypts a
 * cookie only when it is written. Tries once per launch.
 */
export async function encryptPlaintextZorbelCookies(
  sessionDataPath: string,
  partitions: readonly string[],
): Promise<void> {
  if (process.platform !== "win32") return;
  const marker = path.join(sessionDataPath, COOKIE_REENCRYPTION_PENDING_MARKER);
  const attemptsMade = readAttemptsMade(marker);
  if (attemptsMade === undefined) return;
  const attempt = attemptsMade + 1;
  // Partitions without the prefix live in memory and have no cookies on disk. The set keeps a
  // repeated partition from being processed twice.
  const persisted = new Set(partitions.filter((partition) => partition.startsWith(PERSIST_PARTITION_PREFIX)));
  if (attempt > MAX_COOKIE_REENCRYPTION_ATTEMPTS) {
    const counts = await removeRefreshCookies(persisted);
    removeMarker(marker);
    logger.warn("Gave up re-encrypting Zorbel cookies after repeated failures", counts);
    return;
  }
  // Written first, so that a crash counts as an attempt.
  writeAtomically(marker, String(attempt));

  const isLastAttempt = attempt === MAX_COOKIE_REENCRYPTION_ATTEMPTS;
  const counts = { rewritten: 0, failed: 0 };
  // An error from get or flushStore ends the whole function with the marker still in place, so the
  // next launch tries again or gives up.
  for (const partition of persisted) {
    const { cookies } = session.fromPartition(partition);
    for (const cookie of await cookies.get({})) {
      if (!cookie.name.startsWith(ZORBEL_COOKIE_NAME_PREFIX)) continue;
      counts[(await rewriteCookie(cookies, cookie, isLastAttempt)) ? "rewritten" : "failed"] += 1;
    }
    // The new values have to reach the disk before the marker that asks for them is deleted.
    await cookies.flushStore();
  }

  // With 5 cookies rewritten and 1 failed at attempt 1, the marker stays at 1. The next launch is
  // attempt 2 and sets all 6 again, since successes are not recorded per cookie.
  if (counts.failed > 0 && !isLastAttempt) {
    logger.warn("Some Zorbel cookies are still unencrypted; retrying next launch", { ...counts, attempt });
    return;
  }
  removeMarker(marker);
  const summary = { partitions: persisted.size, ...counts };
  if (counts.failed > 0) logger.warn("Gave up re-encrypting Zorbel cookies after repeated failures", summary);
  else logger.info("Re-encrypted Zorbel cookies written by a build without cookie encryption", summary);
}

/** Returns undefined if no re-encryption is requested. */
function readAttemptsMade(marker: string): number | undefined {
  try {
    const attempts = Number.parseInt(fs.readFileSync(marker, "utf8"), 10);
    // "2" gives 2, but "abc" parses to NaN and "-1" is negative, so both count as 0 attempts made.
    return Number.isSafeInteger(attempts) && attempts > 0 ? attempts : 0;
  } catch (error) {
    if (getErrorCode(error) === "ENOENT") return undefined;
    throw error;
  }
}

async function rewriteCookie(cookies: Cookies, cookie: Cookie, isLastAttempt: boolean): Promise<boolean> {
  try {
    await cookies.set(toCookieDetails(cookie));
    return true;
  } catch (error) {
    const fields = { name: cookie.name, ...errorLogFields(error) };
    logger.warn("Could not re-encrypt a Zorbel cookie", fields);
  }
  // Other cookies stay as they are. The result is false even if the removal works, so the cookie
  // still counts as failed.
  if (isLastAttempt && cookie.name === REFRESH_TOKEN_COOKIE_NAME) {
    await removeCookie(cookies, cookie);
  }
  return false;
}

/** A credential must not stay in plaintext for good. Seeding replaces it through a new handoff. */
async function removeCookie(cookies: Cookies, cookie: Cookie): Promise<boolean> {
  try {
    await cookies.remove(getCookieUrl(cookie), cookie.name);
    return true;
  } catch (error) {
    const fields = { name: cookie.name, ...errorLogFields(error) };
    logger.warn("Could not remove an unencrypted Zorbel cookie", fields);
    return false;
  }
}

/** Called after an interrupted attempt, which left no record of the cookies that it had not reached. */
async function removeRefreshCookies(partitions: ReadonlySet<string>) {
  const counts = { partitions: partitions.size, removed: 0, failed: 0 };
  for (const partition of partitions) {
    try {
      const { cookies } = session.fromPartition(partition);
      for (const cookie of await cookies.get({})) {
        if (cookie.name !== REFRESH_TOKEN_COOKIE_NAME) continue;
        counts[(await removeCookie(cookies, cookie)) ? "removed" : "failed"] += 1;
      }
      await cookies.flushStore();
    } catch (error) {
      // A partition that cannot be opened or read adds one failure, whatever its number of
      // cookies, and the remaining partitions are still handled.
      counts.failed += 1;
      logger.warn("Could not clean up a partition's Zorbel cookies", { partition, ...errorLogFields(error) });
    }
  }
  return counts;
}
