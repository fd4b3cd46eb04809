import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { inspect } from "node:util";
import type { Automation } from "../../runtime/automation/automation.ts";
import { connectAutomation } from "../../runtime/automation/client.ts";
import type { PageDescription } from "../../runtime/automation/pages.ts";
import type { Remote } from "../../runtime/automation/rpc.shared.ts";
import { type Exit, type Run, type RunSettings, startRun } from "../../runtime/automation/run.ts";
import { findAddress } from "../../runtime/automation/runningApplications.ts";
import { takePicture } from "../../runtime/automation/takePicture.ts";
import { createPlatformProfile, type RuntimeSettings } from "../../runtime/settings.ts";
import { createPage, type Page, readKeys } from "./page.ts";
import { createWaiting, type WaitFor, type WaitOptions } from "./waiting.ts";
import { HOLD_BACKGROUND_HOMES } from "./workspaces/backgroundHomes.ts";

export interface StartOptions {
  /** Parent of the user-data folder. Defaults to an empty temporary folder that is removed on dispose. */
  readonly appData?: string;
  readonly packaged?: boolean;
  readonly platform?: RuntimeSettings["platform"]["name"] | Partial<RuntimeSettings["platform"]>;
  readonly arguments?: string[];
  readonly languages?: string[];
  /** Added to a minimal environment. */
  readonly environment?: Readonly<Record<string, string>>;
  /** Scripts in tests/fixtures/ that the main process runs first, such as "logPageMessages". */
  readonly fixtures?: readonly string[];
  /**
   * Changes to the timers of the main process, such as "10000:200", which take precedence over `PATIENCE`. See
   * tests/fixtures/changeDelay.ts.
   */
  readonly delays?: readonly string[];
  /** Maps the service's host names to the local service. Pass `service.network`. */
  readonly network?: RuntimeSettings["network"];
  /** `process.resourcesPath` of a packaged application. */
  readonly resourcesPath?: string;
  /** Automation calls that set up the simulated machine before the application's first module loads. */
  readonly prepare?: RuntimeSettings["prepare"];
  /** A WAV file that the microphones play in a loop. */
  readonly microphone?: string;
  /** Code that runs in every document before its own scripts. */
  readonly pageScript?: string;
  /** Animates the launch splash. Otherwise it stands still, as for a user who prefers reduced motion. */
  readonly animatesSplash?: boolean;
  /** Runs this application instead of the build in dist/. */
  readonly appPath?: string;
}

/** A substring or pattern to find in the page's URL or title, the values of some properties, or a predicate. */
export type PageMatch = string | RegExp | Partial<PageDescription> | ((page: PageDescription) => boolean);

const START_WITHIN_MS = 20_000;

/** On a busy machine, the application's own pages can take longer to start than a user would wait. */
const PATIENCE = [
  // The capture controls, the cards and the camera.
  "3000:30000:new FloatingWindow",
  "4000:30000:new FloatingWindow",
  "8000:30000:new FloatingWindow",
  // The page of the dialogs.
  "10000:60000:loadOverlayPage",
  // The root page.
  "20000:60000:startTimer",
];

/** The animation would lengthen every start by half a second, and slow down the other tests. */
const STILL_SPLASH = /* js */ `
  if (location.pathname.endsWith("/launch-splash.html")) globalThis.matchMedia = () => ({ matches: true });
`;

const builtApplication = fileURLToPath(new URL("../../dist", import.meta.url));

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

function readSettings(options: StartOptions, appData: string): RunSettings {
  const {
    platform = "linux",
    appPath = builtApplication,
    environment,
    fixtures,
    delays,
    animatesSplash,
    pageScript = "",
    ...settings
  } = options;
  const given = typeof platform === "string" ? { name: platform } : platform;
  return {
    ...settings,
    pageScript: `${pageScript};${HOLD_BACKGROUND_HOMES};${animatesSplash ? "" : STILL_SPLASH}`,
    appPath,
    appData,
    platform: { ...createPlatformProfile(given.name ?? "linux"), ...given },
  };
}

/** Leaves out the developer's settings and folders, and the variables that the test runner sets. */
function createEnvironment(
  home: string,
  { environment, fixtures = [], delays = [] }: StartOptions,
): Record<string, string> {
  const { PATH = "", LANG = "C.UTF-8", ZORBEL_CHROMIUM = "" } = process.env;
  const preloads = [...fixtures, "changeDelay"].map(
    (name) => `--import=${new URL(`../fixtures/${name}.ts`, import.meta.url)}`,
  );
  return {
    PATH,
    LANG,
    ZORBEL_CHROMIUM,
    TMPDIR: tmpdir(),
    DISPLAY: ":0",
    HOME: home,
    NODE_OPTIONS: preloads.join(" "),
    CHANGE_DELAY: [...delays, ...PATIENCE].join(),
    ...environment,
  };
}

/**
 * Drives a running application. Declare it with `await using`, so that its processes and temporary files are
 * removed even if the test fails.
 */
export class Application implements AsyncDisposable {
  readonly appData: string;
  readonly #home = createTemporaryFolder();
  #options: StartOptions;
  #run!: Run;
  #address: string | undefined;
  /** The length of the output that announced the address. */
  #readOutput = 0;
  #automation: Remote<Automation> | undefined;

  constructor(options: StartOptions) {
    this.#options = options;
    this.appData = options.appData ?? join(this.#home, "data");
    mkdirSync(this.appData, { recursive: true });
  }

  /** The automation API, which simulates the user and the OS. */
  get automation(): Remote<Automation> {
    if (!this.#automation) throw new Error("The application is not running");
    return this.#automation;
  }

  /** The application's stdout and stderr so far. */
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
    this.#readOutput = 0;
    this.#run = this.#startProcess();
    await this.#connect("the application to start");
  }

  #startProcess(changes: Partial<RuntimeSettings> = {}): Run {
    const settings = { ...readSettings(this.#options, this.appData), ...changes };
    return startRun(settings, createEnvironment(this.#home, this.#options));
  }

  async #connect(description: string): Promise<void> {
    const probe = async () => {
      const { output } = this;
      const newest = findAddress(output.slice(this.#readOutput));
      if (!newest) return false;
      ({ automation: this.#automation } = await connectAutomation(newest));
      this.#address = newest;
      this.#readOutput = output.length;
      return true;
    };
    await this.waitFor(description, probe, { within: START_WITHIN_MS });
  }

  /** Waits for a matching page and returns the first one. */
  page(match: PageMatch, options?: WaitOptions): Promise<Page> {
    return this.#findPage("a page", match, () => true, options);
  }

  /** Waits for a matching page that is in a visible window. */
  shownPage(match: PageMatch, options?: WaitOptions): Promise<Page> {
    return this.#findPage("a shown page", match, ({ window }) => window !== undefined, options);
  }

  async #findPage(
    name: string,
    match: PageMatch,
    isCandidate: (page: PageDescription) => boolean,
    options?: WaitOptions,
  ): Promise<Page> {
    const probe = async () =>
      (await this.automation.pages.list()).find((page) => isCandidate(page) && matchesPage(page, match));
    const pattern = typeof match === "object" ? inspect(match) : match;
    const { id } = await this.waitFor(`${name} matching ${pattern}`, probe, options);
    return createPage(id, this.automation, this.waitFor);
  }

  /** Sends a key combination to the focused page. `repeats` adds auto-repeat events, as for a held key. */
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

  /** Closes the stdout and stderr pipes, as happens when the parent terminal or launcher exits. */
  stopReadingOutput(): void {
    this.#run.process.stdout?.destroy();
    this.#run.process.stderr?.destroy();
  }

  waitForExit(options?: WaitOptions): Promise<Exit> {
    return this.waitFor("the application to exit", () => this.#run.exited, options);
  }

  /** Saves a screenshot of a window, or of the whole screen if none is given. */
  picture(file: string, window?: string | number): Promise<void> {
    return takePicture(this.#address!, file, window);
  }

  /** Quits as the user would. */
  async quit(options?: WaitOptions): Promise<Exit> {
    await this.automation.application.quit();
    return this.waitForExit(options);
  }

  /** Kills the application with SIGKILL. */
  kill(): Promise<Exit> {
    this.#run.kill();
    return this.#run.exit;
  }

  /** Waits for the application to exit, then starts it again with the same `appData`. */
  async restart(changes?: Omit<StartOptions, "appData">): Promise<void> {
    await this.waitForExit();
    this.#options = { ...this.#options, ...changes };
    await this.start();
  }

  /** Waits for the process started by `app.relaunch()` and connects `automation` to it. */
  waitForRelaunch(): Promise<void> {
    return this.#connect("the relaunched process");
  }

  /** Starts a second instance, as opening a link does, and waits for that instance to exit. */
  startSecondInstance(...args: string[]): Promise<Exit> {
    return this.#startProcess({ arguments: args, screen: false, prepare: [] }).exit;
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

function matchesPage(page: PageDescription, match: PageMatch): boolean {
  if (typeof match === "function") return match(page);
  if (typeof match === "string") return page.url.includes(match) || page.title.includes(match);
  if (match instanceof RegExp) return match.test(page.url) || match.test(page.title);
  return Object.entries(match).every(([name, value]) => page[name as keyof PageDescription] === value);
}
