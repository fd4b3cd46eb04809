import { readlinkSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { findProcesses } from "../processList.ts";

const TIMEOUT_MS = 10_000;
const LINKS = ["SingletonLock", "SingletonCookie", "SingletonSocket"];

/**
 * Waits until no other Chromium holds the profile, then removes stale lock files. After a run is killed, its
 * Chromium may still be writing cookies, and a new one would refuse the locked profile.
 */
export async function awaitProfile(profile: string): Promise<void> {
  const deadline = Date.now() + TIMEOUT_MS;
  for (let owner = findOwner(profile); owner !== undefined; owner = findOwner(profile)) {
    if (Date.now() > deadline) {
      throw new Error(`The browser profile ${profile} is still in use by process ${owner}`);
    }
    await sleep(50);
  }
  const socket = readLink(join(profile, "SingletonSocket"));
  if (socket) rmSync(dirname(socket), { recursive: true, force: true });
  for (const link of LINKS) rmSync(join(profile, link), { force: true });
}

function findOwner(profile: string): number | undefined {
  // The lock points to "<host>-<process id>".
  const owner = Number(readLink(join(profile, "SingletonLock"))?.split("-").at(-1));
  // Process ids are reused, so the command line has to match too.
  return Number.isInteger(owner) && findProcesses(profile).includes(owner) ? owner : undefined;
}

function readLink(path: string): string | undefined {
  try {
    return readlinkSync(path);
  } catch {
    return undefined;
  }
}
