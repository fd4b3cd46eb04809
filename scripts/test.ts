import { spawn } from "node:child_process";
import { globSync, mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import type { PartialMessage } from "esbuild";
import { BuildFailure } from "./build/buildFailure.ts";
import { findImportViolations } from "./build/checkImports.ts";
import { build } from "./build.ts";
import { REPOSITORY } from "./repository.ts";
import { ensureChromium } from "./startLocally/ensureChromium.ts";

const isWindows = process.platform === "win32";

const TEST_FILES = [
  "{scripts,src,runtime,service}/**/*.test.{ts,tsx}",
  // Each of these starts the whole application.
  "tests/**/*.test.ts",
];

/** Relative, because on Windows a shell runs it, and the repository's path may contain spaces. */
const tool = (name: string) => path.join("node_modules", ".bin", name);

/** Resolves to the command's output if it failed, and to "" if it succeeded. */
function run(command: string, ...args: string[]): Promise<string> {
  return new Promise((resolve, reject) => {
    const child = spawn(command, args, { cwd: REPOSITORY, shell: isWindows });
    let output = "";
    const collect = (text: Buffer) => {
      output += text;
    };
    child.stdout.on("data", collect);
    child.stderr.on("data", collect);
    child.once("error", reject);
    child.once("close", (code) => resolve(code === 0 ? "" : output || `Exited with code ${code}.`));
  });
}

const describeImports = (errors: PartialMessage[]) =>
  errors
    .map(({ text, location }) => (location ? `${location.file}:${location.line}: ${text}` : text))
    .join("\n");

interface Check {
  readonly name: string;
  /** Resolves to the problems found, or to "" if there are none. */
  run(): Promise<string>;
  readonly advice?: string;
}

const CHECKS: Check[] = [
  {
    name: "Types of the main process, tests and scripts",
    run: () => run(tool("tsc"), "-p", "tsconfig.json"),
  },
  { name: "Types of the pages", run: () => run(tool("tsc"), "-p", "tsconfig.pages.json") },
  { name: "Types of the bridge scripts", run: () => run(tool("tsc"), "-p", "tsconfig.bridges.json") },
  {
    name: "Style",
    run: () => run(tool("biome"), "check", "--diagnostic-level=error"),
    advice: "Run npx biome check --write to fix formatting and import order.",
  },
  { name: "Import rules", run: async () => describeImports(await findImportViolations()) },
  {
    name: "Unused code",
    run: () => run(tool("knip"), "--no-progress", "--treat-config-hints-as-errors"),
    advice: "Connect what is missing a caller, or delete it. knip.ts lists the entry points.",
  },
];

/** Like the other steps below, resolves to its name if it failed. */
async function check({ name, run: runCheck, advice = "" }: Check): Promise<string | undefined> {
  const problems = await runCheck();
  if (problems === "") {
    console.log(`✔ ${name}`);
    return undefined;
  }
  console.log(`✖ ${name}\n${problems.trimEnd()}\n${advice}`);
  return name;
}

async function buildApplication(): Promise<string | undefined> {
  try {
    await build();
    return undefined;
  } catch (failure) {
    if (!(failure instanceof BuildFailure)) throw failure;
    await failure.print();
    return "Build";
  }
}

async function runTests(files: string[]): Promise<string | undefined> {
  if (files.length === 0) return undefined;
  const temporaryFolder = mkdtempSync(path.join(tmpdir(), "zorbel-tests-"));
  const runner = spawn(
    process.execPath,
    ["--import", "./runtime/automation/exitWithParent.ts", "scripts/test/runTests.ts", ...files],
    {
      cwd: REPOSITORY,
      env: { ...process.env, TMPDIR: temporaryFolder },
      stdio: ["ignore", "inherit", "inherit", "ipc"],
      // In its own process group, so that everything the tests started can be killed together.
      detached: !isWindows,
    },
  );
  const killAll = () => {
    try {
      process.kill(isWindows ? runner.pid! : -runner.pid!, "SIGKILL");
    } catch {
      // All of them have exited already.
    }
  };
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.once(signal, killAll);
  const code = await new Promise((resolve, reject) => {
    runner.once("error", reject);
    runner.once("exit", resolve);
  });
  killAll();
  // Retry, because Chromium keeps writing for a moment after its application was killed.
  await rm(temporaryFolder, { recursive: true, force: true, maxRetries: 10 });
  return code === 0 ? undefined : "Tests";
}

const selection = process.argv.slice(2).map((argument) => path.relative(REPOSITORY, path.resolve(argument)));
const isSelected = (file: string) =>
  selection.length === 0 || selection.some((part) => file.startsWith(part));
/** In reverse order, so that the end-to-end tests start first: a long test that starts last runs alone. */
const testFiles = globSync(TEST_FILES, { cwd: REPOSITORY }).filter(isSelected).sort().reverse();
if (testFiles.length === 0) {
  console.error(`No tests found in ${selection.join(", ")}.`);
  process.exit(1);
}

const missingBrowser = ensureChromium();
if (missingBrowser) {
  console.error(missingBrowser);
  process.exit(1);
}

// Running selected tests should be quick, so only a full run includes the checks.
const [failedBuild, ...failedChecks] = await Promise.all([
  buildApplication(),
  ...(selection.length === 0 ? CHECKS.map(check) : []),
]);
// Skip the end-to-end tests if the build failed: they would all fail for that same reason.
const failedTests = await runTests(
  failedBuild ? testFiles.filter((file) => !file.startsWith("tests")) : testFiles,
);

const failures = [...failedChecks, failedBuild, failedTests].filter(Boolean);
if (failures.length > 0) {
  console.error(`\nFailed: ${failures.join("; ")}. See the details above.`);
  process.exitCode = 1;
}
