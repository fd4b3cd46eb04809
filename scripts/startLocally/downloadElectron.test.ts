/*
 * Runs the downloader against small fake installers that grow a file step by step, and checks the
 * returned reason and the progress lines. Each case has its own package folder, so they can run
 * concurrently.
 */
import assert from "node:assert/strict";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { suite, test } from "node:test";
import { downloadElectron } from "./downloadElectron.ts";

/**
 * Source of an installer that appends 100 kB every 100 ms and then runs `end`. 45 chunks take
 * about 4.5 seconds, which outlasts the 3-second limit but never pauses that long.
 */
const download = (chunks: number, end: string) => `
  let left = ${chunks};
  const timer = setInterval(() => {
    require("fs").appendFileSync(require("os").tmpdir() + "/electron.zip", Buffer.alloc(100_000));
    if (--left === 0) { clearInterval(timer); ${end} }
  }, 100);`;

const cases: [title: string, installer: string, reason?: RegExp][] = [
  ["waits for a slow download that takes longer than the limit", download(45, "")],
  [
    "gives up when the download stops",
    download(1, "setInterval(() => {}, 1000)"),
    /no progress for 3 seconds/,
  ],
  [
    "says why it failed",
    download(5, 'console.error("Error: 403"); process.exit(1)'),
    /failed \(Error: 403\)/,
  ],
];

suite("Downloading Electron", { concurrency: true }, () => {
  for (const [title, installer, reason] of cases) {
    test(title, async (context) => {
      const folder = mkdtempSync(path.join(tmpdir(), "zorbel-installer-"));
      context.after(() => rmSync(folder, { recursive: true }));
      writeFileSync(path.join(folder, "install.js"), installer);
      const lines: string[] = [];
      const failure = await downloadElectron(folder, {
        stallLimitMs: 3000,
        report: (line) => lines.push(line),
      });
      // Success returns undefined, which becomes "" and must match the empty pattern.
      assert.match(failure ?? "", reason ?? /^$/);
      assert.match(lines.join(), /\d MB/);
    });
  }
});
