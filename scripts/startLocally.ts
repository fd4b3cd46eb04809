import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, openSync, readFileSync, rmSync, writeSync } from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";
import manifest from "../package.json" with { type: "json" };
import { startRun } from "../runtime/automation/run.ts";
import { findAddress } from "../runtime/automation/runningApplications.ts";
import { createPlatformProfile, isPlatformName } from "../runtime/settings.ts";
import { startService } from "../service/service.ts";
import { MARA } from "../service/users.ts";
import { BuildFailure } from "./build/buildFailure.ts";
import { build, rebuildOnChange } from "./build.ts";
import { REPOSITORY } from "./repository.ts";
import {
  findElectron,
  type Network,
  type StartedApplication,
  startOnElectron,
} from "./startLocally/electronBinary.ts";
import { ensureChromium } from "./startLocally/ensureChromium.ts";
import { preparePackagedRun } from "./startLocally/packagedRun.ts";

const ownArguments = process.argv.slice(2);

/** Removes an option and its `valueCount` values from `ownArguments`. The rest is passed to the application. */
function takeOption(name: string, valueCount = 0): string[] {
  const index = ownArguments.indexOf(name);
  return index === -1 ? [] : ownArguments.splice(index, 1 + valueCount);
}

const watching = takeOption("--watch").length > 0;
const [hasPlatform, platform = "linux"] = takeOption("--platform", 1);
if (!isPlatformName(platform)) {
  console.error("--platform must be darwin, win32 or linux.");
  process.exit(1);
}
const platformProfile = createPlatformProfile(platform);
const isPackaged = takeOption("--packaged").length > 0;

/** Holds the development profile and other local files. Ignored by git. */
const developmentFolder = path.join(REPOSITORY, isPackaged ? ".zorbel/packaged" : ".zorbel");
// A packaged application ignores the variable, and names the folder after itself.
const profile = isPackaged
  ? path.join(developmentFolder, manifest.productName)
  : (process.env.ZORBEL_DEV_USER_DATA ?? path.join(developmentFolder, "profile"));

/** Receives what the application prints. The URL of its windows is in it, so only the user may read it. */
const logFile = `${path.resolve(profile)}.log`;

/** Returns the URL of an application that already uses the profile on the stand-in. */
async function findRunningAddress(): Promise<string | undefined> {
  const address = existsSync(logFile) && findAddress(readFileSync(logFile, "utf8"));
  if (!address) return undefined;
  return fetch(address).then(
    ({ ok }) => (ok ? address : undefined),
    () => undefined,
  );
}

const runningAddress = await findRunningAddress();
if (runningAddress) {
  console.log(`Zorbel is already running at ${runningAddress}`);
  process.exit();
}

const environment = { ...process.env, ZORBEL_DEV_USER_DATA: profile, ZORBEL_DEV_PLAIN_PAGES: "{}" };
const simulated = (hasPlatform && "--platform") || (isPackaged && "--packaged");
const electron = simulated ? { reason: `only the stand-in can simulate ${simulated}` } : await findElectron();
const startsOnElectron = "program" in electron;
// Kept out of dist/, where another build would delete files that the running application has yet to load.
const appPath = `${path.resolve(profile)}.application`;
const buildOptions = { production: isPackaged, watching, startsOnElectron, into: appPath };

/** Signs a sample user in to a new profile. Keeps an existing profile. */
async function seedNewProfile(): Promise<void> {
  if (existsSync(path.join(profile, "state.db"))) return;
  const register = import.meta.resolve("../runtime/register.ts");
  const seedProfile = fileURLToPath(new URL("../service/seedProfile.ts", import.meta.url));
  execFileSync(process.execPath, ["--import", register, seedProfile, profile], {
    input: JSON.stringify(await service.signIn(MARA.userHash)),
    stdio: ["pipe", "inherit", "inherit"],
  });
}

let shownAddress: string | undefined;

async function startOnStandIn(network: Network): Promise<StartedApplication> {
  const run = startRun(
    {
      appPath,
      platform: platformProfile,
      appData: developmentFolder,
      arguments: ownArguments,
      network,
      address: shownAddress,
      ...packaged?.settings,
      prepare: [
        ["systemBrowser", "makeDefault"],
        // The call island needs a notch, which only a built-in display has.
        ["displays", "change", 1, { internal: platform === "darwin" }],
        ...(packaged?.settings.prepare ?? []),
      ],
    },
    { ...environment, ...packaged?.environment },
  );
  run.process.stderr!.on("data", (text) => writeSync(log, text));
  run.process.stdout!.on("data", (text) => {
    writeSync(log, text);
    const address = findAddress(run.output);
    if (!address || address === shownAddress) return;
    shownAddress = address;
    console.log(`\nOpen this URL to see and use Zorbel:\n\n  ${address}\n`);
  });
  return run;
}

function chooseRuntime(): (network: Network) => Promise<StartedApplication> {
  if ("program" in electron) {
    console.log(`Zorbel runs on Electron ${electron.version}.`);
    return (network) =>
      startOnElectron(electron.program, {
        network,
        environment,
        appPath,
        arguments: ownArguments,
        log,
      });
  }
  const missingBrowser = ensureChromium();
  if (missingBrowser) {
    console.error(missingBrowser);
    process.exit(1);
  }
  console.log(`Zorbel runs on its stand-in for Electron, because ${electron.reason}.`);
  return startOnStandIn;
}

// After an update, the old version would find the new one's settings.
if (isPackaged) rmSync(developmentFolder, { recursive: true, force: true });
mkdirSync(developmentFolder, { recursive: true });
const startApplication = chooseRuntime();
// The profile's tokens are only good with the keys and sessions that issued them.
const service = await startService({ recordsFile: `${path.resolve(profile)}.service.json` });
const packaged = isPackaged
  ? preparePackagedRun(developmentFolder, appPath, platform, service.updates)
  : undefined;
console.log("Building Zorbel ...");
try {
  await build(buildOptions);
} catch (failure) {
  if (!(failure instanceof BuildFailure)) throw failure;
  await failure.print();
  process.exit(1);
}
// A new id for each run, because a client keeps the files of a build for good.
await service.shell.publish(`local-${Date.now()}`);
await seedNewProfile();
if (startsOnElectron) environment.ZORBEL_DEV_PLAIN_PAGES = JSON.stringify(await service.servePlainPages());

const log = openSync(logFile, "w", 0o600);
const shownLogFile = path.relative(process.cwd(), logFile);
console.log(`Starting Zorbel. Its log is in ${shownLogFile}`);
let application: StartedApplication;
let isRestarting = false;
let isQuitting = false;

async function run(): Promise<void> {
  isRestarting = false;
  application = await startApplication(service.network);
  application.exit.then(async ({ code }) => {
    if ((isRestarting || packaged?.finishUpdate()) && !isQuitting) return run();
    if (code !== 0 && !isQuitting) console.error(`Zorbel exited with an error. See ${shownLogFile}`);
    application.end();
    await service.stop();
    process.exit(code ?? 1);
  });
}

/** The first signal requests an orderly quit, and a second one kills the application. */
function quit(): void {
  if (isQuitting) application.end();
  else {
    // Zorbel may be waiting for an answer in its window, for example during a call.
    console.log("Quitting Zorbel. Press Ctrl+C again to end it at once.");
    application.interrupt();
  }
  isQuitting = true;
}

await run();
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, quit);
if (watching) {
  // reloadPages.ts reloads changed pages. A change to the main process needs a restart.
  rebuildOnChange(buildOptions, (changed) => {
    if (!changed.includes("app/main.js")) return;
    isRestarting = true;
    application.interrupt();
  });
}
