/*
 * Runs the import checker on throwaway repositories on disk that hold one source file each, and
 * compares the joined messages with the expected ones. Nothing that the sources import is created,
 * because an import is judged by its path. An allowed import gives an empty string, a refused one
 * a message that must match a pattern.
 */
import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { type TestContext, test } from "node:test";
import { findImportViolations } from "./checkImports.ts";

/** Checks a repository whose src/ has only this file, and returns the messages. */
async function check(t: TestContext, file: string, source: string): Promise<string> {
  // Layers are read from a file's path relative to the root, and esbuild reports real paths. A
  // root behind a symlink, as the temporary folder is on macOS, would give paths that don't start
  // with src/.
  const root = realpathSync(mkdtempSync(path.join(tmpdir(), "zorbel-imports-")));
  t.after(() => rmSync(root, { recursive: true }));
  mkdirSync(path.dirname(path.join(root, "src", file)), { recursive: true });
  writeFileSync(path.join(root, "src", file), source);
  return (await findImportViolations(root)).map(({ text }) => text).join("\n");
}

test("allows imports from the same or a lower layer, type-only imports, and anything in tests", async (t) => {
  // The last two pass because tests and src/testing are left out of the files to check, so their
  // imports aren't looked at.
  for (const [file, source] of [
    ["state/database/a.ts", 'import "../settings/b.ts";'],
    ["state/a.ts", 'import "../store/b.ts";'],
    ["main.ts", 'import("./app/start.ts");'],
    ["pages/overlay/a.ts", 'import "../../state/b.shared.ts";'],
    ["store/a.ts", 'import type { B } from "../state/b.ts"; export type A = B;'],
    ["lang/a.test.ts", 'import "../app/start.ts";'],
    ["testing/a.ts", 'import "../app/start.ts";'],
  ] as const) {
    assert.equal(await check(t, file, source), "", `${file}: ${source}`);
  }
});

test("reports every form of upward import, and folders that are not in the layer order", async (t) => {
  const upward = /src\/store\/a\.ts can't import src\/state\/b\.ts: src\/state is a higher layer.*Move/;
  // From src/store/a.ts, ./servers/../../state/b.ts normalises to src/state/b.ts, so a detour
  // through a lower layer doesn't hide the target.
  for (const [file, source, message] of [
    ["store/a.ts", 'import "../state/b.ts";', upward],
    ["store/a.ts", 'export { b } from "../state/b.ts";', upward],
    ["store/a.ts", 'export const load = () => import("../state/b.ts");', upward],
    ["store/a.ts", 'import "./servers/../../state/b.ts";', upward],
    ["app/a.ts", 'import "../main.ts";', /src\/main\.ts is a higher layer/],
    ["main.ts", 'import "./pages/kit/b.shared.ts";', /src\/pages is a higher layer/],
    ["app/a.ts", 'import "../testing/b.ts";', /is not part of the application/],
    ["lang/a.ts", 'import "../main.js";', /by its real file name/],
    ["lang/a.ts", 'import "../../runtime/settings";', /by its real file name/],
    ["utils/a.ts", "export {};", /src\/utils is not a known layer/],
  ] as const) {
    assert.match(await check(t, file, source), message, `${file}: ${source}`);
  }
});
