/*
 * Runs the start script as a child process on a temporary profile, attaches to the application
 * through the address found in the script's output, and waits for a workspace page. It then sends
 * SIGINT and expects a clean exit. The profile path links the steps: it is handed to the script in
 * the environment, and finding it in a command line under /proc is how leftover processes are
 * recognised.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { fileURLToPath } from "node:url";
import { connectAutomation } from "../runtime/automation/client.ts";
import { findAddress } from "../runtime/automation/runningApplications.ts";
import { sleep } from "../src/lang/time.shared.ts";

const door = fileURLToPath(new URL("../scripts/run.mjs", import.meta.url));

/** Every process that was started for this profile names it on its command line. */
const findProcessesOf = (profile: string) =>
  readdirSync("/proc").filter((entry) => {
    try {
      return /^\d+$/.test(entry) && readFileSync(`/proc/${entry}/cmdline`, "utf8").includes(profile);
    } catch {
      // A process may end between the listing and this read, which then throws. It counts as not
      // found.
      return false;
    }
  });

// Elsewhere it would open windows of Electron's on the screen of whoever runs the tests.
const skip = process.platform !== "linux";

test("a newcomer's start shows workspaces, and Ctrl+C leaves nothing behind", { skip }, async (context) => {
  const profile = mkdtempSync(join(tmpdir(), "zorbel-newcomer-"));
  const { DISPLAY: _, WAYLAND_DISPLAY: __, ...environment } = process.env;
  const start = spawn("node", [door, "start"], {
    env: { ...environment, ZORBEL_DEV_USER_DATA: profile },
    stdio: ["ignore", "pipe", "inherit"],
  });
  context.after(() => {
    start.kill("SIGKILL");
    rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
  });
  let output = "";
  start.stdout.setEncoding("utf8").on("data", (text) => {
    output += text;
  });
  const waitFor = async <T>(look: () => T | undefined | Promise<T | undefined>): Promise<T> => {
    for (;;) {
      const found = await look();
      if (found) return found;
      // The exit code is null while the script runs, so an early exit fails here with its output
      // instead of polling forever.
      assert.equal(start.exitCode, null, `It ended too early:\n${output}`);
      await sleep(50);
    }
  };

  const { automation, close } = await connectAutomation(await waitFor(() => findAddress(output)));
  const page = await waitFor(async () =>
    (await automation.pages.list()).find(({ title }) => title.includes("Inbox")),
  );
  assert.match(page.title, /Larkspur Studio$/);
  // Shows that the search does find running processes, without which the empty result at the end
  // would prove nothing.
  assert.notDeepEqual(findProcessesOf(profile), []);
  close();

  start.kill("SIGINT");
  assert.deepEqual(await once(start, "exit"), [0, null]);
  assert.deepEqual(findProcessesOf(profile), []);
});
