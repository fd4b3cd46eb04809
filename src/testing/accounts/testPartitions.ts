import { randomUUID } from "node:crypto";
import type { TestContext } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import type { Session } from "electron";
import { becomeReady } from "../../../runtime/shell/application/readiness.ts";
import { registerLoggerSink } from "../../logging/logger.shared.ts";
import { advanceClock } from "../advanceClock.ts";
import { createRefreshToken } from "./tokenFixtures.ts";

/* Support for tests of partitions. The stand-in's sessions need no Chromium without a page. */

becomeReady();

export { settle };

const CLOCK_STEP_MS = 50;

/** Returns a refresh token that is valid now and differs from every other. */
export function createLiveRefreshToken(
  userHash: string,
  delivery: "browser_cookie" | "native_bearer",
): string {
  const now = Math.floor(Date.now() / 1000);
  const claims = { iat: now, exp: now + 3600, refresh_delivery: delivery, nonce: randomUUID() };
  return createRefreshToken([{ userId: 1, userHash }], 0, claims);
}

/** Returns the session's cookies as sorted "name domain" texts. */
export async function listCookies({ cookies }: Session): Promise<string[]> {
  return (await cookies.get({})).map(({ name, domain }) => `${name} ${domain}`).toSorted();
}

/** Silences the console, and returns a list that receives "level: message" for each log line. */
export function recordLog(test: TestContext): string[] {
  const log: string[] = [];
  for (const level of ["log", "info", "warn", "error"] as const) test.mock.method(console, level, () => {});
  test.after(registerLoggerSink({ onLog: (level, _scope, [text]) => log.push(`${level}: ${text}`) }));
  return log;
}

/** Mocks the clock. Returns a function that advances it in steps, letting promises settle in between. */
export function mockClock(test: TestContext): (milliseconds: number) => Promise<void> {
  test.mock.timers.enable({ apis: ["setTimeout", "Date"], now: 1_800_000_000_000 });
  return (milliseconds) => advanceClock(test, milliseconds, CLOCK_STEP_MS);
}

/** Mimics a `fetch` that the server never answers. */
export function hangUntilAborted(signal: AbortSignal | null | undefined): Promise<never> {
  return new Promise((_resolve, reject) => signal?.addEventListener("abort", () => reject(signal.reason)));
}
