import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync } from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { startRun } from "../runtime/automation/run.ts";
import { startService } from "../service/service.ts";
import { BUILT_APPLICATION, BuildFailure, build, rebuildOnChange } from "./build.mjs";
import { ensureChromium } from "./chromium.mjs";
import { findElectron, startOnElectron } from "./electron.mjs";

/** The profile and everything else that development leaves behind; git ignores it. */
const developmentFolder = fileURLToPath(new URL("../.zorbel", import.meta.url));
const profile = process.env.ZORBEL_DEV_USER_DATA ?? path.join(developmentFolder, "profile");

const watching = process.argv.includes("--watch");
/**
 * `--watch --foo` passes only `--foo` on to the application.
 */
const applicationArguments = process.argv.slice(2).filter((argument) => argument !== "--watch");
const environment = { ...process.env, ZORBEL_DEV_USER_DATA: profile };

/** So that a newcomer sees workspaces without an account; whoever signs out or adds some keeps that. */
function seedNewProfile() {
  if (existsSync(path.join(profile, "state.db"))) return;
  const files = ["../runtime/register.ts", "../service/seedProfile.ts"].map(
    (file) => new URL(file, import.meta.url),
  );
  execFileSync(process.execPath, ["--import", files[0].href, fileURLToPath(files[1]), profile], {
    stdio: "inherit",
  });
}

function startOnStandIn(network) {
  const run = startRun(
    { appPath: BUILT_APPLICATION, appData: developmentFolder, arguments: applicationArguments, network },
    environment,
  );
  run.process.stdout.pipe(process.stdout);
  run.process.stderr.pipe(process.stderr);
  return run;
}

/**
 * Returns a function that still needs the network, because this runs before the service that
 * supplies it. A missing browser thus ends the process while there is no service to stop.
 */
function chooseShell() {
  const { program, version, reason } = findElectron();
  if (program) {
    console.log(`Zorbel runs on Electron ${version}.`);
    return (network) =>
      startOnElectron(program, {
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
  console.log(`Zorbel runs on its stand-in for Electron, because ${reason}.`);
  return startOnStandIn;
}

try {
  await build({ watching });
} catch (failure) {
  if (!(failure instanceof BuildFailure)) throw failure;
  await failure.print();
  process.exit(1);
}
mkdirSync(developmentFolder, { recursive: true });
seedNewProfile();
const startApplication = chooseShell();
const service = await startService();

let application;
let restarts = false;
let leaving = false;

function run() {
  restarts = false;
  application = startApplication(service.network);
  application.exit.then(async ({ code }) => {
    // A quit wins over a pending restart. Without `leaving`, Ctrl+C during a restart would bring
    // the application back.
    if (restarts && !leaving) return run();
    application.end();
    await service.stop();
    // Node.js reports a null code for a child that a signal killed; that becomes 1.
    process.exit(code ?? 1);
  });
}

/** The first time as a person quits, with everybody asked; whoever asks again means it. */
function leave() {
  if (leaving) application.end();
  else application.interrupt();
  leaving = true;
}

for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, leave);
run();
if (watching) {
  // The pages see to themselves (reloadPages.mjs); the main process has to begin anew.
  rebuildOnChange({}, (changed) => {
    if (!changed.includes("app/main.js")) return;
    // Set before the interrupt, because the `exit` handler reads it to tell a restart from an
    // ordinary quit.
    restarts = true;
    application.interrupt();
  });
}
