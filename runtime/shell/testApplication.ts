import { once } from "node:events";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { type Run, startRun } from "../automation/run.ts";
import type { RuntimeSettings } from "../settings.ts";

export interface TestApplication {
  readonly appPath: string;
  readonly appData: string;
  start(settings?: Partial<RuntimeSettings>): Run;
}

/**
 * Creates a minimal Electron application in a temporary folder. `mainScript` can use `electron`, `app`,
 * `BrowserWindow` and `print`, which writes a line to stdout.
 */
export function createTestApplication(test: TestContext, mainScript: string): TestApplication {
  const folder = mkdtempSync(join(tmpdir(), "zorbel-shell-"));
  const runs: Run[] = [];
  test.after(async () => {
    for (const run of runs) run.end();
    await Promise.all(runs.map(({ exit }) => exit));
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  });

  const appPath = join(folder, "app");
  mkdirSync(appPath);
  writeFileSync(
    join(appPath, "package.json"),
    JSON.stringify({ name: "small", version: "1.0.0", main: "main.cjs" }),
  );
  writeFileSync(
    join(appPath, "main.cjs"),
    `const electron = require("electron");
    const { app, BrowserWindow } = electron;
    const print = (...words) => process.stdout.write(words.join(" ") + "\\n");
    ${mainScript}`,
  );

  const appData = join(folder, "data");
  return {
    appPath,
    appData,
    start(settings = {}) {
      const { PATH = "", HOME = folder } = process.env;
      const run = startRun({ appPath, appData, screen: false, ...settings }, { PATH, HOME });
      runs.push(run);
      return run;
    },
  };
}

/** Generous, because other tests may keep the machine busy. */
const TIMEOUT_MS = 60_000;

function fail(run: Run, problem: string): never {
  throw new Error(`The application ${problem}. Output:\n${run.output}`);
}

/** Waits for the application to exit and returns its output lines. */
export async function readLines(run: Run): Promise<string[]> {
  const closed = once(run.process, "close", { signal: AbortSignal.timeout(TIMEOUT_MS) });
  await closed.catch(() => fail(run, "did not exit"));
  return run.output.trim().split("\n");
}

/** Waits until the application, or its relaunched successor, has printed `text`. */
export async function waitForOutput(run: Run, text: string): Promise<void> {
  const deadline = Date.now() + TIMEOUT_MS;
  while (!run.output.includes(text)) {
    if (Date.now() > deadline) fail(run, `never printed "${text}"`);
    await sleep(10);
  }
}
