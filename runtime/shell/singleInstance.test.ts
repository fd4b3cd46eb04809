/*
 * Starts real processes that compete for the lock and follows them by the lines they say. Each
 * test creates its own application, which lets the suite run its tests concurrently. Waiting for a
 * line before the next start is what decides who holds the lock.
 */
import assert from "node:assert/strict";
import { suite, test } from "node:test";
import { createTestApplication, hear, readLines } from "./testApplication.ts";

/**
 * Says the result of a first request and, if that succeeded, of a repeated one, which must succeed
 * for the holder too. A process without the lock exits with code 1.
 */
const script = `
  const first = app.requestSingleInstanceLock({ from: process.argv.at(-1) });
  say("lock", first, first && app.requestSingleInstanceLock());
  app.on("second-instance", (event, argv, folder, data) => say("met", argv.at(-1), folder === process.cwd(), data.from));
  if (!app.hasSingleInstanceLock()) app.exit(1);
`;

suite("The single-instance lock", { concurrency: true }, () => {
  test("has one holder, who hears of every later start and its arguments", async (context) => {
    const application = createTestApplication(context, script);
    const first = application.start();
    // Without this wait the second process could get the lock first.
    await hear(first, "lock true true");
    const second = application.start({ arguments: ["--hidden", "small://open/this"] });
    assert.match((await readLines(second))[0]!, /lock false false$/);
    assert.equal((await second.exit).code, 1);
    // The address appears twice: once from the arguments, once from the additional data sent along
    // with the request.
    await hear(first, "met small://open/this true small://open/this");
  });

  test("ends with its holder, however that one dies", async (context) => {
    const application = createTestApplication(context, script);
    const first = application.start();
    await hear(first, "lock true");
    // Leaves the holder no chance to release anything itself.
    first.process.kill("SIGKILL");
    await first.exit;
    await hear(application.start(), "lock true");
  });

  test("belongs to the user data folder, and can be given up", async (context) => {
    // The folder must change before `script` runs, since the request looks up the user data folder
    // when it is made.
    const application = createTestApplication(
      context,
      `if (process.argv.includes("elsewhere")) {
        require("node:fs").mkdirSync(app.getPath("appData") + "/elsewhere", { recursive: true });
        app.setPath("userData", app.getPath("appData") + "/elsewhere");
      }
      ${script}
      if (process.argv.includes("brief")) { app.releaseSingleInstanceLock(); say("released", app.hasSingleInstanceLock()); }`,
    );
    const first = application.start({ arguments: ["brief"] });
    await hear(first, "released false");
    await hear(application.start(), "lock true");
    // Succeeds while the previous process holds the lock of the usual folder.
    await hear(application.start({ arguments: ["elsewhere"] }), "lock true");
  });
});
