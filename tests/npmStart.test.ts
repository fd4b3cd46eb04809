/*
 * Starts the app through its start script in a child process and checks the run from outside, by
 * its output, its exit and the log beside its profile. Each test gets its own temporary folder,
 * which holds the profile and, if wanted, a fake Electron that writes what it was given to that
 * log. The tests poll through one `waitFor`, which fails early if the child has exited. They then
 * end the child with a signal and check what becomes of the processes it started.
 */
import assert from "node:assert/strict";
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { fileURLToPath } from "node:url";
import { connectAutomation } from "../runtime/automation/client.ts";
import { sleep } from "../src/lang/time.shared.ts";
import { watchProcesses } from "./support/processes.ts";

const inRepository = (file: string) => fileURLToPath(new URL(`../${file}`, import.meta.url));

// On macOS and Windows these tests would open real Electron windows on the developer's screen.
const skip = process.platform !== "linux";

/** Runs `npm start` on a new profile. With `onElectron`, a fake Electron and a display are present. */
function npmStart(context: TestContext, { onElectron = false }, ...args: string[]) {
  const folder = mkdtempSync(join(tmpdir(), "zorbel-newcomer-"));
  const profile = join(folder, "profile");
  // The fake is a shell script that runs the fixture on this same Node. Each part gets its own
  // double quotes, so a path with spaces stays one argument, and `exec` puts Node in the shell's
  // place, so a signal to that process reaches the fixture itself.
  const fake = [
    process.execPath,
    "--import",
    inRepository("runtime/register.ts"),
    inRepository("tests/fixtures/fakeElectron.ts"),
  ];
  writeFileSync(join(folder, "electron"), `#!/bin/sh\nexec "${fake.join('" "')}" "$@"\n`, { mode: 0o755 });
  // Without these two variables the start script sees no display, even when the tests run on a
  // desktop. `onElectron` puts a `DISPLAY` back.
  const { DISPLAY: _, WAYLAND_DISPLAY: __, ...environment } = process.env;
  // `ELECTRON_RUN_AS_NODE` is set on purpose: the relaunch test expects Electron to run without it
  // all the same.
  const electron = { DISPLAY: ":0", ELECTRON_OVERRIDE_DIST_PATH: folder, ELECTRON_RUN_AS_NODE: "1" };
  const command = [inRepository("scripts/run.mjs"), "startLocally", ...args];
  const env = { ...environment, ...(onElectron && electron), ZORBEL_DEV_USER_DATA: profile };
  const start = spawn("node", command, { env });
  context.after(() => {
    start.kill("SIGKILL");
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  });
  let output = "";
  for (const stream of [start.stdout, start.stderr])
    stream.setEncoding("utf8").on("data", (text) => (output += text));

  // Polls every 50 ms with all the output so far, and takes any falsy result as "not yet".
  async function waitFor<T>(probe: (output: string) => T | Promise<T>): Promise<NonNullable<T>> {
    for (;;) {
      const found = await probe(output);
      if (found) return found;
      // The probe comes before this check, so output printed just before an exit still counts.
      assert.equal(start.exitCode, null, `npm start exited too early:\n${output}`);
      await sleep(50);
    }
  }
  return {
    start,
    profile,
    waitFor,
    // The flag `a+` creates a missing file, so a read before the first entry gives an empty text
    // instead of an error.
    readLog: () => readFileSync(`${profile}.log`, { encoding: "utf8", flag: "a+" }),
    // Uses the same profile as the running start, blocks until the second one has ended, and
    // throws if that one fails.
    startAgain: () => execFileSync("node", command, { env, encoding: "utf8" }),
  };
}

test("the first npm start shows workspaces, a second one says where, and Ctrl+C leaves no process", {
  skip,
}, async (context) => {
  const { start, profile, waitFor, startAgain } = npmStart(context, {}, "--platform", "darwin");
  // The line break must have arrived too, or an address cut in two by the stream would pass as
  // whole.
  const address = await waitFor((output) => /http:\S+(?=\n)/.exec(output)?.[0]);
  assert.equal(startAgain(), `Zorbel is already running at ${address}\n`);
  const { automation, close } = await connectAutomation(address);
  const pages = await waitFor(async () => {
    const open = await automation.pages.list();
    return open.some(({ title }) => /Inbox.*Larkspur Studio$/.test(title)) ? open : undefined;
  });
  const rootPage = pages.find(({ url }) => url.includes("index.html"))!;
  assert.equal(await automation.pages.evaluate(rootPage.id, "desktopProcess.platform"), "darwin");
  await waitFor((output) => output.includes("stand-in for Electron, because only the stand-in can simulate"));
  const waitForProcessesToEnd = watchProcesses(profile);
  close();

  start.kill("SIGINT");
  // An exit code of 0 and no signal mean that the script handled Ctrl+C and ended by itself.
  assert.deepEqual(await once(start, "exit"), [0, null]);
  await waitForProcessesToEnd(0);
});

test("on Electron, a relaunch keeps the service and the switches, and Ctrl+C quits in order", {
  skip,
}, async (context) => {
  const link = "ai.palvix.desktop://open";
  const { start, waitFor, readLog } = npmStart(context, { onElectron: true }, link, "--relaunch");
  const [first, second] = await waitFor(() => {
    // Each run of the fake adds one line, "started" and then JSON, so a relaunch shows as a second
    // line.
    const starts = [...readLog().matchAll(/^started (.*)$/gm)].map(([, json]) => JSON.parse(json!));
    return starts.length === 2 ? starts : undefined;
  });
  // The first run gets the switches and then the two arguments of this test, with the link moved
  // to the end. The relaunch must repeat the switches, but neither of those two.
  const switches: string[] = first.given.slice(0, -2);
  assert.deepEqual(first, { given: [...switches, "--relaunch", link], isHooked: true, runsAsNode: false });
  assert.deepEqual(second.given, [...switches, "--disable-gpu"]);
  assert.match(switches.join(" "), /--host-resolver-rules=.* --no-proxy-server/);
  if (switches.includes("--no-sandbox")) await waitFor((output) => output.includes("sandbox is off"));

  start.kill("SIGINT");
  // Unlike "exit", "close" also waits for the output streams to end, which a child that inherited
  // them would hold open.
  assert.deepEqual(await once(start, "close"), [0, null]);
  assert.match(readLog(), /quit in order/);
});

test("Electron ends when npm start is killed", { skip }, async (context) => {
  const { start, profile, waitFor, readLog } = npmStart(context, { onElectron: true });
  await waitFor(() => readLog().includes("started"));
  const waitForProcessesToEnd = watchProcesses(profile);
  // SIGKILL cannot be caught, so the start script gets no chance to stop Electron itself.
  start.kill("SIGKILL");
  await waitForProcessesToEnd();
});
