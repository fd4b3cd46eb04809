import path from "node:path";
import type { TestEvent } from "node:test/reporters";
import { inspect } from "node:util";

type Result = Extract<TestEvent, { type: "test:fail" }>["data"];
type Failure = Result["details"]["error"];

/** Set by the runner, but not declared. Unlike `file`, also names the test file for a test defined elsewhere. */
interface Origin {
  readonly entryFile?: string;
}

/** Set by the runner if a file's process failed although none of its tests did. */
interface ProcessFailure extends Failure {
  readonly exitCode?: number | null;
  readonly signal?: NodeJS.Signals | null;
}

const SHOWN_OUTPUT_LINES = 100;

/** Makes the reporter print this text instead of a stack trace. */
function describe(error: Error, problem: string, output: string): Failure {
  const lines = output.split("\n").slice(-SHOWN_OUTPUT_LINES);
  const text = `${problem} Its last output:\n${lines.join("\n")}`;
  return Object.assign(error, { code: "ERR_TEST_FAILURE", cause: { [inspect.custom]: () => text } as never });
}

/**
 * Shows a test file's output only if the file fails, because tests of error paths log a lot. Also fails each
 * file whose process ended before all of its tests had run, which the runner takes for a success.
 */
export async function* explainFailures(
  events: AsyncIterable<TestEvent>,
  files: readonly string[],
): AsyncGenerator<TestEvent> {
  const output = new Map<string, string>();
  const unfinished = new Set(files.map((file) => path.resolve(file)));

  function takeOutput(file: string): string {
    const text = output.get(file) ?? "";
    output.delete(file);
    return text;
  }

  function failUnfinished(file: string, result: Pick<Result, "name" | "nesting">): TestEvent {
    unfinished.delete(file);
    const problem = "The process ended before all tests of this file had finished.";
    const details = { duration_ms: 0, error: describe(new Error(), problem, takeOutput(file)) };
    return { type: "test:fail", data: { file, line: 1, column: 1, ...result, details } as Result };
  }

  function* explain(data: Result): Generator<TestEvent> {
    const error: ProcessFailure = data.details.error;
    const { exitCode, signal } = error;
    const file = (data as Origin).entryFile ?? path.resolve(data.file!);
    if (exitCode === undefined) yield { type: "test:stdout", data: { file, message: takeOutput(file) } };
    else {
      unfinished.delete(file);
      describe(error, `The process ended with ${signal ?? `code ${exitCode}`}.`, takeOutput(file));
    }
    yield { type: "test:fail", data };
  }

  for await (const event of events) {
    switch (event.type) {
      case "test:stdout":
      case "test:stderr": {
        const file = path.resolve(event.data.file);
        output.set(file, (output.get(file) ?? "") + event.data.message);
        break;
      }
      case "test:fail":
        yield* explain(event.data);
        break;
      case "test:pass": {
        // The runner reports a file without results as one passed test, named after the file.
        const file = path.resolve(event.data.name);
        yield unfinished.has(file) && event.data.file === file ? failUnfinished(file, event.data) : event;
        break;
      }
      case "test:summary":
        // Each file that runs to its end has a summary. The last one, of the whole run, names no file.
        if (event.data.file !== undefined) unfinished.delete(event.data.file);
        else {
          for (const file of unfinished) {
            yield failUnfinished(file, { name: path.relative("", file), nesting: 0 });
          }
        }
        yield event;
        break;
      default:
        yield event;
    }
  }
}
