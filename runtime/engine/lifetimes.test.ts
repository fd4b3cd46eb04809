/*
 * Checks that an application process and its browser never outlive each other, and that a
 * persistent partition survives a kill. The tests run snippets in child Node processes that share
 * one temporary data folder, because the death of a whole process can't be staged inside the test
 * runner. Browser processes are found through that folder's name on their command lines under
 * `/proc`, so the file depends on a system that has it.
 */
import assert from "node:assert/strict";
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { SETTINGS_VARIABLE } from "../settings.ts";

const appData = mkdtempSync(join(tmpdir(), "zorbel-lifetimes-"));
after(() => rmSync(appData, { recursive: true, force: true, maxRetries: 5 }));

/**
 * Goes in front of each snippet, which can therefore use `kept` and `url`. The import is an
 * absolute URL because code given with `-e` has no file of its own to resolve a relative path
 * against.
 */
const PREPARATION = `
  import { session } from "${new URL("session.ts", import.meta.url)}";
  const kept = session.fromPartition("persist:Kept");
  const url = "https://team.palvix.test/";
`;

/** Runs code against the engine in a process of its own; \`say\` lines arrive one by one. */
function run(
  code: string,
  environment = {},
): { child: ChildProcess; say: Promise<string>; complaint: Promise<string> } {
  const settings = JSON.stringify({ appData, appPath: appData, screen: false });
  // Node leaves out variables whose value is undefined, so the child does not inherit the test
  // runner's context and behaves as a plain application.
  const child = spawn(process.execPath, ["--input-type=module", "-e", PREPARATION + code], {
    env: { ...process.env, ...environment, [SETTINGS_VARIABLE]: settings, NODE_TEST_CONTEXT: undefined },
    stdio: ["ignore", "pipe", "pipe"],
  });
  // Takes the first chunk of the stream only; later output needs a listener of its own, like
  // `lastWords` below.
  const read = async (name: "stdout" | "stderr") => {
    const [line] = await once(child[name]!, "data");
    return String(line).trim();
  };
  return { child, say: read("stdout"), complaint: read("stderr") };
}

/** Every process that has the run's folder on its command line. */
function findBrowserProcesses(): number[] {
  return readdirSync("/proc")
    .filter((name) => /^\d+$/.test(name))
    .map(Number)
    .filter((id) => {
      try {
        // Arguments in `cmdline` are separated by NUL characters.
        const words = readFileSync(`/proc/${id}/cmdline`, "utf8").split("\0");
        return words.some((word) => word.startsWith("--user-data-dir=") && word.includes(appData));
      } catch {
        // A process may end between the listing and the read; it then counts as not found.
        return false;
      }
    });
}

async function untilGone(): Promise<void> {
  // Up to 100 pauses of 50 ms, so about five seconds.
  for (let wait = 0; findBrowserProcesses().length > 0; wait += 1) {
    assert.ok(wait < 100, "the browser outlives its application");
    await sleep(50);
  }
}

test("the browser ends with a killed application, and what it kept is there at the next start", async () => {
  const first = run(`
    await kept.cookies.set({ url, name: "kept", value: "yes", expirationDate: 4_000_000_000 });
    await kept.cookies.flushStore();
    console.log("ready");
  `);
  assert.equal(await first.say, "ready");
  assert.ok(findBrowserProcesses().length > 0);
  first.child.kill("SIGKILL");

  // At once: the new process waits for the old browser to let go of its profile.
  const second = run(
    `console.log(JSON.stringify((await kept.cookies.get({ url })).map(({ value }) => value)))`,
  );
  assert.equal(await second.say, '["yes"]');
  // The partition is "persist:Kept", but its folder is in lower case.
  assert.ok(existsSync(join(appData, "engine", "Partitions", "kept")));
  second.child.kill("SIGKILL");
  await untilGone();
});

test("a killed browser ends the application with a clear line", async () => {
  const { child, say, complaint } = run(`
    process.on("exit", (code) => console.log("last words " + code));
    await kept.openContext();
    console.log("ready");
    setInterval(() => {}, 1000);
  `);
  assert.equal(await say, "ready");
  // Both listeners must be in place before the kill, or the events could pass unheard.
  const lastWords = once(child.stdout!, "data");
  const exit = once(child, "exit");
  for (const id of findBrowserProcesses()) process.kill(id, "SIGKILL");
  // Code 1 and no signal: the application exited by itself, and its "exit" listeners still ran.
  assert.deepEqual(await exit, [1, null]);
  assert.match(await complaint, /browser engine ended unexpectedly \(SIGKILL\)/);
  assert.equal(String(await lastWords), "last words 1\n");
  await untilGone();
});

test("so does one that dies while it starts, whatever the application makes of errors", async () => {
  // `/bin/false` exits at once with code 1, the code in the expected message. The snippet swallows
  // the rejection, so the exit can't come from an unhandled one.
  const { child, complaint } = run(`await kept.openContext().catch(() => {});`, {
    ZORBEL_CHROMIUM: "/bin/false",
  });
  assert.deepEqual(await once(child, "exit"), [1, null]);
  assert.match(await complaint, /Chromium did not start \(code 1\)/);
});
