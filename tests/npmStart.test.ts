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

const runScript = fileURLToPath(new URL("../scripts/run.mjs", import.meta.url));

/** Finds the processes of this run by the profile's path on their command line. */
const findProcessesOf = (profile: string) =>
  readdirSync("/proc").filter((entry) => {
    try {
      return /^\d+$/.test(entry) && readFileSync(`/proc/${entry}/cmdline`, "utf8").includes(profile);
    } catch {
      return false;
    }
  });

// On macOS and Windows this test would open real Electron windows on the developer's screen.
const skip = process.platform !== "linux";

test("the first npm start shows workspaces, and Ctrl+C leaves no process", { skip }, async (context) => {
  const folder = mkdtempSync(join(tmpdir(), "zorbel-newcomer-"));
  const profile = join(folder, "profile");
  const { DISPLAY: _, WAYLAND_DISPLAY: __, ...environment } = process.env;
  const start = spawn("node", [runScript, "startLocally"], {
    env: { ...environment, ZORBEL_DEV_USER_DATA: profile },
    stdio: ["ignore", "pipe", "inherit"],
  });
  context.after(() => {
    start.kill("SIGKILL");
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  });
  let output = "";
  start.stdout.setEncoding("utf8").on("data", (text) => {
    output += text;
  });
  const waitFor = async <T>(probe: () => T | undefined | Promise<T | undefined>): Promise<T> => {
    for (;;) {
      const found = await probe();
      if (found) return found;
      assert.equal(start.exitCode, null, `npm start exited too early:\n${output}`);
      await sleep(50);
    }
  };

  const { automation, close } = await connectAutomation(await waitFor(() => findAddress(output)));
  const page = await waitFor(async () =>
    (await automation.pages.list()).find(({ title }) => title.includes("Inbox")),
  );
  assert.match(page.title, /Larkspur Studio$/);
  assert.notDeepEqual(findProcessesOf(profile), []);
  close();

  start.kill("SIGINT");
  assert.deepEqual(await once(start, "exit"), [0, null]);
  assert.deepEqual(findProcessesOf(profile), []);
});
