import { type ChildProcess, type StdioOptions, spawn, spawnSync } from "node:child_process";
import { createHash, X509Certificate } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";
import type { Exit } from "../runtime/automation/run.ts";
import type { RuntimeSettings } from "../runtime/settings.ts";

export type Network = RuntimeSettings["network"];

const packageFolder = fileURLToPath(new URL("../node_modules/electron", import.meta.url));
const failedFetch = fileURLToPath(new URL("../.zorbel/electron-not-fetched", import.meta.url));

const { version } = JSON.parse(readFileSync(path.join(packageFolder, "package.json"), "utf8"));

function findProgram(): string | undefined {
  try {
    const program = readFileSync(path.join(packageFolder, "path.txt"), "utf8");
    const file = path.join(
      process.env.ELECTRON_OVERRIDE_DIST_PATH ?? path.join(packageFolder, "dist"),
      program,
    );
    return existsSync(file) ? file : undefined;
  } catch {
    return undefined;
  }
}

const FETCH_WITHIN_MS = 30_000;

/** Tries the download once per version, so that a blocked network does not delay every start. */
function fetchProgram(): string | undefined {
  if (existsSync(failedFetch) && readFileSync(failedFetch, "utf8") === version) return undefined;
  console.log(`Downloading Electron ${version} (over 100 MB) ...`);
  // The installer writes its progress and errors to stderr.
  const stdio: StdioOptions = ["ignore", "ignore", "inherit"];
  spawnSync(process.execPath, [path.join(packageFolder, "install.js")], { stdio, timeout: FETCH_WITHIN_MS });
  const program = findProgram();
  if (!program) {
    mkdirSync(path.dirname(failedFetch), { recursive: true });
    writeFileSync(failedFetch, version);
  }
  return program;
}

const hasDisplay = () =>
  process.platform !== "linux" || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);

/** Returns the path of Electron's binary, or the reason why Electron can't be used. */
export function findElectron(): { program: string; version: string } | { reason: string } {
  if (!hasDisplay()) return { reason: "this machine has no display" };
  const program = findProgram() ?? (process.env.CI ? undefined : fetchProgram());
  if (program) return { program, version };
  return {
    reason: `Electron ${version} could not be downloaded within 30 seconds (to retry without a time limit, run: node node_modules/electron/install.js)`,
  };
}

/** Returns the switches that map the service's hosts to the local Palvix and trust its certificate. */
function createNetworkSwitches({ hosts, certificate }: Network): string[] {
  const rules = Object.entries(hosts).map(([pattern, address]) => `MAP ${pattern} ${address}`);
  const key = new X509Certificate(certificate).publicKey.export({ type: "spki", format: "der" });
  return [
    `--host-resolver-rules=${rules.join(", ")}`,
    `--ignore-certificate-errors-spki-list=${createHash("sha256").update(key).digest("base64")}`,
    // The real service is not on a local network, so pages load its images without this permission check.
    "--disable-features=LocalNetworkAccessChecks",
  ];
}

/** The Linux sandbox needs user namespaces or a setuid-root chrome-sandbox, and never works for root. */
function isSandboxUnavailable(program: string): boolean {
  if (process.platform !== "linux") return false;
  if (process.getuid?.() === 0) return true;
  const { uid, mode } = statSync(path.join(path.dirname(program), "chrome-sandbox"));
  const isInstalledByRoot = uid === 0 && (mode & 0o4000) !== 0;
  return !isInstalledByRoot && spawnSync("unshare", ["--user", "--map-root-user", "true"]).status === 1;
}

/** Requests an orderly quit. Windows has no signals, so there taskkill asks the window to close. */
function interrupt(child: ChildProcess): void {
  if (process.platform === "win32") spawn("taskkill", ["/pid", String(child.pid)], { stdio: "ignore" });
  else child.kill("SIGINT");
}

/** The application as `npm start` controls it, on Electron or on the stand-in. */
export interface StartedApplication {
  readonly exit: Promise<Pick<Exit, "code">>;
  /** Requests an orderly quit. */
  interrupt(): void;
  /** Kills the application. */
  end(): void;
}

interface ElectronOptions {
  readonly network: Network;
  readonly environment: NodeJS.ProcessEnv;
  readonly arguments: readonly string[];
}

export function startOnElectron(
  program: string,
  { network, environment, arguments: applicationArguments }: ElectronOptions,
): StartedApplication {
  const sandbox = isSandboxUnavailable(program) ? ["--no-sandbox"] : [];
  // The application's path comes first, because Zorbel treats everything after it as its arguments.
  const child = spawn(program, [...applicationArguments, ...sandbox, ...createNetworkSwitches(network)], {
    env: environment,
    stdio: ["ignore", "inherit", "inherit"],
    // In its own process group, so that it receives Ctrl+C only once, through `interrupt`.
    detached: process.platform !== "win32",
  });
  return {
    exit: new Promise((resolve) => child.once("exit", (code) => resolve({ code }))),
    interrupt: () => interrupt(child),
    end: () => child.kill("SIGKILL"),
  };
}
