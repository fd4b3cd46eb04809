import assert from "node:assert/strict";
import { afterEach, beforeEach, mock, test } from "node:test";
import { createLogger, errorLogFields, type LoggerSink, registerLoggerSink } from "./logger.shared.ts";

const SWITCHES = ["ZORBEL_DEBUG", "ZORBEL_DEBUG_SERVERVIEW_WCV", "ZORBEL_EXTERNAL_MEETING_DEBUG"];
let printed: unknown[][];

beforeEach(() => {
  printed = [];
  for (const method of ["log", "warn", "error"] as const) {
    mock.method(console, method, (...values: unknown[]) => printed.push([method, ...values]));
  }
});

afterEach(() => {
  mock.restoreAll();
  for (const name of SWITCHES) delete process.env[name];
});

function withSink(sink: LoggerSink, run: () => void): void {
  const unregister = registerLoggerSink(sink);
  try {
    run();
  } finally {
    unregister();
  }
}

test("a line is scrubbed, printed with its scope and handed to every sink", () => {
  const heard: unknown[][] = [];
  const failing: LoggerSink = {
    onLog: () => {
      throw new Error("sink");
    },
  };
  withSink(failing, () =>
    withSink({ onLog: (...line) => heard.push(line) }, () => {
      createLogger("main").info("Sent to ann@example.com", { token: "abc" });
      createLogger("main").warn("late");
    }),
  );
  assert.deepEqual(printed, [
    ["log", "[main]", "Sent to [redacted-email]", { token: "[redacted]" }],
    ["warn", "[main]", "late"],
  ]);
  assert.deepEqual(heard, [
    ["info", "main", ["Sent to [redacted-email]", { token: "[redacted]" }]],
    ["warn", "main", ["late"]],
  ]);
});

test("error reporting hears of the errors themselves, and its failure stops nobody", () => {
  const error = new Error("token=abc");
  const heard: unknown[][] = [];
  const failing: LoggerSink = {
    onError: () => {
      throw new Error("sink");
    },
  };
  withSink(failing, () =>
    withSink({ onError: (...line) => heard.push(line) }, () => createLogger("main").error("Failed:", error)),
  );
  assert.equal((heard[0]![1] as unknown[])[1], error);
  assert.equal((printed[0]![3] as Error).message, "token=[redacted]");
});

test("debug lines are written only for the scopes that the environment switches on", () => {
  const scopes = ["serverView/wcv", "external-meeting/detector", "main"];
  const writtenWith = (name?: string, value = "1") => {
    if (name) process.env[name] = value;
    printed = [];
    for (const scope of scopes) createLogger(scope).debug("x");
    if (name) delete process.env[name];
    return printed.map((line) => line[1]);
  };
  assert.deepEqual(writtenWith(), []);
  assert.deepEqual(writtenWith("ZORBEL_DEBUG", "true"), []);
  assert.deepEqual(writtenWith("ZORBEL_DEBUG"), [
    "[serverView/wcv]",
    "[external-meeting/detector]",
    "[main]",
  ]);
  assert.deepEqual(writtenWith("ZORBEL_DEBUG_SERVERVIEW_WCV"), ["[serverView/wcv]"]);
  assert.deepEqual(writtenWith("ZORBEL_EXTERNAL_MEETING_DEBUG"), ["[external-meeting/detector]"]);
});

test("in a page the switches come from its bridge script", () => {
  const page = globalThis as { desktopProcess?: unknown };
  page.desktopProcess = { env: { ZORBEL_DEBUG: "1" } };
  try {
    createLogger("page").debug("x");
  } finally {
    delete page.desktopProcess;
  }
  assert.equal(printed.length, 1);
});

test("an argument that cannot be looked at does not fail the caller", () => {
  const { proxy, revoke } = Proxy.revocable({}, {});
  revoke();
  createLogger("main").info(proxy, 1);
  assert.deepEqual(printed, [["log", "[main]", "[uninspectable]", 1]]);
});

test("a record names the error without carrying it", () => {
  assert.deepEqual(errorLogFields(new RangeError("x")), { errorName: "RangeError" });
  assert.deepEqual(errorLogFields("x"), { errorName: "Error" });
});
