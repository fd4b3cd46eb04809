import assert from "node:assert/strict";
import fs from "node:fs";
import Module from "node:module";
import os from "node:os";
import path from "node:path";
import { after, beforeEach, mock, test } from "node:test";
import { app } from "electron";
import { registerLoggerSink } from "../../logging/logger.shared.ts";
import { freshModules } from "../../testing/freshModules.ts";

const root = fs.mkdtempSync(path.join(os.tmpdir(), "zorbel-addon-"));
let resources: string;
let developmentBuild: string;
const original = { platform: process.platform, resourcesPath: process.resourcesPath };

// The fake addons are JavaScript files with a .node extension.
const { _extensions: extensions } = Module as unknown as { _extensions: Record<string, unknown> };
extensions[".node"] = extensions[".js"];

const log: string[] = [];
registerLoggerSink({ onLog: (level, _scope, [message]) => log.push(`${level}: ${message}`) });

let isPackaged = false;
mock.getter(app, "isPackaged", () => isPackaged);

/** The module caches its addon lookup, so each call imports a fresh copy. */
function load(platform: NodeJS.Platform): Promise<typeof import("./asWebAuthSession.ts")> {
  Object.defineProperty(process, "platform", { value: platform });
  return freshModules(import.meta.url, { only: /asWebAuthSession/ })("./asWebAuthSession.ts");
}

function writeAddon(location: string, exported: string): void {
  fs.writeFileSync(path.join(location, "aswebauth.node"), `module.exports = ${exported};`);
}

// Use a new folder for each test, because `require` caches modules by path.
beforeEach(() => {
  const folder = fs.mkdtempSync(path.join(root, "run-"));
  resources = path.join(folder, "resources");
  developmentBuild = path.join(folder, "build", "aswebauth");
  for (const location of [resources, developmentBuild]) fs.mkdirSync(location, { recursive: true });
  Object.defineProperty(process, "resourcesPath", { value: resources });
  mock.method(app, "getAppPath", () => folder);
  isPackaged = false;
  log.length = 0;
});

after(() => {
  Object.defineProperty(process, "platform", { value: original.platform });
  Object.defineProperty(process, "resourcesPath", { value: original.resourcesPath });
  fs.rmSync(root, { recursive: true });
});

test("skips an addon that does not support this system and loads the next one", async () => {
  writeAddon(
    resources,
    "{ isAuthSessionSupported: () => false, startAuthSession() {}, cancelAuthSession() {} }",
  );
  writeAddon(
    developmentBuild,
    `{
      isAuthSessionSupported: () => true,
      startAuthSession: async (...args) => args.slice(0, 3).join(" "),
      cancelAuthSession: () => { throw new Error("No session"); },
    }`,
  );
  const session = await load("darwin");
  assert.equal(session.isAsWebAuthSessionAvailable(), true);
  const start = session.startAsWebAuthSession("https://a.test/", "ai.palvix.desktop", true, () => {});
  assert.equal(await start, "https://a.test/ ai.palvix.desktop true");
  assert.equal(session.cancelAsWebAuthSession(), false);
  assert.throws(session.requestMacScreenCaptureAccess, TypeError);
  assert.deepEqual(log, [
    "warn: Addon did not expose the expected API",
    "info: Loaded native sign-in session addon",
    "warn: Failed to cancel the session",
  ]);
});

test("rejects sign-in and logs the failure once if no addon is usable", async () => {
  isPackaged = true;
  writeAddon(resources, "{ isAuthSessionSupported");
  writeAddon(developmentBuild, "{ isAuthSessionSupported: () => true }");
  const session = await load("darwin");
  assert.equal(session.isAsWebAuthSessionAvailable(), false);
  await assert.rejects(
    session.startAsWebAuthSession("https://a.test/", "ai.palvix.desktop", false, () => {}),
    /The system sign-in session is unavailable\./,
  );
  assert.equal(session.cancelAsWebAuthSession(), false);
  assert.deepEqual(log, [
    "error: Failed to load native addon",
    "warn: Native addon unavailable; falling back to the browser",
  ]);
});

test("does not look for the addon outside macOS", async () => {
  writeAddon(resources, "{}");
  assert.equal((await load("win32")).isAsWebAuthSessionAvailable(), false);
  assert.deepEqual(log, []);
});

test("treats only an Error with the code 'cancelled' as a user cancellation", async () => {
  const { isAsWebAuthSessionCancellation } = await load("linux");
  assert.equal(isAsWebAuthSessionCancellation(Object.assign(new Error(), { code: "cancelled" })), true);
  assert.equal(isAsWebAuthSessionCancellation(Object.assign(new Error(), { code: "failed" })), false);
  assert.equal(isAsWebAuthSessionCancellation({ code: "cancelled" }), false);
});
