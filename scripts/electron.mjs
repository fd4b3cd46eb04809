import { spawn, spawnSync } from "node:child_process";
import { createHash, X509Certificate } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";

const packageFolder = fileURLToPath(new URL("../node_modules/electron", import.meta.url));
const failedFetch = fileURLToPath(new URL("../.zorbel/electron-not-fetched", import.meta.url));

const { version } = JSON.parse(readFileSync(path.join(packageFolder, "package.json"), "utf8"));

function findProgram() {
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

/** Tried once for each version: a network that swallows the request must not hold up every start. */
function fetchProgram() {
  if (existsSync(failedFetch) && readFileSync(failedFetch, "utf8") === version) return undefined;
  console.log(`Fetching Electron ${version}, more than 100 MB ...`);
  // Its progress, and why it failed.
  const stdio = ["ignore", "ignore", "inherit"];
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

/** Electron's program, or why Zorbel has to do without it. */
export function findElectron() {
  if (!hasDisplay()) return { reason: "this machine has no display" };
  const program = findProgram() ?? (process.env.CI ? undefined : fetchProgram());
  if (program) return { program, version };
  return {
    reason: `Electron ${version} could not be fetched within half a minute (node node_modules/electron/install.js takes its time)`,
  };
}

/** What Electron has to be told to reach the small Palvix, and to trust it alone. */
function describeNetwork({ hosts, certificate }) {
  const rules = Object.entries(hosts).map(([pattern, address]) => `MAP ${pattern} ${address}`);
  const key = new X509Certificate(certificate).publicKey.export({ type: "spki", format: "der" });
  return [
    `--host-resolver-rules=${rules.join(", ")}`,
    `--ignore-certificate-errors-spki-list=${createHash("sha256").update(key).digest("base64")}`,
    // The real service lies in no local network, and pages ask nobody before they load its pictures.
    "--disable-features=LocalNetworkAccessChecks",
  ];
}

/** Some Linux systems let no program shut its pages in unless it was installed by root, and root itself never can. */
function isSandboxRefused(program) {
  if (process.platform !== "linux") return false;
  if (process.getuid() === 0) return true;
  const { uid, mode } = statSync(path.join(path.dirname(program), "chrome-sandbox"));
  const isInstalledByRoot = uid === 0 && (mode & 0o4000) !== 0;
  return !isInstalledByRoot && spawnSync("unshare", ["--user", "--map-root-user", "true"]).status === 1;
}

/** As a person quits. Windows knows no signals: there, the window is asked to close. */
function interrupt(child) {
  if (process.platform === "win32") spawn("taskkill", ["/pid", String(child.pid)], { stdio: "ignore" });
  else child.kill("SIGINT");
}

export function startOnElectron(program, { network, environment, arguments: applicationArguments }) {
  const sandbox = isSandboxRefused(program) ? ["--no-sandbox"] : [];
  // The application comes first: it takes whatever follows its own path for its arguments.
  const child = spawn(program, [...applicationArguments, ...sandbox, ...describeNetwork(network)], {
    env: environment,
    stdio: ["ignore", "inherit", "inherit"],
    // Outside the terminal's group: Ctrl+C reaches it once, from here.
    detached: process.platform !== "win32",
  });
  return {
    exit: new Promise((resolve) => child.once("exit", (code) => resolve({ code }))),
    interrupt: () => interrupt(child),
    end: () => child.kill("SIGKILL"),
  };
}
