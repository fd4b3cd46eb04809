/*
 * Builds the Linux package once while loading, unpacks its archive, and checks what would reach a
 * user. The build uses a tiny fake Electron whose executable holds nothing but the fuses, so the
 * files and fuses can be checked without a real one. The tests share that one build and its error
 * output, and the last one starts the application from the extracted code.
 */
import assert from "node:assert/strict";
import { execFile } from "node:child_process";
import {
  existsSync,
  globSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { after, test } from "node:test";
import { promisify } from "node:util";
import { Script } from "node:vm";
import { extractAll } from "@electron/asar";
import { FuseV1Options, getCurrentFuseWire } from "@electron/fuses";
import { REPOSITORY } from "../scripts/repository.ts";
import { startApplication } from "./support/application.ts";
import { waitForLaunchSplashToLeave } from "./support/page.ts";

const folder = mkdtempSync(join(tmpdir(), "zorbel-package-"));
after(() => rmSync(folder, { recursive: true, force: true }));

/** The marker, version and length with which Electron's binary introduces its fuses, and the fuses, all off. */
const FUSE_WIRE = `dL7pKGdnNz796PbbjQWNKmHXBZaB9tsX\x01\x09${"0".repeat(9)}`;
/**
 * Fuse states are reported as character codes, so "on" is 49 and not 1.
 */
const FUSE_ON = "1".charCodeAt(0);

const electronDist = join(folder, "electron");
mkdirSync(join(electronDist, "resources"), { recursive: true });
writeFileSync(join(electronDist, "electron"), FUSE_WIRE, { mode: 0o755 });

/**
 * Rejects if the script fails, with an error whose message includes what the script wrote to
 * stderr. The release test matches against that.
 */
const runPackage = (...options: string[]) =>
  promisify(execFile)(
    process.execPath,
    ["scripts/package.ts", "--edition=linux", "--dir", `--out=${folder}`, ...options],
    {
      cwd: REPOSITORY,
      env: { ...process.env, ELECTRON_OVERRIDE_DIST_PATH: electronDist },
    },
  );

const { stderr } = await runPackage();
/**
 * The pattern allows for a folder name with something between "linux" and "-unpacked".
 */
const unpacked = join(folder, globSync("linux*-unpacked", { cwd: folder })[0]!);
const resourcesPath = join(unpacked, "resources");
const appPath = join(folder, "extracted");
extractAll(join(resourcesPath, "app.asar"), appPath);
const readShipped = (name: string) => readFileSync(join(appPath, "app", name), "utf8");
/**
 * The main process may be split over several files, so searches have to cover them all.
 */
const mainProcess = globSync("main*.js", { cwd: join(appPath, "app") })
  .map(readShipped)
  .join("\n");

test("ships only the production bundle, the tray icons and the cookie-encryption fuse", async () => {
  // The exact list makes any additional top-level entry fail.
  assert.deepEqual(globSync("*", { cwd: appPath }).sort(), [
    "app",
    "overridden-settings.json",
    "package.json",
  ]);
  assert.deepEqual(globSync("**/*.map", { cwd: appPath }), []);
  assert.doesNotMatch(mainProcess, /ZORBEL_DEV_STARTER|ZORBEL_DEV_PLAIN_PAGES/);
  assert.ok(statSync(join(resourcesPath, "app.asar")).size < 10_000_000);
  assert.ok(existsSync(join(resourcesPath, "tray", "default.png")));
  // The fake began with every fuse off, so one that is on was switched by the packaging script.
  const fuses = await getCurrentFuseWire(join(unpacked, "zorbel-desktop"));
  assert.equal(fuses[FuseV1Options.EnableCookieEncryption], FUSE_ON);
});

test("ships every page with the files it refers to, and every bridge script that the main process names", () => {
  // The list of pages comes from the sources, so a page that was not shipped fails when it is
  // read.
  for (const page of globSync("src/pages/**/*.html", { cwd: REPOSITORY })) {
    // Values with a colon are left out, which skips full URLs and keeps relative files.
    for (const [, file] of readShipped(basename(page)).matchAll(/\b(?:src|href)="([^":]+)"/g)) {
      assert.ok(existsSync(join(appPath, "app", file!)), `${page} refers to ${file}`);
    }
  }
  const named = new Set(mainProcess.match(/\w+\.bridge\.js/g));
  // Works in both directions: a script that is named but not shipped fails, and so does one that
  // is shipped but not named.
  assert.deepEqual([...named].sort(), globSync("*.bridge.js", { cwd: join(appPath, "app") }).sort());
  // Compiles the script without running it, so a syntax error throws here.
  for (const script of named) new Script(readShipped(script));
});

const hasHelpers = existsSync(join(REPOSITORY, "native"));

test("names a missing native helper, and refuses to build a release without it", {
  skip: hasHelpers,
}, async () => {
  assert.match(stderr, /not fit for release.*\n.*agent-desktop/);
  await assert.rejects(runPackage("--release"), /A release cannot be built without:\n.*agent-desktop/);
});

test("the shipped code starts, shows the sign-in screen and quits", async () => {
  // `await using` disposes of the application when the test ends, also after a failed assertion.
  await using application = await startApplication({ appPath, resourcesPath, packaged: true });
  await application.waitForOutput(/initialization completed/);
  await waitForLaunchSplashToLeave(application.automation, application.waitFor);
  await (await application.page("index.html")).waitFor(
    `document.querySelector("button[data-provider]") !== null`,
  );
  assert.deepEqual(await application.quit(), { code: 0, signal: null });
});
