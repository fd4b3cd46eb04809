import { availableParallelism } from "node:os";
import type { Duplex } from "node:stream";
import { run } from "node:test";
import { spec, type TestEvent } from "node:test/reporters";

/** Some tests start the whole application several times while other tests keep the machine busy. */
const TEST_TIMEOUT_MS = 120_000;
/** Starting Chromium keeps two cores busy. */
const FILES_AT_ONCE = Math.ceil(availableParallelism() / 2);

/** Shows a test file's output only if one of its tests fails, because tests of error paths log a lot. */
async function* hideOutputOfPassingFiles(events: AsyncIterable<TestEvent>) {
  const printed = new Map<string | undefined, TestEvent[]>();
  for await (const event of events) {
    if (event.type === "test:stdout" || event.type === "test:stderr") {
      const { file } = event.data;
      printed.set(file, [...(printed.get(file) ?? []), event]);
      continue;
    }
    if (event.type === "test:fail") {
      const { file } = event.data;
      process.exitCode = 1;
      yield* printed.get(file) ?? [];
      printed.delete(file);
    }
    yield event;
  }
}

run({
  files: process.argv.slice(2),
  concurrency: FILES_AT_ONCE,
  timeout: TEST_TIMEOUT_MS,
  execArgv: ["--import", "./runtime/register.ts"],
})
  .compose<Duplex>(hideOutputOfPassingFiles)
  .compose(new spec())
  .pipe(process.stdout);
