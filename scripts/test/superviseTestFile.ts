// Loaded with `node --import` into the process of each test file. Prints what the test runner does not say.
import { after } from "node:test";

const END_TIMEOUT_MS = 120_000;

// The runner reports an error after the end of its test without a stack trace.
process.on("unhandledRejection", (reason) => console.error("Unhandled rejection:", reason));
process.on("uncaughtExceptionMonitor", (error) => console.error("Uncaught exception:", error));

// Without this, an open handle would keep the process, and the whole run, waiting for ever.
after(() => {
  setTimeout(() => {
    const resources = [...new Set(process.getActiveResourcesInfo())].join(", ");
    console.error(`All tests have ended, but the process is kept alive by: ${resources}.`);
    process.exit(1);
  }, END_TIMEOUT_MS).unref();
});
