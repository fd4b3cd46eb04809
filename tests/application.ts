import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { findAddress } from "../runtime/hand/address.ts";
import type { Sent } from "../runtime/hand/calls.shared.ts";
import { connectHand } from "../runtime/hand/client.ts";
import type { Hand } from "../runtime/hand/hand.ts";
import type { PageDescription } from "../runtime/hand/pages.ts";
import { type Exit, type GivenSettings, type Run, startRun } from "../runtime/hand/run.ts";
import { takePicture } from "../runtime/hand/takePicture.ts";
import { DEFAULT_SETTINGS, type RuntimeSettings } from "../runtime/settings.ts";
import { createPage, type Page } from "./page.ts";
import { createWaiting, type WaitFor, type WaitOptions } from "./waiting.ts";

export interface StartOptions {
  /** The parent of the user-data folder. Without it the application gets an empty one that goes with it. */
  readonly appData?: string;
  readonly packaged?: boolean;
  readonly platform?: RuntimeSettings["platform"]["name"] | Partial<RuntimeSettings["platform"]>;
  readonly arguments?: string[];
  readonly languages?: string[];
  /** Comes on top of a small, clean environment. */
  readonly environment?: Readonly<Record<string, string>>;
  /** Where the service's hosts are: `service.network`. */
  readonly network?: RuntimeSettings["network"];
  /** Another application than the built one. */
  readonly appPath?: string;
}

/** Text that the address or the title contains, a pattern for one of them, or any test. */
export type PageMatch = string | RegExp | ((page: PageDescription) => boolean);

/** The running application. With `await using`, all of it is gone at the end of the test, however that ends. */
export interface Application extends AsyncDisposable {
  /** Everything that a person or the operating system can do to it. */
  readonly hand: Sent<Hand>;
  readonly appData: string;
  /** Everything that it has printed. */
  readonly output: string;
  page(match: PageMatch, options?: WaitOptions): Promise<Page>;
  waitFor: WaitFor;
  waitForOutput(pattern: RegExp, options?: WaitOptions): Promise<RegExpExecArray>;
  /** A window as a person sees it, or without one the whole screen. */
  picture(file: string, window?: string | number): Promise<void>;
  /** Quits as the user would. */
  quit(options?: WaitOptions): Promise<Exit>;
  /** Ends it in the middle of whatever it does. */
  kill(): Promise<Exit>;
  waitForExit(options?: WaitOptions): Promise<Exit>;
  /** Waits for its end and starts it again on the same data. */
  restart(changes?: Omit<StartOptions, "appData">): Promise<void>;
  /** After `app.relaunch()`: from here on, the hand is the new process's. */
  waitForReplacement(): Promise<void>;
}

const START_WITHIN_MS = 20_000;

const builtApplication = fileURLToPath(new URL("../dist", import.meta.url));

const PLATFORM_VERSIONS = { linux: "6.1.0", darwin: "15.0", win32: "10.0.22631" };

const temporaryFolders = new Set<string>();
process.once("exit", () => {
  for (const folder of temporaryFolders) removeFolder(folder);
});

function createTemporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "zorbel-test-"));
  temporaryFolders.add(folder);
  return folder;
}

function removeFolder(folder: string): void {
  temporaryFolders.delete(folder);
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}

function readSettings(options: StartOptions, appData: string): GivenSettings {
  const { platform = "linux", appPath = builtApplication, environment: _, ...others } = options;
  const given = typeof platform === "string" ? { name: platform } : platform;
  const version = PLATFORM_VERSIONS[given.name ?? "linux"];
  return { ...others, appPath, appData, platform: { ...DEFAULT_SETTINGS.platform, version, ...given } };
}

/** Nothing of the developer's own: neither settings nor folders, nor what the test runner left for its children. */
function createEnvironment(home: string, added: StartOptions["environment"]): Record<string, string> {
  const { PATH = "", LANG = "C.UTF-8" } = process.env;
  return { PATH, LANG, TMPDIR: tmpdir(), HOME: home, ...added };
}

export async function startApplication(options: StartOptions = {}): Promise<Application> {
  const home = createTemporaryFolder();
  const appData = options.appData ?? join(home, "data");
  mkdirSync(appData, { recursive: true });
  let given = options;
  let run: Run;
  let hand: Sent<Hand> | undefined;
  let address: string | undefined;

  const waitFor = createWaiting(() => ({ run, address, hand }));

  async function start(): Promise<void> {
    hand = undefined;
    address = undefined;
    run = startRun(readSettings(given, appData), createEnvironment(home, given.environment));
    await connect("its start");
  }

  async function connect(what: string): Promise<void> {
    const previous = address;
    async function look(): Promise<boolean> {
      const newest = findAddress(run.output);
      if (!newest || newest === previous) return false;
      ({ hand } = await connectHand(newest));
      address = newest;
      return true;
    }
    await waitFor(what, look, { within: START_WITHIN_MS });
  }

  async function dispose(): Promise<void> {
    run.end();
    await run.exit;
    removeFolder(home);
  }

  const waitForExit = (options?: WaitOptions) => waitFor("its end", () => run.exited, options);

  try {
    await start();
  } catch (error) {
    await dispose();
    throw error;
  }

  return {
    appData,
    get hand() {
      return hand!;
    },
    get output() {
      return run.output;
    },
    waitFor,
    waitForExit,
    waitForOutput: (pattern, options) =>
      waitFor(`the output ${pattern}`, () => pattern.exec(run.output), options),
    async page(match, options) {
      const found = await waitFor(
        `a page for ${match}`,
        async () => (await hand!.pages.list()).find((page) => fits(page, match)),
        options,
      );
      return createPage(found.id, hand!, waitFor);
    },
    picture: (file, window) => takePicture(address!, file, window),
    async quit(options) {
      await hand!.application.quit();
      return waitForExit(options);
    },
    kill() {
      run.end();
      return run.exit;
    },
    async restart(changes) {
      given = { ...given, ...changes };
      await waitForExit();
      await start();
    },
    waitForReplacement: () => connect("the process that takes its place"),
    [Symbol.asyncDispose]: dispose,
  };
}

function fits(page: PageDescription, match: PageMatch): boolean {
  if (typeof match === "function") return match(page);
  return [page.url, page.title].some((text) =>
    typeof match === "string" ? text.includes(match) : match.test(text),
  );
}
