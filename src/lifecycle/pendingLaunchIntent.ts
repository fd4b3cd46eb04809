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

/** What people asked of a process that was already ending, for the next one to do. */
export interface LaunchIntent {
  readonly args: readonly string[];
  /** A sign-in came back from the browser and could not be kept. */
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
  /** Version 1 sealed its links in this; they cannot be had any more. */
  encryptedPayload: z.catch(z.optional(z.string()), undefined),
});

/** All that this process has saved so far: each save writes the whole of it. */
let collected:
  | { createdAt: number; args: string[]; expiresAt: number; authenticationInterrupted: boolean }
  | undefined;

/** Read at this start, and gone from the disk, while its links have not been followed yet. */
let unrouted: LaunchIntent | undefined;

let getWaitingLinks: (() => readonly string[]) | undefined;

function getIntentPath(): string {
  return path.join(app.getPath("userData"), PENDING_LAUNCH_INTENTS_FILENAME);
}

/** Even without links, it has the next start show the window. False when it could not be written. */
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

/** Keeps none of the links, only that a sign-in was among them. False when none was. */
export function persistInterruptedAuthenticationDuringShutdown(links: readonly string[]): boolean {
  return (
    links.some(isSignInCallback) && persistPendingUpdateLaunchIntent([], { authenticationInterrupted: true })
  );
}

/** The file is gone before anything in it is acted on: what cannot be removed would be done at every start. */
export function consumePendingUpdateLaunchIntent(): LaunchIntent {
  const record = readIntentFile();
  unrouted = record && removeIntentFile() ? parseIntent(record) : undefined;
  return unrouted ?? EMPTY_INTENT;
}

export function markPendingLaunchIntentRouted(): void {
  unrouted = undefined;
}

/** For the links that were given to this process and wait for its shell: its arguments are not passed on. */
export function keepWaitingLinksAcrossRelaunch(getLinks: () => readonly string[]): void {
  getWaitingLinks = getLinks;
}

/** For a relaunch that begins before start-up came to follow its links. */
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
    // An error of the system may pass; bad content stays bad.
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
  if (!file || !isInItsLifetime(file)) return undefined;
  const args: string[] = [];
  const wasSignInLost =
    file.version === 1
      ? file.encryptedPayload !== undefined
      : appendBoundedArguments(args, file.args).authenticationInterrupted;
  return { args, authenticationInterrupted: file.authenticationInterrupted || wasSignInLost, reopen: true };
}

function isInItsLifetime({ createdAt, expiresAt }: { createdAt: number; expiresAt: number }): boolean {
  const now = Date.now();
  return (
    createdAt <= now + MAX_CLOCK_SKEW_MS &&
    expiresAt > Math.max(now, createdAt) &&
    expiresAt - createdAt <= PENDING_LAUNCH_INTENT_TTL_MS
  );
}
