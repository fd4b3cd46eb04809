import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { startRun } from "../runtime/automation/run.ts";
import { sleep } from "../src/lang/time.shared.ts";

const ROUNDS = 7;
/** Longer than the launch splash takes to leave. Its page would otherwise have to be closed during the quit. */
const SETTLE_MS = 2500;

interface MeasuredApp {
  readonly appPath: string;
  /** Line that the app prints once its window is shown and its page is ready. */
  readonly readyLine: string;
  readonly bestMs: { start: number; quit: number };
}

const defineApp = (folder: string, readyLine: string): MeasuredApp => ({
  appPath: fileURLToPath(new URL(folder, import.meta.url)),
  readyLine,
  bestMs: { start: Number.POSITIVE_INFINITY, quit: Number.POSITIVE_INFINITY },
});

async function startAndQuit({ appPath, readyLine, bestMs }: MeasuredApp, appData: string): Promise<void> {
  const startedAt = performance.now();
  const run = startRun({ appPath, appData, screen: false }, { PATH: process.env.PATH ?? "", HOME: appData });
  while (!run.output.includes(readyLine)) {
    if (run.exited) throw new Error(`The application exited before it was ready:\n${run.output}`);
    await Promise.race([once(run.process.stdout!, "data"), run.exit]);
  }
  bestMs.start = Math.min(bestMs.start, performance.now() - startedAt);
  await sleep(SETTLE_MS);
  const quitAt = performance.now();
  run.interrupt();
  await run.exit;
  bestMs.quit = Math.min(bestMs.quit, performance.now() - quitAt);
}

/** Alternates between the two apps, so that machine load affects both equally, and compares best times. */
export default async function benchmarkStart() {
  const empty = defineApp("fixtures/emptyWindow", "The window is shown");
  const zorbel = defineApp("../dist", "initialization completed");
  const appData = mkdtempSync(join(tmpdir(), "zorbel-bench-"));
  try {
    for (let round = 0; round < ROUNDS; round += 1) {
      await startAndQuit(empty, appData);
      await startAndQuit(zorbel, appData);
    }
  } finally {
    rmSync(appData, { recursive: true, force: true, maxRetries: 5 });
  }
  const compare = (part: "start" | "quit", name: string) => ({
    name: `${part}: ${name}, vs. an empty window`,
    ratio: zorbel.bestMs[part] / empty.bestMs[part],
    detail: `${Math.round(zorbel.bestMs[part])} ms, and ${Math.round(empty.bestMs[part])} ms for the empty window`,
  });
  return [
    compare("start", "process start until the root page is shown and ready"),
    compare("quit", "quit request until process exit"),
  ];
}
