import { spawn } from "node:child_process";
import { globSync, mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { BuildFailure, build } from "./build.mjs";
import { ensureChromium } from "./chromium.mjs";
import { findMisplacedImports } from "./whereCodeRuns.mjs";

const root = fileURLToPath(new URL("..", import.meta.url));
const isWindows = process.platform === "win32";

const TEST_FILES = [
  "scripts/**/*.test.mjs",
  "{src,runtime,service}/**/*.test.{ts,tsx}",
  // Each of these starts the whole application.
  "tests/**/*.test.ts",
];

const tool = (name) => path.join(root, "node_modules/.bin", name);

/** Resolves to what the program said when it failed, and to "" when it didn't. */
function run(command, ...args) {
  return new Promise((resolve, reject) => {
    const child = spawn(command, args, { cwd: root, shell: isWindows });
    let said = "";
    const listen = (text) => {
      said += text;
    };
    child.stdout.on("data", listen);
    child.stderr.on("data", listen);
    child.once("error", reject);
    child.once("close", (code) => resolve(code === 0 ? "" : said || `It exited with ${code}.`));
  });
}

const describeImports = (errors) =>
  errors.map(({ text, location }) => `${location?.file}:${location?.line}: ${text}`).join("\n");

const CHECKS = [
  { name: "Types of the main process", run: () => run(tool("tsc"), "-p", "tsconfig.json") },
  { name: "Types of the pages", run: () => run(tool("tsc"), "-p", "tsconfig.pages.json") },
  { name: "Types of the bridge scripts", run: () => run(tool("tsc"), "-p", "tsconfig.bridges.json") },
  {
    name: "Style",
    run: () => run(tool("biome"), "check", "--diagnostic-level=error"),
    advice: "npx biome check --write mends most of it.",
  },
  { name: "Where code runs", run: async () => describeImports(await findMisplacedImports()) },
];

async function check({ name, run: runCheck, advice = "" }) {
  const problems = await runCheck();
  if (problems === "") {
    console.log(`✔ ${name}`);
    return undefined;
  }
  console.log(`✖ ${name}\n${problems.trimEnd()}\n${advice}`);
  return name;
}

async function buildApplication() {
  try {
    await build();
    return undefined;
  } catch (failure) {
    if (!(failure instanceof BuildFailure)) throw failure;
    await failure.print();
    return "The build";
  }
}

async function runTests(files) {
  if (files.length === 0) return undefined;
  const temporaryFolder = mkdtempSync(path.join(tmpdir(), "zorbel-tests-"));
  const runner = spawn(
    process.execPath,
    ["--import", "./runtime/automation/exitWithParent.ts", "scripts/runTests.mjs", ...files],
    {
      cwd: root,
      env: { ...process.env, TMPDIR: temporaryFolder },
      stdio: ["ignore", "inherit", "inherit", "ipc"],
      // A group of its own, in which whatever the tests have started ends with them.
      detached: !isWindows,
    },
  );
  const endAll = () => {
    try {
      process.kill(isWindows ? runner.pid : -runner.pid, "SIGKILL");
    } catch {
      // Nothing is left of them.
    }
  };
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.once(signal, endAll);
  const code = await new Promise((resolve, reject) => {
    runner.once("error", reject);
    runner.once("exit", resolve);
  });
  endAll();
  // Browsers that have lost their application write for a moment longer.
  await rm(temporaryFolder, { recursive: true, force: true, maxRetries: 10 });
  return code === 0 ? undefined : "Tests";
}

const selection = process.argv.slice(2).map((argument) => path.relative(root, path.resolve(argument)));
const isSelected = (file) => selection.length === 0 || selection.some((part) => file.startsWith(part));
const testFiles = globSync(TEST_FILES, { cwd: root }).filter(isSelected).sort();
if (testFiles.length === 0) {
  console.error(`No test lies at ${selection.join(", ")}.`);
  process.exit(1);
}

const missingBrowser = ensureChromium();
if (missingBrowser) {
  console.error(missingBrowser);
  process.exit(1);
}

// A selection is for the moments between two edits; the checks belong to the whole run.
const failedChecks = selection.length === 0 ? await Promise.all(CHECKS.map(check)) : [];
const failedBuild = await buildApplication();
// Without a build the tests of the whole application would only say so once more, each of them.
const failedTests = await runTests(
  failedBuild ? testFiles.filter((file) => !file.startsWith("tests")) : testFiles,
);

const failures = [...failedChecks, failedBuild, failedTests].filter(Boolean);
if (failures.length > 0) {
  console.error(`\nNot well yet: ${failures.join(", ")}. What is wrong stands above.`);
  process.exitCode = 1;
}
