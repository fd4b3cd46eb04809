/*
 * Tests what the logger prints and what it hands to its sinks. Console methods are replaced by
 * recorders that fill `printed`, where each row holds the method name, the bracketed scope and
 * then the scrubbed values. Sinks and environment variables outlive a test, so `withSink` and the
 * hooks undo them.
 */
import assert from "node:assert/strict";
import { afterEach, beforeEach, mock, test } from "node:test";
import { createLogger, errorLogFields, type LoggerSink, registerLoggerSink } from "./logger.shared.ts";

const DEBUG_VARIABLES = ["ZORBEL_DEBUG", "ZORBEL_DEBUG_SERVERVIEW_WCV", "ZORBEL_EXTERNAL_MEETING_DEBUG"];
let printed: unknown[][];

beforeEach(() => {
  printed = [];
  // Debug and info lines both go through `console.log`, so these three methods catch every level.
  for (const method of ["log", "warn", "error"] as const) {
    mock.method(console, method, (...values: unknown[]) => printed.push([method, ...values]));
  }
});

afterEach(() => {
  mock.restoreAll();
  for (const name of DEBUG_VARIABLES) delete process.env[name];
});

function withSink(sink: LoggerSink, run: () => void): void {
  const unregister = registerLoggerSink(sink);
  // The sink is removed even when an assertion or call throws, or it would receive the lines of
  // later tests.
  try {
    run();
  } finally {
    unregister();
  }
}

test("scrubs a line, prints it with its scope and passes it to every sink", () => {
  const received: unknown[][] = [];
  const failing: LoggerSink = {
    onLog: () => {
      throw new Error("sink");
    },
  };
  // The failing sink is registered first and so called first, which proves that its exception does
  // not stop the next one.
  withSink(failing, () =>
    withSink({ onLog: (...line) => received.push(line) }, () => {
      createLogger("main").info("Sent to ann@example.com", { token: "abc" });
      createLogger("main").warn("late");
    }),
  );
  assert.deepEqual(printed, [
    ["log", "[main]", "Sent to [redacted-email]", { token: "[redacted]" }],
    ["warn", "[main]", "late"],
  ]);
  assert.deepEqual(received, [
    ["info", "main", ["Sent to [redacted-email]", { token: "[redacted]" }]],
    ["warn", "main", ["late"]],
  ]);
});

test("passes the original error to onError, even if another sink throws", () => {
  const error = new Error("token=abc");
  const received: unknown[][] = [];
  const failing: LoggerSink = {
    onError: () => {
      throw new Error("sink");
    },
  };
  withSink(failing, () =>
    withSink({ onError: (...line) => received.push(line) }, () =>
      createLogger("main").error("Failed:", error),
    ),
  );
  // A received row is the scope followed by the argument array, so [1][1] is the error. It must be
  // the same object, whereas the printed one has its message scrubbed.
  assert.equal((received[0]![1] as unknown[])[1], error);
  assert.equal((printed[0]![3] as Error).message, "token=[redacted]");
});

test("writes debug lines only for scopes enabled in the environment", () => {
  const scopes = ["serverView/wcv", "external-meeting/detector", "main"];
  // Clears `printed` on every call, so the result lists only the scopes that wrote during this
  // one.
  const writtenWith = (name?: string, value = "1") => {
    if (name) process.env[name] = value;
    printed = [];
    for (const scope of scopes) createLogger(scope).debug("x");
    if (name) delete process.env[name];
    return printed.map((line) => line[1]);
  };
  assert.deepEqual(writtenWith(), []);
  // Only the exact value "1" enables debug lines; "true" does not.
  assert.deepEqual(writtenWith("ZORBEL_DEBUG", "true"), []);
  assert.deepEqual(writtenWith("ZORBEL_DEBUG"), [
    "[serverView/wcv]",
    "[external-meeting/detector]",
    "[main]",
  ]);
  // The name is derived from the scope: "serverView/wcv" in upper case, with the slash replaced by
  // an underscore, gives SERVERVIEW_WCV.
  assert.deepEqual(writtenWith("ZORBEL_DEBUG_SERVERVIEW_WCV"), ["[serverView/wcv]"]);
  // This variable does not follow that pattern. It applies to scopes that start with
  // "external-meeting".
  assert.deepEqual(writtenWith("ZORBEL_EXTERNAL_MEETING_DEBUG"), ["[external-meeting/detector]"]);
});

test("reads the debug variables from desktopProcess in a page", () => {
  const page = globalThis as { desktopProcess?: unknown };
  page.desktopProcess = { env: { ZORBEL_DEBUG: "1" } };
  try {
    createLogger("page").debug("x");
  } finally {
    // Left in place, the property could switch on debug output in later tests.
    delete page.desktopProcess;
  }
  assert.equal(printed.length, 1);
});

test("does not throw on an argument that cannot be inspected", () => {
  const { proxy, revoke } = Proxy.revocable({}, {});
  revoke();
  createLogger("main").info(proxy, 1);
  // Arguments are scrubbed one by one, so the 1 survives next to the value that failed.
  assert.deepEqual(printed, [["log", "[main]", "[uninspectable]", 1]]);
});

test("errorLogFields returns only the error's name", () => {
  assert.deepEqual(errorLogFields(new RangeError("x")), { errorName: "RangeError" });
  // A thrown value that is not an `Error` has no reliable name, so the generic "Error" is used.
  assert.deepEqual(errorLogFields("x"), { errorName: "Error" });
});
