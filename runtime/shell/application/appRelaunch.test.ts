/*
 * Follows one application through two relaunches, using its last argument as a counter that goes
 * from "0" to "2".
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createTestApplication, waitForOutput } from "../testApplication.ts";

test("app.relaunch() restarts after exit with the new arguments and the same user data", async (context) => {
  const application = createTestApplication(
    context,
    `const [count = "0"] = process.argv.slice(-1);
    print("start", count, "lock", app.requestSingleInstanceLock(), "environment", process.env.NOTE ?? "-");
    process.env.NOTE = "kept";
    process.on("exit", () => print("end", count));
    app.whenReady().then(() => {
      if (count === "2") return print("done", app.isPackaged, process.argv.length);
      app.relaunch({ args: [String(Number(count) + 1)] });
      setTimeout(() => app.exit(0), 50);
    });`,
  );
  const run = application.start({ packaged: true, arguments: ["0"] });
  await waitForOutput(run, "done");
  // Each "end" comes before the next "start", because the replacement is spawned while the old
  // process exits. NOTE is set by the first run and inherited from there. The final 2 counts the
  // executable and the counter.
  assert.deepEqual(run.output.trim().split("\n"), [
    "start 0 lock true environment -",
    "end 0",
    "start 1 lock true environment kept",
    "end 1",
    "start 2 lock true environment kept",
    "done true 2",
  ]);
});
