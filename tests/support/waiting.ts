import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Automation } from "../../runtime/automation/automation.ts";
import type { Sent } from "../../runtime/automation/rpc.shared.ts";
import type { Run } from "../../runtime/automation/run.ts";
import { takePicture } from "../../runtime/automation/takePicture.ts";
import { getErrorMessage } from "../../src/lang/errors.shared.ts";
import { sleep, withPromiseTimeout } from "../../src/lang/time.shared.ts";

export interface WaitOptions {
  /** Milliseconds. */
  readonly within?: number;
}

/** Looks again and again until there is a truthy value; what it waits for is named when there never is. */
export type WaitFor = <T>(
  what: string | (() => string),
  look: () => T | Promise<T>,
  options?: WaitOptions,
) => Promise<Exclude<NonNullable<T>, false | "">>;

export interface Watched {
  readonly run: Run;
  /** Missing until the application has come so far. */
  readonly address?: string;
  readonly automation?: Sent<Automation>;
}

/** On a busy machine a start alone takes half of it. */
const WITHIN_MS = 30_000;
const LOOK_AGAIN_AFTER_MS = 20;
const LAST_LOOK_MS = 200;
const DESCRIBE_WITHIN_MS = 15_000;
const SHOWN_OUTPUT_LINES = 25;
const pictureFolder = fileURLToPath(new URL("../../.zorbel/failures/", import.meta.url));

export function createWaiting(watched: () => Watched): WaitFor {
  return async <T>(what: string | (() => string), look: () => T | Promise<T>, options: WaitOptions = {}) => {
    const { within = WITHIN_MS } = options;
    const deadline = performance.now() + within;
    let problem = "";
    let isLast = false;
    while (!isLast) {
      // What happened before the end can still be seen after it.
      isLast = performance.now() >= deadline || watched().run.exited !== undefined;
      try {
        const left = Math.max(LAST_LOOK_MS, deadline - performance.now());
        const value = await withPromiseTimeout(Promise.resolve(look()), left, "There was no answer.");
        if (value) return value as Exclude<NonNullable<T>, false | "">;
        problem = "";
      } catch (error) {
        problem = getErrorMessage(error);
      }
      if (!isLast) await sleep(LOOK_AGAIN_AFTER_MS);
    }
    const { exited } = watched().run;
    const limit = exited
      ? `It ended with ${exited.signal ?? exited.code} before`
      : `${within / 1000} s were not enough for`;
    const name = typeof what === "string" ? what : what();
    const lines = [`${limit}: ${name}`, problem, await describeState(watched())];
    throw new Error(lines.filter(Boolean).join("\n"));
  };
}

/** What a person would look at first: the pages, a picture of the screen and the last words. */
async function describeState({ run, address, automation }: Watched): Promise<string> {
  const parts: string[] = [];
  if (automation && !run.exited) {
    const look = async () => {
      const pages = await automation.pages.list();
      parts.push(
        "Its pages:",
        ...pages.map(({ id, title, url }) => `  ${id}: ${title || "(no title)"}, ${url}`),
      );
      await mkdir(pictureFolder, { recursive: true });
      const file = join(pictureFolder, `${Date.now()}.png`);
      await takePicture(address!, file);
      parts.push(`Its screen: ${file}`);
    };
    await withPromiseTimeout(look(), DESCRIBE_WITHIN_MS, "").catch(() => {});
  }
  const lines = run.output.trimEnd().split("\n").slice(-SHOWN_OUTPUT_LINES);
  parts.push("Its last words:", ...lines.map((line) => `  ${line}`));
  return parts.join("\n");
}
