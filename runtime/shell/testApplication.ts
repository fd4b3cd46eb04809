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

/** An application of a few lines. `app`, `BrowserWindow` and the rest of Electron are there, and `say` prints a line. */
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
    const say = (...words) => process.stdout.write(words.join(" ") + "\\n");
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

const PATIENCE_MS = 20_000;

function fail(run: Run, missing: string): never {
  throw new Error(`The application ${missing}. It said:\n${run.output}`);
}

/** What the application said, line by line, once it has ended. */
export async function readLines(run: Run): Promise<string[]> {
  const closed = once(run.process, "close", { signal: AbortSignal.timeout(PATIENCE_MS) });
  await closed.catch(() => fail(run, "did not end"));
  return run.output.trim().split("\n");
}

/** Waits until the application, or one that replaced it, has said this. */
export async function hear(run: Run, words: string): Promise<void> {
  const deadline = Date.now() + PATIENCE_MS;
  while (!run.output.includes(words)) {
    if (Date.now() > deadline) fail(run, `never said "${words}"`);
    await sleep(10);
  }
}
