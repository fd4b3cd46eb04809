import { readFileSync, readlinkSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";

const PATIENCE = 10_000;
const LINKS = ["SingletonLock", "SingletonCookie", "SingletonSocket"];

/**
 * Chromium refuses a profile that another Chromium holds. After a killed run the old one may still be busy
 * writing its cookies, so wait for it; what a dead one left behind is cleared away.
 */
export async function awaitProfile(profile: string): Promise<void> {
  const deadline = Date.now() + PATIENCE;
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
  return Number.isInteger(owner) && isRunningWith(owner, profile) ? owner : undefined;
}

function readLink(path: string): string | undefined {
  try {
    return readlinkSync(path);
  } catch {
    return undefined;
  }
}

/** Process ids are used again, so ask for the command line where there is one to read. */
function isRunningWith(processId: number, profile: string): boolean {
  try {
    process.kill(processId, 0);
  } catch {
    return false;
  }
  try {
    return readFileSync(`/proc/${processId}/cmdline`, "utf8").includes(profile);
  } catch {
    return true;
  }
}
