/*
 * Runs the launch check against a made-up `process`: every test starts from a bare Linux command
 * line and a one-variable environment, then adds what it needs. The function either throws or
 * edits `process.env` in place, so the tests look at the environment afterwards. The real
 * arguments, environment and platform are put back after each test.
 */
import assert from "node:assert/strict";
import { afterEach, beforeEach, test } from "node:test";
import { getPackagedCommandLineSwitchName, sanitizePackagedRuntimeEnvironment } from "./launchHardening.ts";

const original = { argv: process.argv, env: process.env, platform: process.platform };

function setPlatform(platform: NodeJS.Platform): void {
  // `process.platform` is read-only, so a plain assignment would throw here.
  Object.defineProperty(process, "platform", { value: platform });
}

beforeEach(() => {
  process.argv = ["/opt/zorbel/zorbel-desktop"];
  process.env = { HOME: "/home/ada" };
  setPlatform("linux");
});

afterEach(() => {
  Object.assign(process, { argv: original.argv, env: original.env });
  setPlatform(original.platform);
});

test("refuses a packaged launch with a forbidden switch in any spelling", () => {
  // Each spelling comes down to a listed name: one dash or two, outer whitespace, capitals, and a
  // value after `=`.
  for (const argument of ["--no-sandbox", "-no-sandbox", " --NO-SANDBOX", "--js-flags=--expose-gc"]) {
    process.argv[1] = argument;
    process.env.LD_PRELOAD = "kept.so";
    assert.throws(
      () => sanitizePackagedRuntimeEnvironment(true),
      /unsafe packaged command-line switch/,
      argument,
    );
    assert.equal(process.env.LD_PRELOAD, "kept.so", "a refused launch must not change the environment");
  }
});

// Names are compared whole, and a lone `--` gives an empty name. `/no-sandbox` is a path on Linux
// but a switch on Windows, which the last assertion checks after changing the platform.
test("does not mistake links, paths, longer switch names or a lone -- for forbidden switches", () => {
  process.argv.push(
    "ai.palvix.desktop://open",
    "https://a.palvix.example/",
    "--no-sandbox-reason",
    "--",
    "/no-sandbox",
  );
  sanitizePackagedRuntimeEnvironment(true);
  setPlatform("win32");
  assert.equal(getPackagedCommandLineSwitchName("/No-Sandbox"), "no-sandbox");
});

test("refuses a packaged launch with a non-empty ELECTRON_DISABLE_SANDBOX", () => {
  process.env.ELECTRON_DISABLE_SANDBOX = "";
  sanitizePackagedRuntimeEnvironment(true);
  // Any non-empty string counts, so `0` is refused just like `1`.
  process.env.ELECTRON_DISABLE_SANDBOX = "0";
  assert.throws(() => sanitizePackagedRuntimeEnvironment(true), /sandbox override/);
});

test("removes secrets and code-injection variables from the environment and resets PATH", () => {
  // A sensitive word must be bounded by an underscore or the end of the name, in any letter case.
  // `MY_AUTH` is removed, but `AUTHOR`, `OAUTH_CLIENT` and `TOKENIZER_PATH` stay because a letter
  // touches the word.
  Object.assign(process.env, {
    GITHUB_TOKEN: "1",
    MY_AUTH: "1",
    API_KEY_FILE: "1",
    privatekey: "1",
    NODE_OPTIONS: "--require x",
    PATH: "/tmp",
    AUTHOR: "ada",
    OAUTH_CLIENT: "1",
    TOKENIZER_PATH: "1",
    ZORBEL_DEV_BUNDLE: "x",
  });
  sanitizePackagedRuntimeEnvironment(true);
  assert.deepEqual(process.env, {
    HOME: "/home/ada",
    AUTHOR: "ada",
    OAUTH_CLIENT: "1",
    TOKENIZER_PATH: "1",
    NODE_ENV: "production",
    PATH: "/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin",
  });
});

test("on Windows, accepts only a drive's Windows folder as SystemRoot or WINDIR", () => {
  setPlatform("win32");
  // The first row loses its trailing backslash, the second falls through to `WINDIR` because
  // `SystemRoot` is a subfolder, and the third ends at the default because neither value
  // qualifies.
  const roots: [systemRoot: string, windir: string, root: string][] = [
    ["D:\\Windows\\", "C:\\Windows", "D:\\Windows"],
    ["C:\\Windows\\System32", "E:\\WINDOWS", "E:\\WINDOWS"],
    ["\\\\host\\Windows", "C:\\Users\\eve", "C:\\Windows"],
  ];
  for (const [SystemRoot, WINDIR, root] of roots) {
    process.env = { SystemRoot, WINDIR };
    sanitizePackagedRuntimeEnvironment(true);
    assert.equal(process.env.SystemRoot, root);
    assert.equal(process.env.WINDIR, root);
    assert.ok(process.env.PATH?.startsWith(`${root}\\System32;${root};`));
  }
});

test("leaves the switches and environment of an unpackaged run alone", () => {
  process.argv.push("--no-sandbox");
  process.env.GITHUB_TOKEN = "1";
  sanitizePackagedRuntimeEnvironment(false);
  assert.equal(process.env.GITHUB_TOKEN, "1");
});
