/*
 * Builds a fake installation of each browser in a temporary folder and checks that `findChromium`
 * returns its path, given an environment that leads there.
 */
import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { findChromium } from "./findChromium.ts";

// On macOS the developer's own browser would be found first.
test("finds a browser in its usual place on macOS and Windows", {
  skip: process.platform === "darwin",
}, (context) => {
  const folder = mkdtempSync(join(tmpdir(), "zorbel-browsers-"));
  context.after(() => rmSync(folder, { recursive: true }));
  // Keys are environment variables, and values are paths below the folder that each one names.
  const places = {
    HOME: "Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
    "ProgramFiles(x86)": "Microsoft/Edge/Application/msedge.exe",
  };
  for (const [variable, place] of Object.entries(places)) {
    const program = join(folder, place);
    mkdirSync(dirname(program), { recursive: true });
    // The execute bits make the empty file pass for a program.
    writeFileSync(program, "", { mode: 0o755 });
    // Each round passes its own variable, so the first round's file cannot satisfy the second.
    assert.equal(findChromium({ PATH: "", [variable]: folder }), program);
  }
});
