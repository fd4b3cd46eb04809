import path from "node:path";
import { app } from "electron";
import * as z from "zod/mini";
import { MS_PER_DAY, MS_PER_MINUTE } from "../lang/time.shared.ts";
import { getErrorCode } from "../lang/values.shared.ts";
import { createLogger } from "../logging/logger.shared.ts";
import { readBoundedJsonObjectFileSync } from "../platform/files/configurationFile.ts";
import { removeDurably, writeAtomically } from "../platform/files/durableFiles.ts";
import { appendBoundedArguments, isSignInCallback } from "./launchArguments.ts";

const logger = createLogger("app/pendingLaunchIntents");

const PENDING_LAUNCH_INTENTS_FILENAME = "pending-update-launch-intents.json";
const PENDING_LAUNCH_INTENTS_VERSION = 2;
const MAX_PENDING_LAUNCH_FILE_BYTES = 512 * 1024;
const PENDING_LAUNCH_INTENT_TTL_MS = MS_PER_DAY;
const MAX_CLOCK_SKEW_MS = 5 * MS_PER_MINUTE;

/** Launch requests that arrived during shutdown, saved for the next process. */
export interface LaunchIntent {
  readonly args: readonly string[];
  /** True if a sign-in callback arrived but could not be saved. */
  readonly authenticationInterrupted: boolean;
  readonly reopen: boolean;
}

const EMPTY_INTENT: LaunchIntent = { args: [], authenticationInterrupted: false, reopen: false };

const intentFileSchema = z.object({
  version: z.literal([1, PENDING_LAUNCH_INTENTS_VERSION]),
  reopen: z.literal(true),
  createdAt: z.int(),
  expiresAt: z.int(),
  authenticationInterrupted: z.catch(z.boolean(), false),
  args: z.catch(z.array(z.unknown()), []),
  /** Version 1 stored its links encrypted in this field. They can no longer be decrypted. */
  encryptedPayload: z.catch(z.optional(z.string()), undefined),
});

/** Everything this process has saved so far. Each save rewrites the whole file from it. */
let collected:
  | { createdAt: number; args: string[]; expiresAt: number; authenticationInterrupted: boolean }
  | undefined;

/**
 * The intent read at start-up. Its file is already deleted, so it is kept here until its links are routed.
 */
let unrouted: LaunchIntent | undefined;

let getWaitingLinks: (() => readonly string[]) | undefined;

function getIntentPath(): string {
  return path.join(app.getPath("userData"), PENDING_LAUNCH_INTENTS_FILENAME);
}

/**
 * Saves `links` for the next start, which shows the window even if there are none. Returns false if the write
 * failed.
 */
export function persistPendingUpdateLaunchIntent(
  links: readonly string[],
  { authenticationInterrupted = false } = {},
): boolean {
  const now = Date.now();
  if (!collected || collected.expiresAt <= now) {
    const expiresAt = now + PENDING_LAUNCH_INTENT_TTL_MS;
    collected = { createdAt: now, args: [], expiresAt, authenticationInterrupted: false };
  }
  const appended = appendBoundedArguments(collected.args, links);
  collected.authenticationInterrupted ||= authenticationInterrupted || appended.authenticationInterrupted;
  try {
    const text = JSON.stringify({
      ...collected,
      authenticationInterrupted: collected.authenticationInterrupted || undefined,
      reopen: true,
      version: PENDING_LAUNCH_INTENTS_VERSION,
    });
    if (Buffer.byteLength(text) > MAX_PENDING_LAUNCH_FILE_BYTES) {
      throw new Error("Launch-intent file exceeded its bounded size");
    }
    writeAtomically(getIntentPath(), text);
    return true;
  } catch (error) {
    logger.warn("Failed to preserve update-time launch intent", error);
    return false;
  }
}

/**
 * Records that `links` contained a sign-in callback, without saving any of them. Returns false if there was
 * none or the write failed.
 */
export function persistInterruptedAuthenticationDuringShutdown(links: readonly string[]): boolean {
  return (
    links.some(isSignInCallback) && persistPendingUpdateLaunchIntent([], { authenticationInterrupted: true })
  );
}

/**
 * Reads and deletes the saved intent. If the file cannot be deleted it is ignored, because it would otherwise
 * be replayed at every start.
 */
export function consumePendingUpdateLaunchIntent(): LaunchIntent {
  const record = readIntentFile();
  unrouted = record && removeIntentFile() ? parseIntent(record) : undefined;
  return unrouted ?? EMPTY_INTENT;
}

export function markPendingLaunchIntentRouted(): void {
  unrouted = undefined;
}

/**
 * Registers a getter for links that are still waiting for the UI. A relaunch saves them, because it does not
 * pass on this process's arguments.
 */
export function keepWaitingLinksAcrossRelaunch(getLinks: () => readonly string[]): void {
  getWaitingLinks = getLinks;
}

/** Saves the links that start-up has not routed yet, so that they survive a relaunch. */
export function repersistUnroutedPendingLaunchIntent(): void {
  const { args, authenticationInterrupted, reopen } = unrouted ?? EMPTY_INTENT;
  const links = [...args, ...(getWaitingLinks?.() ?? [])];
  if (reopen || links.length > 0) persistPendingUpdateLaunchIntent(links, { authenticationInterrupted });
}

export function clearPendingLaunchIntent(): void {
  unrouted = undefined;
  collected = undefined;
  removeIntentFile();
}

function readIntentFile(): object | undefined {
  try {
    return readBoundedJsonObjectFileSync(getIntentPath(), MAX_PENDING_LAUNCH_FILE_BYTES);
  } catch (error) {
    const code = getErrorCode(error);
    if (code !== "ENOENT") logger.warn("Failed to read pending update launch intent", error);
    // Keep the file after an I/O error, which may be temporary. Delete it if its content is invalid.
    if (code === undefined) removeIntentFile();
    return undefined;
  }
}

function removeIntentFile(): boolean {
  try {
    removeDurably(getIntentPath());
    return true;
  } catch (error) {
    logger.warn("Failed to remove pending launch-intent file", error);
    return false;
  }
}

function parseIntent(record: object): LaunchIntent | undefined {
  const file = intentFileSchema.safeParse(record).data;
  if (!file || !isWithinLifetime(file)) return undefined;
  const args: string[] = [];
  const wasSignInLost =
    file.version === 1
      ? file.encryptedPayload !== undefined
      : appendBoundedArguments(args, file.args).authenticationInterrupted;
  return { args, authenticationInterrupted: file.authenticationInterrupted || wasSignInLost, reopen: true };
}

function isWithinLifetime({ createdAt, expiresAt }: { createdAt: number; expiresAt: number }): boolean {
  const now = Date.now();
  return (
    createdAt <= now + MAX_CLOCK_SKEW_MS &&
    expiresAt > Math.max(now, createdAt) &&
    expiresAt - createdAt <= PENDING_LAUNCH_INTENT_TTL_MS
  );
}
