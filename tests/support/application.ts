import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Automation } from "../../runtime/automation/automation.ts";
import { connectAutomation } from "../../runtime/automation/client.ts";
import type { PageDescription } from "../../runtime/automation/pages.ts";
import type { Sent } from "../../runtime/automation/rpc.shared.ts";
import { type Exit, type GivenSettings, type Run, startRun } from "../../runtime/automation/run.ts";
import { findAddress } from "../../runtime/automation/runningApplications.ts";
import { takePicture } from "../../runtime/automation/takePicture.ts";
import { DEFAULT_SETTINGS, type RuntimeSettings } from "../../runtime/settings.ts";
import { createPage, type Page, readKeys } from "./page.ts";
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
  /** Where a packaged application finds what ships beside it. */
  readonly resourcesPath?: string;
  /** What the machine is like before the application's first module loads. */
  readonly prepare?: RuntimeSettings["prepare"];
  /** Another application than the built one. */
  readonly appPath?: string;
}

/** Text that the address or the title contains, a pattern for one of them, or any test. */
export type PageMatch = string | RegExp | ((page: PageDescription) => boolean);

const START_WITHIN_MS = 20_000;

const builtApplication = fileURLToPath(new URL("../../dist", import.meta.url));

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

/** The running application. With `await using`, all of it is gone at the end of the test, however that ends. */
export class Application implements AsyncDisposable {
  readonly appData: string;
  readonly #home = createTemporaryFolder();
  #options: StartOptions;
  #run!: Run;
  #address: string | undefined;
  #automation: Sent<Automation> | undefined;

  constructor(options: StartOptions) {
    this.#options = options;
    this.appData = options.appData ?? join(this.#home, "data");
    mkdirSync(this.appData, { recursive: true });
  }

  /** Everything that a person or the operating system can do to it. */
  get automation(): Sent<Automation> {
    if (!this.#automation) throw new Error("The application is not running");
    return this.#automation;
  }

  /** Everything that it has printed. */
  get output(): string {
    return this.#run.output;
  }

  readonly waitFor: WaitFor = createWaiting(() => ({
    run: this.#run,
    address: this.#address,
    automation: this.#automation,
  }));

  async start(): Promise<void> {
    this.#automation = undefined;
    this.#address = undefined;
    this.#run = this.#startProcess();
    await this.#connect("its start");
  }

  #startProcess(changes: Partial<RuntimeSettings> = {}): Run {
    const settings = { ...readSettings(this.#options, this.appData), ...changes };
    return startRun(settings, createEnvironment(this.#home, this.#options.environment));
  }

  async #connect(what: string): Promise<void> {
    const previous = this.#address;
    const look = async () => {
      const newest = findAddress(this.output);
      if (!newest || newest === previous) return false;
      ({ automation: this.#automation } = await connectAutomation(newest));
      this.#address = newest;
      return true;
    };
    await this.waitFor(what, look, { within: START_WITHIN_MS });
  }

  /** The first page that fits, as soon as there is one. */
  async page(match: PageMatch, options?: WaitOptions): Promise<Page> {
    const look = async () => (await this.automation.pages.list()).find((page) => fits(page, match));
    const { id } = await this.waitFor(`a page for ${match}`, look, options);
    return createPage(id, this.automation, this.waitFor);
  }

  /** Goes to whichever page has the focus. A key that is held down repeats. */
  async press(keys: string, { repeats = 0 } = {}): Promise<void> {
    const chord = readKeys(keys);
    for (let count = 0; count <= repeats; count += 1) {
      await this.automation.screen.key({ type: "keyDown", ...chord, isAutoRepeat: count > 0 });
    }
    await this.automation.screen.key({ type: "keyUp", ...chord });
  }

  waitForOutput(pattern: RegExp, options?: WaitOptions): Promise<RegExpExecArray> {
    return this.waitFor(`the output ${pattern}`, () => pattern.exec(this.output), options);
  }

  /** As a terminal or a launcher does that has gone away. */
  stopReadingOutput(): void {
    this.#run.process.stdout?.destroy();
    this.#run.process.stderr?.destroy();
  }

  waitForExit(options?: WaitOptions): Promise<Exit> {
    return this.waitFor("its end", () => this.#run.exited, options);
  }

  /** A window as a person sees it, or without one the whole screen. */
  picture(file: string, window?: string | number): Promise<void> {
    return takePicture(this.#address!, file, window);
  }

  /** Quits as the user would. */
  async quit(options?: WaitOptions): Promise<Exit> {
    await this.automation.application.quit();
    return this.waitForExit(options);
  }

  /** Ends it in the middle of whatever it does. */
  kill(): Promise<Exit> {
    this.#run.kill();
    return this.#run.exit;
  }

  /** Waits for its end and starts it again on the same data. */
  async restart(changes?: Omit<StartOptions, "appData">): Promise<void> {
    await this.waitForExit();
    this.#options = { ...this.#options, ...changes };
    await this.start();
  }

  /** After `app.relaunch()`: from here on, the hand is the new process's. */
  waitForReplacement(): Promise<void> {
    return this.#connect("the process that takes its place");
  }

  /** Starts it once more beside itself, as opening a link does, and waits for the end of that process. */
  startBeside(...given: string[]): Promise<Exit> {
    return this.#startProcess({ arguments: given, screen: false, prepare: [] }).exit;
  }

  async [Symbol.asyncDispose](): Promise<void> {
    this.#run.end();
    await this.#run.exit;
    removeFolder(this.#home);
  }
}

export async function startApplication(options: StartOptions = {}): Promise<Application> {
  const application = new Application(options);
  try {
    await application.start();
    return application;
  } catch (error) {
    await application[Symbol.asyncDispose]();
    throw error;
  }
}

function fits(page: PageDescription, match: PageMatch): boolean {
  if (typeof match === "function") return match(page);
  return [page.url, page.title].some((text) =>
    typeof match === "string" ? text.includes(match) : match.test(text),
  );
}
