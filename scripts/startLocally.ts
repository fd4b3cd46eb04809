import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync } from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { startRun } from "../runtime/automation/run.ts";
import { startService } from "../service/service.ts";
import { MARA } from "../service/users.ts";
import { BUILT_APPLICATION, build, rebuildOnChange } from "./build.ts";
import { BuildFailure } from "./buildFailure.ts";
import { findElectron, type Network, type StartedApplication, startOnElectron } from "./electronBinary.ts";
import { ensureChromium } from "./ensureChromium.ts";

/** Holds the development profile and other local files. Ignored by git. */
const developmentFolder = fileURLToPath(new URL("../.zorbel", import.meta.url));
const profile = process.env.ZORBEL_DEV_USER_DATA ?? path.join(developmentFolder, "profile");

const watching = process.argv.includes("--watch");
const applicationArguments = process.argv.slice(2).filter((argument) => argument !== "--watch");
const environment = { ...process.env, ZORBEL_DEV_USER_DATA: profile, ZORBEL_DEV_PLAIN_PAGES: "{}" };
const electron = findElectron();
const opensPlainPages = "program" in electron;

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

function startOnStandIn(network: Network): StartedApplication {
  const run = startRun(
    {
      appPath: BUILT_APPLICATION,
      appData: developmentFolder,
      arguments: applicationArguments,
      network,
      prepare: [["systemBrowser", "makeDefault"]],
    },
    environment,
  );
  run.process.stdout?.pipe(process.stdout);
  run.process.stderr?.pipe(process.stderr);
  return run;
}

function chooseRuntime(): (network: Network) => StartedApplication {
  if ("program" in electron) {
    console.log(`Zorbel runs on Electron ${electron.version}.`);
    return (network) =>
      startOnElectron(electron.program, {
        network,
        environment,
        arguments: [BUILT_APPLICATION, ...applicationArguments],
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

try {
  await build({ watching, opensPlainPages });
} catch (failure) {
  if (!(failure instanceof BuildFailure)) throw failure;
  await failure.print();
  process.exit(1);
}
mkdirSync(developmentFolder, { recursive: true });
const startApplication = chooseRuntime();
// The profile's tokens are only good with the keys and sessions that issued them.
const service = await startService({ recordsFile: `${path.resolve(profile)}.service.json` });
await seedNewProfile();
if (opensPlainPages) environment.ZORBEL_DEV_PLAIN_PAGES = JSON.stringify(await service.servePlainPages());

let application: StartedApplication;
let isRestarting = false;
let isQuitting = false;

function run(): void {
  isRestarting = false;
  application = startApplication(service.network);
  application.exit.then(async ({ code }) => {
    if (isRestarting && !isQuitting) return run();
    application.end();
    await service.stop();
    process.exit(code ?? 1);
  });
}

/** The first signal requests an orderly quit, and a second one kills the application. */
function quit(): void {
  if (isQuitting) application.end();
  else application.interrupt();
  isQuitting = true;
}

for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, quit);
run();
if (watching) {
  // reloadPages.ts reloads changed pages. A change to the main process needs a restart.
  rebuildOnChange({ opensPlainPages }, (changed) => {
    if (!changed.includes("app/main.js")) return;
    isRestarting = true;
    application.interrupt();
  });
}
