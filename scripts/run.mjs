// Runs the other scripts, as in `node scripts/run.mjs test`. Installs missing packages first, then starts the
// script in the project's own Node.js. This file is JavaScript because the system's Node.js may be too old to
// run TypeScript.
import { spawn } from "node:child_process";
import { existsSync, readFileSync, statSync, utimesSync } from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";

const root = fileURLToPath(new URL("..", import.meta.url));
const isWindows = process.platform === "win32";
const projectNode = path.join(root, "node_modules/node/bin", isWindows ? "node.exe" : "node");
const lockFile = path.join(root, "package-lock.json");
/** npm writes this file at the end of every installation. */
const installed = path.join(root, "node_modules/.package-lock.json");

const waitForExit = (child) =>
  new Promise((resolve, reject) => {
    child.once("error", reject);
    child.once("exit", (code) => resolve(code ?? 1));
  });

function runNpm(...args) {
  const npm = process.env.npm_execpath;
  const options = { cwd: root, stdio: ["ignore", "ignore", "inherit"] };
  const child = npm?.endsWith("js")
    ? spawn(process.execPath, [npm, ...args], options)
    : spawn("npm", args, { ...options, shell: isWindows });
  return waitForExit(child);
}

/** Installs all packages, and prints how many percent of them npm has unpacked. */
async function installFirst() {
  process.stdout.write("Installing dependencies. This is needed only once, and takes about a minute:");
  const { packages } = JSON.parse(readFileSync(lockFile, "utf8"));
  // The optional ones are mostly for other platforms.
  const files = Object.keys(packages)
    .filter((folder) => !packages[folder].optional)
    .map((folder) => path.join(root, folder, "package.json"));
  let reported = 0;
  const timer = setInterval(() => {
    const percent = Math.round((100 * files.filter(existsSync).length) / files.length);
    if (percent < reported + 10) return;
    reported = percent;
    process.stdout.write(` ${percent}%`);
  }, 1000);
  const code = await runNpm("ci", "--loglevel=error");
  clearInterval(timer);
  console.log();
  return code;
}

async function install() {
  let code;
  if (existsSync(installed)) {
    console.log("package-lock.json changed. Updating dependencies ...");
    // `npm ci` deletes an existing node_modules, which another running script may be using.
    code = await runNpm("install", "--no-save", "--loglevel=error");
  } else code = await installFirst();
  if (code !== 0) throw new Error("npm could not install the dependencies. See its output above.");
  const now = new Date();
  utimesSync(installed, now, now);
}

async function prepare() {
  const isCurrent = existsSync(installed) && statSync(installed).mtimeMs >= statSync(lockFile).mtimeMs;
  if (!isCurrent) await install();
  // With npm's `ignore-scripts` setting, the "node" package is installed without its binary.
  if (!existsSync(projectNode)) await runNpm("rebuild", "node", "--ignore-scripts=false");
  if (!existsSync(projectNode)) {
    throw new Error("The project's own Node.js could not be installed. Delete node_modules and try again.");
  }
}

function runScript(name, args) {
  const exitWithParent = new URL("../runtime/automation/exitWithParent.ts", import.meta.url).href;
  const script = spawn(
    projectNode,
    ["--import", exitWithParent, path.join(root, "scripts", `${name}.ts`), ...args],
    {
      cwd: root,
      stdio: ["ignore", "inherit", "inherit", "ipc"],
      // In its own process group. Otherwise it would get Ctrl+C twice: from the terminal and from here.
      detached: !isWindows,
    },
  );
  // On Windows the console sends Ctrl+C to the script itself, and `kill` would end it without any clean-up.
  const forward = (signal) => isWindows || script.kill(signal);
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, forward);
  // npm forwards signals to an intermediate shell, which exits without passing them on. Detect that exit.
  const { ppid } = process;
  const watch = setInterval(() => {
    if (process.ppid === ppid) return;
    clearInterval(watch);
    script.kill("SIGTERM");
  }, 500);
  watch.unref();
  return waitForExit(script);
}

const [name, ...args] = process.argv.slice(2);
try {
  await prepare();
  process.exitCode = await runScript(name, args);
} catch (failure) {
  console.error(failure.message);
  process.exitCode = 1;
}
