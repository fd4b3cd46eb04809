import { spawn, spawnSync } from "node:child_process";
import { createHash, X509Certificate } from "node:crypto";
import { once } from "node:events";
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { type AddressInfo, createServer, type Socket } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import { fileURLToPath } from "node:url";
import type { Exit } from "../../runtime/automation/run.ts";
import type { RuntimeSettings } from "../../runtime/settings.ts";
import { downloadElectron } from "./downloadElectron.ts";
import type { StarterLink } from "./followStarter.ts";

export type Network = RuntimeSettings["network"];

const packageFolder = fileURLToPath(new URL("../../node_modules/electron", import.meta.url));
const failedFetch = fileURLToPath(new URL("../../.zorbel/electron-not-fetched", import.meta.url));

const { version } = JSON.parse(readFileSync(path.join(packageFolder, "package.json"), "utf8"));

const PROGRAMS: Partial<Record<string, string>> = {
  darwin: "Electron.app/Contents/MacOS/Electron",
  win32: "electron.exe",
};
const PROGRAM = PROGRAMS[process.platform] ?? "electron";

/** The installer writes path.txt last, so a half-unpacked Electron does not count. */
const isInstalled = () =>
  existsSync(path.join(packageFolder, "path.txt")) && existsSync(path.join(packageFolder, "dist", PROGRAM));

/** Tries the download once per version, so that a blocked network does not delay every start. */
async function install(): Promise<string | undefined> {
  if (process.env.CI) return "it is not downloaded when CI is set";
  const [failedVersion, earlierFailure] = existsSync(failedFetch)
    ? readFileSync(failedFetch, "utf8").split("\n")
    : [];
  if (failedVersion === version && earlierFailure) return `${earlierFailure} at an earlier start`;
  console.log(`Downloading Electron ${version} (over 100 MB) ...`);
  const failure = await downloadElectron(packageFolder);
  if (failure) {
    mkdirSync(path.dirname(failedFetch), { recursive: true });
    writeFileSync(failedFetch, `${version}\n${failure}`);
  }
  return failure;
}

const hasDisplay = () =>
  process.platform !== "linux" || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);

/** Returns the path of Electron's binary, or why Electron can't be used and what to do about it. */
export async function findElectron(): Promise<{ program: string; version: string } | { reason: string }> {
  if (!hasDisplay())
    return { reason: "this machine has no display. To use Electron, set DISPLAY or WAYLAND_DISPLAY" };
  const override = process.env.ELECTRON_OVERRIDE_DIST_PATH;
  const program = path.resolve(override || path.join(packageFolder, "dist"), PROGRAM);
  if (override && !existsSync(program)) {
    return { reason: `"${program}" does not exist. Correct or unset ELECTRON_OVERRIDE_DIST_PATH` };
  }
  const failure = override || isInstalled() ? undefined : await install();
  if (!failure) return { program, version };
  // Electron's installer needs a newer Node.js than the system may have, so let `npm start` run it again.
  const retry = process.env.CI ? "unset CI" : `delete "${path.relative(process.cwd(), failedFetch)}"`;
  return { reason: `Electron ${version} is missing: ${failure}. To retry, ${retry}` };
}

/** Returns the switches that map the service's hosts to the local Palvix and trust its certificate. */
function createNetworkSwitches({ hosts, certificate }: Network): string[] {
  const rules = Object.entries(hosts).map(([pattern, address]) => `MAP ${pattern} ${address}`);
  const key = new X509Certificate(certificate).publicKey.export({ type: "spki", format: "der" });
  return [
    `--host-resolver-rules=${rules.join(", ")}`,
    `--ignore-certificate-errors-spki-list=${createHash("sha256").update(key).digest("base64")}`,
    // A proxy would be asked for the service's host names, which only the rules above can resolve.
    "--no-proxy-server",
  ];
}

/** The Linux sandbox needs user namespaces or a setuid-root chrome-sandbox, and never works for root. */
function isSandboxUnavailable(program: string): boolean {
  if (process.platform !== "linux") return false;
  if (process.getuid?.() === 0) return true;
  const helper = statSync(path.join(path.dirname(program), "chrome-sandbox"), { throwIfNoEntry: false });
  const isInstalledByRoot = helper?.uid === 0 && (helper.mode & 0o4000) !== 0;
  return !isInstalledByRoot && spawnSync("unshare", ["--user", "--map-root-user", "true"]).status === 1;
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
  readonly appPath: string;
  readonly network: Network;
  readonly environment: NodeJS.ProcessEnv;
  readonly arguments: readonly string[];
  /** A file descriptor that receives what the application prints. */
  readonly log: number;
}

/** Starts an application that includes followStarter.ts. `exit` resolves when it exits without a relaunch. */
export async function startOnElectron(
  program: string,
  options: ElectronOptions,
): Promise<StartedApplication> {
  const { appPath, network } = options;
  // Editors that are built on Electron set this in their terminals. It would start Electron as plain Node.
  const { ELECTRON_RUN_AS_NODE: _, ...environment } = options.environment;
  const switches = createNetworkSwitches(network);
  if (isSandboxUnavailable(program)) {
    console.warn(
      "Chromium's sandbox is off, because this user cannot create it here. Open only pages you trust.",
    );
    switches.push("--no-sandbox");
  }

  let connection: Socket | undefined;
  let isQuitWanted = false;
  const server = createServer((socket) => {
    connection = socket.on("error", () => {});
    if (isQuitWanted) socket.write("quit");
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  const folder = mkdtempSync(path.join(tmpdir(), "zorbel-starter-"));
  const link: StarterLink = {
    port: (server.address() as AddressInfo).port,
    relaunchFile: path.join(folder, "relaunch.json"),
  };

  let kill = () => false;
  async function run(given: readonly string[]): Promise<{ code: number | null }> {
    // Zorbel takes everything after its path as its arguments. On Windows, Electron refuses switches after a link.
    const switchesFirst = given.toSorted((a, b) => Number(b.startsWith("-")) - Number(a.startsWith("-")));
    const child = spawn(program, [appPath, ...switches, ...switchesFirst], {
      env: { ...environment, ZORBEL_DEV_STARTER: JSON.stringify(link), ELECTRON_NO_ATTACH_CONSOLE: "1" },
      stdio: ["ignore", options.log, options.log],
      // Out of the terminal's reach, so that Ctrl+C becomes one orderly quit through `interrupt`.
      detached: true,
    });
    kill = () => child.kill("SIGKILL");
    const [code] = await once(child, "exit");
    if (isQuitWanted || !existsSync(link.relaunchFile)) return { code };
    const next = JSON.parse(readFileSync(link.relaunchFile, "utf8"));
    rmSync(link.relaunchFile);
    return run(next);
  }

  return {
    exit: run(options.arguments).finally(() => {
      server.close();
      rmSync(folder, { recursive: true, force: true });
    }),
    interrupt() {
      isQuitWanted = true;
      connection?.write("quit");
    },
    end: () => void kill(),
  };
}
