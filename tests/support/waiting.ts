import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Automation } from "../../runtime/automation/automation.ts";
import type { PageDescription } from "../../runtime/automation/pages.ts";
import type { Remote } from "../../runtime/automation/rpc.shared.ts";
import type { Run } from "../../runtime/automation/run.ts";
import { takePicture } from "../../runtime/automation/takePicture.ts";
import { getErrorMessage } from "../../src/lang/errors.shared.ts";
import { sleep, withPromiseTimeout } from "../../src/lang/time.shared.ts";

export interface WaitOptions {
  /** Timeout in milliseconds. */
  readonly within?: number;
}

/** Polls `probe` until it returns a truthy value. On timeout, throws an error that includes `description`. */
export type WaitFor = <T>(
  description: string | (() => string),
  probe: () => T | Promise<T>,
  options?: WaitOptions,
) => Promise<Exclude<NonNullable<T>, false | "">>;

export interface Watched {
  readonly run: Run;
  /** Undefined until the automation API is connected. */
  readonly address?: string;
  readonly automation?: Remote<Automation>;
}

/** On a busy machine, start-up alone can take half of this. */
const DEFAULT_TIMEOUT_MS = 30_000;
const POLL_INTERVAL_MS = 20;
const MIN_PROBE_TIMEOUT_MS = 200;
/** A screenshot needs a Chromium of its own, which takes long to start on a busy machine. */
const DIAGNOSTICS_TIMEOUT_MS = 30_000;
const SHOWN_OUTPUT_LINES = 25;
const pictureFolder = fileURLToPath(new URL("../../.zorbel/failures/", import.meta.url));

export function createWaiting(watched: () => Watched): WaitFor {
  return async <T>(
    description: string | (() => string),
    probe: () => T | Promise<T>,
    options: WaitOptions = {},
  ) => {
    const { within = DEFAULT_TIMEOUT_MS } = options;
    const deadline = performance.now() + within;
    let problem = "";
    let isLast = false;
    while (!isLast) {
      // Probe once more after the deadline or the exit: the condition may have been met just before.
      isLast = performance.now() >= deadline || watched().run.exited !== undefined;
      try {
        const remaining = Math.max(MIN_PROBE_TIMEOUT_MS, deadline - performance.now());
        const value = await withPromiseTimeout(
          Promise.resolve(probe()),
          remaining,
          "The probe did not settle in time.",
        );
        if (value) return value as Exclude<NonNullable<T>, false | "">;
        problem = "";
      } catch (error) {
        problem = getErrorMessage(error);
      }
      if (!isLast) await sleep(POLL_INTERVAL_MS);
    }
    const { exited } = watched().run;
    const reason = exited
      ? `The application exited with ${exited.signal ?? exited.code} while waiting for`
      : `Timed out after ${within / 1000} s waiting for`;
    const name = typeof description === "string" ? description : description();
    const lines = [`${reason}: ${name}`, problem, await describeState(watched())];
    throw new Error(lines.filter(Boolean).join("\n"));
  };
}

/** Collects diagnostics for a failed wait: the open pages, a screenshot and the last lines of output. */
async function describeState({ run, address, automation }: Watched): Promise<string> {
  const parts: string[] = [];
  if (automation && !run.exited) {
    // If the application ends meanwhile, the screenshot's process would wait for it for ever.
    const signal = AbortSignal.timeout(DIAGNOSTICS_TIMEOUT_MS);
    const collect = async () => {
      const pages = await automation.pages.list();
      const describe = ({ id, title, url, window }: PageDescription) =>
        `  ${id}: ${title || "(no title)"}, ${url}${window === undefined ? " (not shown)" : ""}`;
      parts.push("Pages:", ...pages.map(describe));
      await mkdir(pictureFolder, { recursive: true });
      const file = join(pictureFolder, `${Date.now()}.png`);
      await takePicture(address!, file, "", signal);
      parts.push(`Screenshot: ${file}`);
    };
    await withPromiseTimeout(collect(), DIAGNOSTICS_TIMEOUT_MS, "").catch(() => {});
  }
  const lines = run.output.trimEnd().split("\n").slice(-SHOWN_OUTPUT_LINES);
  parts.push("Last output:", ...lines.map((line) => `  ${line}`));
  return parts.join("\n");
}
