/*
 * Checks that the application and its Chromium end together, whichever of them goes first. Each
 * test runs a script in a child Node process, because the application's own exit is what is
 * tested. The script reports through its output, and the test then kills a process or waits for an
 * exit code. All children share one data folder, so a test waits for its browsers to end before
 * the next one starts.
 */
import assert from "node:assert/strict";
import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, test } from "node:test";
import { watchProcesses } from "../../../tests/support/processes.ts";
import { findProcesses } from "../../processList.ts";
import { SETTINGS_VARIABLE } from "../../settings.ts";

const appData = mkdtempSync(join(tmpdir(), "zorbel-lifetimes-"));
// Retries help where a process that is just ending still writes into the folder.
after(() => rmSync(appData, { recursive: true, force: true, maxRetries: 5 }));

/**
 * Put before each script as text, so `idleBrowser`, `session`, `kept` and `url` are in scope
 * there. The import is an absolute URL because code given with -e has no file of its own to
 * resolve a relative path from.
 */
const PREPARATION = `
  import { idleBrowser, session } from "${new URL("../session/session.ts", import.meta.url)}";
  // The partition has no page, so its Chromium would be closed while a busy machine still runs the test.
  idleBrowser.timeout = 1_000_000;
  const kept = session.fromPartition("persist:Kept");
  const url = "https://team.palvix.test/";
`;

/** Runs `code` in a child process. `stdout` and `stderr` resolve with the first chunk of each stream. */
function run(
  code: string,
  environment = {},
): { child: ChildProcess; stdout: Promise<string>; stderr: Promise<string> } {
  const settings = JSON.stringify({ appData, appPath: appData, screen: false });
  // A variable set to undefined is left out of the child's environment, so the child does not take
  // itself for a part of this test run.
  const child = spawn(process.execPath, ["--input-type=module", "-e", PREPARATION + code], {
    env: { ...process.env, ...environment, [SETTINGS_VARIABLE]: settings, NODE_TEST_CONTEXT: undefined },
    stdio: ["ignore", "pipe", "pipe"],
  });
  // Called for both streams as soon as the child is spawned, so that no early output is missed.
  // Later chunks need a listener of their own.
  const read = async (name: "stdout" | "stderr") => {
    const [line] = await once(child[name]!, "data");
    return String(line).trim();
  };
  return { child, stdout: read("stdout"), stderr: read("stderr") };
}

/** In the command line of the Chromium processes whose profile is in this test's folder. */
const OWN_BROWSER = `--user-data-dir=${appData}`;

test("Chromium exits when the application is killed, and its cookies survive to the next start", async () => {
  const first = run(`
    await kept.cookies.set({ url, name: "kept", value: "yes", expirationDate: 4_000_000_000 });
    await kept.cookies.flushStore();
    await kept.openContext();
    console.log("ready");
  `);
  assert.equal(await first.stdout, "ready");
  // The watch is set up before the kill, while the browser still runs.
  const waitForBrowserToEnd = watchProcesses(OWN_BROWSER);
  first.child.kill("SIGKILL");

  // Start immediately: the new process must wait for the old Chromium to release the profile.
  const second = run(
    `console.log(JSON.stringify((await kept.cookies.get({ url })).map(({ value }) => value)))`,
  );
  assert.equal(await second.stdout, '["yes"]');
  assert.ok(existsSync(join(appData, "engine", "Partitions", "kept")));
  second.child.kill("SIGKILL");
  await waitForBrowserToEnd();
});

test("the application exits with a clear message when Chromium is killed", async () => {
  const { child, stdout, stderr } = run(`
    process.on("exit", (code) => console.log("exit code " + code));
    await kept.openContext();
    console.log("ready");
    setInterval(() => {}, 1000);
  `);
  assert.equal(await stdout, "ready");
  // `stdout` has already resolved with "ready", so this waits for the next chunk, which the exit
  // handler prints. Both listeners must be in place before the kill, or the events could pass
  // unseen.
  const exitOutput = once(child.stdout!, "data");
  const exit = once(child, "exit");
  const waitForBrowserToEnd = watchProcesses(OWN_BROWSER);
  // Ignores the processes that end together with an earlier one, unlike `process.kill`.
  spawnSync("kill", ["-KILL", ...findProcesses(OWN_BROWSER).map(String)]);
  // An exit code with a null signal shows that the process ended itself and was not killed along
  // with its browser.
  assert.deepEqual(await exit, [1, null]);
  assert.match(await stderr, /Chromium exited unexpectedly \(SIGKILL\)/);
  assert.equal(String(await exitOutput), "exit code 1\n");
  await waitForBrowserToEnd();
});

test("the application exits when Chromium fails to start, even if it catches the error", async () => {
  const { child, stderr } = run(`await kept.openContext().catch(() => {});`, {
    ZORBEL_CHROMIUM: "false",
  });
  assert.deepEqual(await once(child, "exit"), [1, null]);
  assert.match(await stderr, /Chromium did not start \(code 1\)/);
});
