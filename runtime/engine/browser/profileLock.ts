import { readlinkSync, rmSync } from "node:fs";
import { connect } from "node:net";
import { dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { getErrorCode } from "../../../src/lang/values.shared.ts";

const TIMEOUT_MS = 10_000;
const LINKS = ["SingletonLock", "SingletonCookie", "SingletonSocket"];

/** True while another Chromium uses the profile, and after one was killed. */
export function isProfileLocked(profile: string): boolean {
  return LINKS.some((link) => readLink(join(profile, link)) !== undefined);
}

/**
 * Waits until no other Chromium holds the profile, then removes stale lock files. After a run is killed, its
 * Chromium may still be writing cookies, and a new one would refuse the locked profile.
 */
export async function awaitProfile(profile: string): Promise<void> {
  const socket = readLink(join(profile, "SingletonSocket"));
  if (socket) {
    const deadline = Date.now() + TIMEOUT_MS;
    while (await isListening(socket)) {
      if (Date.now() > deadline) throw new Error(`Another browser still uses the profile ${profile}`);
      await sleep(50);
    }
    rmSync(dirname(socket), { recursive: true, force: true });
  }
  for (const link of LINKS) rmSync(join(profile, link), { force: true });
}

/**
 * True while the Chromium that created the socket runs. The process id in "SingletonLock" may have been reused
 * since.
 */
async function isListening(socketPath: string): Promise<boolean> {
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const socket = connect(socketPath, () => resolve(true));
  // Any other error, such as a full queue, comes from a running process.
  socket.once("error", (error) => resolve(!["ENOENT", "ECONNREFUSED"].includes(getErrorCode(error) ?? "")));
  return promise.finally(() => socket.destroy());
}

function readLink(path: string): string | undefined {
  try {
    return readlinkSync(path);
  } catch {
    return undefined;
  }
}
