/*
 * Checks how the consent-store reader tells a missing registry key from an unreadable one, with a
 * fake `execFile` in place of reg.exe. The fake answers from `registry`, which the test replaces
 * between reads, and records each call in `queries`. Mocked time lets the remembered absence run
 * out.
 */
import assert from "node:assert/strict";
import childProcess from "node:child_process";
import { syncBuiltinESMExports } from "node:module";
import { mock, test } from "node:test";
import { createConsentStoreReader } from "./consentStore.ts";

const CAPABILITIES = "SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\CapabilityAccessManager";
const MICROPHONE = `${CAPABILITIES}\\ConsentStore\\microphone`;
/**
 * The current time in registry ticks, so that the session is recent enough to count as open.
 */
const START = (BigInt(Date.now()) + 11_644_473_600_000n) * 10_000n;
const ZOOM = `HKEY_LOCAL_MACHINE\\${MICROPHONE}\\Zoom_1`;
const SESSION = `${ZOOM}
    LastUsedTimeStart    REG_QWORD    0x${START.toString(16)}
    LastUsedTimeStop    REG_QWORD    0x0
`;

/** The output of each query that succeeds, by its arguments. */
let registry: Record<string, string>;
const queries: string[] = [];
Object.assign(childProcess, {
  execFile(_tool: string, args: string[], _options: object, done: (error?: Error, output?: string) => void) {
    const query = args.slice(1).join(" ");
    queries.push(query);
    if (registry[query] === undefined) done(new Error("reg.exe failed"), "");
    else done(undefined, registry[query]);
  },
});
// Named imports of `execFile` see the replacement only after this call.
syncBuiltinESMExports();
mock.method(console, "warn", () => {});

test("treats a missing registry key as one without sessions, but not one that can't be read", async (t) => {
  t.mock.timers.enable({ apis: ["Date"], now: Date.now() });
  const read = createConsentStoreReader();
  const readApplications = async () => (await read())?.map(({ keyPath }) => keyPath);
  const machine = { [`HKLM\\${MICROPHONE} /s`]: SESSION };
  const parent = `HKCU\\${CAPABILITIES}\\ConsentStore`;

  registry = { ...machine, [parent]: `HKEY_CURRENT_USER\\${CAPABILITIES}\\ConsentStore\\webcam\r\n` };
  assert.deepEqual(await readApplications(), [ZOOM]);
  // Both keys with /s, then the parent of the one that failed.
  assert.equal(queries.length, 3);

  registry = machine;
  t.mock.timers.tick(299_999);
  assert.deepEqual(await readApplications(), [ZOOM]);
  // One millisecond before the five minutes are up, the absence is still assumed, so no parent is
  // read.
  assert.equal(queries.length, 5);
  t.mock.timers.tick(1);
  assert.equal(await readApplications(), undefined);

  registry = { ...machine, [parent]: `HKEY_CURRENT_USER\\${MICROPHONE}\r\n` };
  assert.equal(await readApplications(), undefined);
  // ConsentStore can't be read here, but the key above it can, and does not list it.
  registry = { ...machine, [`HKCU\\${CAPABILITIES}`]: "" };
  assert.deepEqual(await readApplications(), [ZOOM]);
});
