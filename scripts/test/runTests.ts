import { availableParallelism } from "node:os";
import type { Duplex } from "node:stream";
import { run } from "node:test";
import { spec, type TestEvent } from "node:test/reporters";
import { COMPILE_CACHE } from "../../runtime/settings.ts";
import { explainFailures } from "./explainFailures.ts";

/** Some tests start the whole application several times while other tests keep the machine busy. */
const TEST_TIMEOUT_MS = 120_000;
/**
 * A test that starts the whole application keeps one to two cores busy. With less of the machine, it would miss
 * time limits that are right for a user.
 */
const FILES_AT_ONCE = Math.ceil(availableParallelism() / 2);

const files = process.argv.slice(2);
// The test files' processes inherit it.
Object.assign(process.env, COMPILE_CACHE);

async function* setExitCode(events: AsyncIterable<TestEvent>) {
  for await (const event of events) {
    if (event.type === "test:fail") process.exitCode = 1;
    yield event;
  }
}

run({
  files,
  concurrency: FILES_AT_ONCE,
  timeout: TEST_TIMEOUT_MS,
  execArgv: ["--import", "./runtime/register.ts", "--import", "./scripts/test/superviseTestFile.ts"],
})
  .compose<Duplex>((events: AsyncIterable<TestEvent>) => setExitCode(explainFailures(events, files)))
  .compose(new spec())
  .pipe(process.stdout);
