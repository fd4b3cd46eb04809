/*
 * Starts real application processes and follows the single-instance lock through what they print.
 * Each test builds its own test application and starts it several times, waiting for the holder's
 * output before the next start so that the order of requests is certain.
 */
import assert from "node:assert/strict";
import { suite, test } from "node:test";
import { createTestApplication, readLines, waitForOutput } from "../testApplication.ts";

/**
 * Prints the first answer and, if that was true, the answer to a second request. An instance
 * without the lock exits with code 1.
 */
const script = `
  const first = app.requestSingleInstanceLock({ from: process.argv.at(-1) });
  print("lock", first, first && app.requestSingleInstanceLock());
  app.on("second-instance", (event, argv, folder, data) => print("met", argv.at(-1), folder === process.cwd(), data.from));
  if (!app.hasSingleInstanceLock()) app.exit(1);
`;

suite("The single-instance lock", { concurrency: true }, () => {
  test("has one holder, which gets 'second-instance' with the arguments of a later start", async (context) => {
    const application = createTestApplication(context, script);
    const first = application.start();
    await waitForOutput(first, "lock true true");
    const second = application.start({ arguments: ["--hidden", "small://open/this"] });
    // `first &&` stops at the refusal, so false appears twice although only one request was made.
    assert.match((await readLines(second))[0]!, /lock false false$/);
    assert.equal((await second.exit).code, 1);
    // The last value travelled as additional data, which the script fills with the same last
    // argument.
    await waitForOutput(first, "met small://open/this true small://open/this");
  });

  test("is released when its holder is killed", async (context) => {
    const application = createTestApplication(context, script);
    const first = application.start();
    await waitForOutput(first, "lock true");
    // SIGKILL leaves the process no chance to run clean-up code of its own.
    first.process.kill("SIGKILL");
    await first.exit;
    await waitForOutput(application.start(), "lock true");
  });

  test("is per userData folder and can be released", async (context) => {
    const application = createTestApplication(
      context,
      `if (process.argv.includes("elsewhere")) {
        require("node:fs").mkdirSync(app.getPath("appData") + "/elsewhere", { recursive: true });
        app.setPath("userData", app.getPath("appData") + "/elsewhere");
      }
      ${script}
      if (process.argv.includes("brief")) { app.releaseSingleInstanceLock(); print("released", app.hasSingleInstanceLock()); }`,
    );
    const first = application.start({ arguments: ["brief"] });
    await waitForOutput(first, "released false");
    await waitForOutput(application.start(), "lock true");
    // This start moves `userData` before it requests the lock, so it competes with nobody.
    await waitForOutput(application.start({ arguments: ["elsewhere"] }), "lock true");
  });
});
