import { availableParallelism } from "node:os";
import { run } from "node:test";
import { spec } from "node:test/reporters";

/** Some start the whole application several times, on a machine that is busy with the others. */
const LONGEST_TEST_MS = 120_000;
/** A browser that starts keeps two cores busy. */
const FILES_AT_ONCE = Math.ceil(availableParallelism() / 2);

/** Tests of what goes wrong fill the log with it. What a file has printed helps only whoever sees it fail. */
async function* keepQuietOfSuccess(events) {
  const printed = new Map();
  for await (const event of events) {
    const { file } = event.data;
    if (event.type === "test:stdout" || event.type === "test:stderr") {
      printed.set(file, [...(printed.get(file) ?? []), event]);
      continue;
    }
    if (event.type === "test:fail") {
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
  timeout: LONGEST_TEST_MS,
  execArgv: ["--import", "./runtime/register.ts"],
})
  .compose(keepQuietOfSuccess)
  .compose(new spec())
  .pipe(process.stdout);
