/*
 * Runs the real test runner on small test files that fail in unusual ways, and checks that it
 * reports each failure. Every case becomes a test that writes its code to a temporary folder,
 * starts `runTests.ts` on it as a separate process, and then examines the exit code and the
 * printed explanation.
 */
import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { test } from "node:test";
import { REPOSITORY } from "../repository.ts";

/**
 * In the second case the rejection comes after "first" has passed, so the stack trace must still
 * lead to the test file.
 */
const CASES = [
  {
    name: "a process that exits with code 0 before its last test",
    code: `test("first", () => new Promise((resolve) => setTimeout(resolve, 100)));
      test("second", () => { console.log("a hint"); process.exit(0); });`,
    expected: /ended before all tests of this file had finished\. Its last output:\s+a hint/,
  },
  {
    name: "an error after the end of its test",
    code: `test("first", () => void setTimeout(() => Promise.reject(new Error("too late"))));`,
    expected:
      /ended with code 1\. Its last output:\s+Unhandled rejection: Error: too late\s+at .*fails\.test\.mjs/,
  },
  {
    name: "a process that is killed",
    code: `test("first", () => process.kill(process.pid, "SIGKILL"));`,
    expected: /ended with SIGKILL/,
  },
];

for (const { name, code, expected } of CASES) {
  test(`the test run fails with an explanation for ${name}`, (context) => {
    const folder = mkdtempSync(path.join(tmpdir(), "zorbel-runner-"));
    context.after(() => rmSync(folder, { recursive: true }));
    const file = path.join(folder, "fails.test.mjs");
    writeFileSync(file, `import { test } from "node:test";\n${code}`);

    // Without these variables, the runner takes itself for a test file's process.
    const { NODE_TEST_CONTEXT: _context, ...env } = process.env;
    const { status, stdout } = spawnSync(process.execPath, ["scripts/test/runTests.ts", file], {
      cwd: REPOSITORY,
      env,
      encoding: "utf8",
    });
    // This is the runner's own exit code: it must be 1 even in the first case, where the test
    // file's process exits with 0.
    assert.equal(status, 1);
    assert.match(stdout, expected);
  });
}
