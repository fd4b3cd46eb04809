/*
 * Starts the built desktop application and checks what happens when something goes wrong: the
 * dialogs, the exit codes, the reports sent, and the launches that are refused. A wrapper
 * application and a local service are set up once and shared by all tests here. A test that needs
 * an error in the main process sends code to the wrapper in a `run:` URL, then watches message
 * boxes, output or the requests the service recorded. Those requests pile up across tests, so an
 * assertion must slice off earlier ones or look for a message of its own.
 */
import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { fileURLToPath } from "node:url";
import { startRun } from "../runtime/automation/run.ts";
import { ERROR_REPORT_HOST, readErrorReports } from "../service/errorReports.ts";
import { type Service, startService } from "../service/service.ts";
import { type Application, type StartOptions, startApplication } from "./support/application.ts";

const builtApplication = fileURLToPath(new URL("../dist", import.meta.url));
/**
 * The wrapper, the profiles and the data of refused launches are all created below this folder, so
 * the one recursive removal in `after` deletes them together.
 */
const folder = mkdtempSync(join(tmpdir(), "zorbel-errors-"));
const scriptableApplication = join(folder, "application");
let service: Service;

/**
 * Wraps the built application so that its main process evaluates the code in "run:" links. Tests have no
 * other way to trigger an error there.
 */
function buildScriptableApplication(): void {
  mkdirSync(scriptableApplication);
  // The built code is linked, not copied. The generated main script reaches it as `./app/main.js`,
  // so the link has to keep the name `app`.
  symlinkSync(join(builtApplication, "app"), join(scriptableApplication, "app"));
  const description = JSON.parse(readFileSync(join(builtApplication, "package.json"), "utf8"));
  // The application's own main script loads first, then the `run:` handler is added.
  // `setImmediate` runs the code outside the event handler, so a throw becomes an uncaught
  // exception. A function made by `new Function` cannot see the module's `require`, so it is
  // passed in as an argument.
  const main = `
    require("./app/main.js");
    require("electron").app.on("open-url", (event, url) =>
      setImmediate(new Function("require", decodeURIComponent(url.slice("run:".length))), require));
  `;
  // The built description is spread first so that only `main` is replaced and the other fields
  // stay as built.
  writeFileSync(
    join(scriptableApplication, "package.json"),
    JSON.stringify({ ...description, main: "main.js" }),
  );
  writeFileSync(join(scriptableApplication, "main.js"), main);
}

before(async () => {
  buildScriptableApplication();
  service = await startService();
});

after(async () => {
  await service.stop();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * The caller's options are spread last, so they win over the application path and network given
 * here.
 */
function startScriptableApplication(options: StartOptions): Promise<Application> {
  return startApplication({ appPath: scriptableApplication, network: service.network, ...options });
}

/**
 * Percent-encoding lets any code travel in the URL, and the wrapper decodes it after cutting off
 * `run:`. The wrapper defers the code, so this promise can resolve before the code has run.
 * Callers have to wait for an effect of it, such as a dialog or a line of output.
 */
async function runInMainProcess(application: Application, code: string): Promise<void> {
  const page = await application.page("index.html");
  await page.waitFor("document.body?.innerText");
  await application.automation.application.openUrl(`run:${encodeURIComponent(code)}`);
}

const waitForMessageBox = (application: Application, title: string) =>
  application.waitFor(`a message box titled "${title}"`, async () =>
    (await application.automation.messageBoxes.list()).find((box) => box.title === title),
  );

/** Sets `isReportEnabled` as an administrator override, which applies from the very start of the launch. */
function createProfile(isReportEnabled: boolean): string {
  // Each call makes a new directory, so launches with different settings never share a profile.
  const profile = mkdtempSync(join(folder, "profile-"));
  writeFileSync(join(profile, "overridden-settings.json"), JSON.stringify({ isReportEnabled }));
  return profile;
}

for (const isReportEnabled of [true, false]) {
  const outcome = isReportEnabled
    ? "is reported with personal data redacted"
    : "is not reported if reporting is off";
  test(`a fatal error shows a dialog and ${outcome}`, async () => {
    // The service keeps the requests of earlier tests. Without this mark, the fatal report from
    // the pass with reporting on would make the pass with reporting off fail.
    const earlier = service.requests.length;
    const environment = { ZORBEL_DEV_USER_DATA: createProfile(isReportEnabled) };
    await using application = await startScriptableApplication({ environment });
    await runInMainProcess(
      application,
      `throw new Error("Could not open /home/ada/notes.txt for ada@example.com")`,
    );

    const box = await waitForMessageBox(application, "Zorbel Needs to Close");
    assert.deepEqual(
      [box.message, box.detail, box.buttons],
      ["An unexpected error occurred.", "Reopen Zorbel to continue.", ["Close"]],
    );
    await application.automation.messageBoxes.answer(box.id, { button: "Close" });
    // The requests are read only after the process has ended. It can send nothing more by then,
    // which gives the "not reported" case its meaning.
    assert.deepEqual(await application.waitForExit(), { code: 1, signal: null });

    const requests = service.requests.slice(earlier);
    const reports = readErrorReports(requests);
    // Comparing with `isReportEnabled` makes the same lines demand a report in one pass and its
    // absence in the other. The host check below works on the raw requests, so it does not depend
    // on how reports are parsed.
    assert.equal(
      reports.some(({ contents }) => contents.level === "fatal"),
      isReportEnabled,
    );
    assert.equal(
      requests.some(({ url }) => new URL(url).hostname === ERROR_REPORT_HOST),
      isReportEnabled,
    );
    const sent = requests.map(({ body }) => body).join("\n");
    assert.equal(
      sent.includes("Could not open /home/[redacted]/notes.txt for [redacted-email]"),
      isReportEnabled,
    );
    // This holds with reporting on and off, and covers the bodies of all requests, not just the
    // reports. The word boundaries match the name in `/home/ada/` and `ada@`, but not inside a
    // longer word such as "adapter".
    assert.doesNotMatch(sent, /\bada\b/);
  });
}

test("on macOS, a fatal error saves the state before its dialog blocks the process, which still ends", async () => {
  await using application = await startScriptableApplication({ platform: "darwin" });
  const readWindow = async () => (await application.automation.windows.list())[0]!;
  await application.page("index.html");
  await application.automation.windows.place((await readWindow()).id, { x: 40, y: 60, width: 900 });
  // The replaced dialog prints a line and then blocks the main thread for good: the shared integer
  // is 0, which is the value waited on, there is no timeout, and nothing notifies it. After
  // "Blocked." that thread can neither save state nor exit by itself, hence the SIGKILL expected
  // below.
  await runInMainProcess(
    application,
    `require("electron").dialog.showMessageBox = () => {
      console.log("Blocked.");
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0);
    };
    throw new Error("Broken")`,
  );
  await application.waitForOutput(/Blocked\./);
  assert.deepEqual(await application.waitForExit(), { code: null, signal: "SIGKILL" });

  // The bounds found after the restart must have been saved before the dialog call, because the
  // blocked thread could not write them later.
  await application.restart();
  await application.page("index.html");
  const { x, y, width } = (await readWindow()).content;
  assert.deepEqual([x, y, width], [40, 60, 900]);
});

test("errors in a page and in the main process are both reported, tagged with their process", async () => {
  const environment = { ZORBEL_DEV_USER_DATA: createProfile(true) };
  await using application = await startScriptableApplication({ environment });
  const page = await application.page("index.html");
  // The error must not be thrown before the page's reporting client exists, or that client could
  // not catch it.
  await page.waitFor("globalThis.errorReportingClient?.getClient()");
  // This searches every request since the service started, so the message has to be unique to this
  // test. `JSON.stringify` gives undefined for a report without an exception, and the optional
  // call then skips that report.
  const findReport = (message: string) =>
    application.waitFor(`a report of "${message}"`, () =>
      readErrorReports(service.requests).find(({ contents }) =>
        JSON.stringify(contents.exception)?.includes(message),
      ),
    );

  // The timer moves the throw out of the evaluated script, so it is an uncaught error in the page
  // and does not reject `evaluate`.
  await page.evaluate(`void setTimeout(() => { throw new Error("Not drawn for ada@example.com"); })`);
  const pageReport = await findReport("Not drawn for [redacted-email]");
  // A rejected promise is used here, so the test covers unhandled rejections in the main process
  // as well as thrown errors in a page.
  await runInMainProcess(application, `Promise.reject(new Error("Not sent"))`);
  const mainReport = await findReport("Not sent");
  assert.deepEqual(
    [pageReport, mainReport].map(({ contents }) => (contents.tags as { process: string }).process),
    ["rootWindow", "main"],
  );
});

test("logging to a closed stdout or stderr is not a fatal error", async () => {
  await using application = await startApplication();
  const page = await application.page("index.html");
  await page.waitFor("document.body?.innerText");
  application.stopReadingOutput();
  // Nobody reads the output any more when these refused calls are made. The later rounds also show
  // that the process survived the earlier ones, since a dead process could not answer with
  // "Invalid IPC".
  for (let line = 0; line < 3; line += 1) {
    await assert.rejects(page.evaluate(`desktopIpc.invoke("wcv/hide-all", "too much")`), /Invalid IPC/);
  }
  assert.deepEqual(await application.automation.messageBoxes.list(), []);
});

test("chrome-bar/show-error opens a dialog on the root window and resolves on OK or Escape", async () => {
  await using application = await startApplication();
  const page = await application.page("index.html");
  await page.waitFor("document.body?.innerText");
  for (const answer of [{ button: "OK" }, {}]) {
    // `void` keeps `evaluate` from waiting for the invocation, which settles only once the dialog
    // is answered further down. The flag is reset each time because the first round leaves it
    // true.
    await page.evaluate(`void (globalThis.isResolved = false,
      desktopIpc.invoke("chrome-bar/show-error", { title: "Not saved", message: "The disk is full." })
        .then(() => { globalThis.isResolved = true; }))`);
    const box = await waitForMessageBox(application, "Not saved");
    assert.equal(box.message, "The disk is full.");
    assert.notEqual(box.window, undefined);
    assert.equal(await page.evaluate("isResolved"), false);
    await application.automation.messageBoxes.answer(box.id, answer);
    await page.waitFor("isResolved");
  }
});

/**
 * Each row holds the test name, the extra arguments, the extra environment variables and the
 * explanation expected in the output.
 */
const refusals: [launch: string, string[], Record<string, string>, RegExp][] = [
  ["a forbidden switch", ["--remote-debugging-port=9222"], {}, /Remove custom launch flags/],
  ["a sandbox override", [], { ELECTRON_DISABLE_SANDBOX: "1" }, /Remove custom launch flags/],
  ["an AppImage without sandbox", ["--no-sandbox"], { APPIMAGE: "/tmp/Zorbel.AppImage" }, /\.deb package/],
];

for (const [launch, args, environment, explanation] of refusals) {
  test(`a packaged launch with ${launch} exits with an explanation`, async () => {
    const appData = mkdtempSync(join(folder, "refused-"));
    const settings = { appPath: builtApplication, appData, packaged: true, arguments: args, screen: false };
    // The launch is expected to end by itself, so the test waits for the exit and not for a page.
    // `HOME` points to the new data folder.
    const run = startRun(settings, { PATH: process.env.PATH!, HOME: appData, ...environment });
    assert.deepEqual(await run.exit, { code: 1, signal: null });
    assert.match(run.output, /Zorbel Could Not Start Securely/);
    assert.match(run.output, explanation);
  });
}

test("child processes of a packaged build inherit neither secrets nor code-loading variables", async () => {
  const environment = {
    GITHUB_TOKEN: "secret",
    NODE_PATH: "/tmp",
    SSH_AUTH_SOCK: "/run/agent",
    EDITOR: "vi",
  };
  await using application = await startScriptableApplication({ packaged: true, environment });
  // "Env printed." is appended to the listing, so once it shows up the whole environment of the
  // child process is in the output.
  await runInMainProcess(
    application,
    `require("node:child_process").execFile("/usr/bin/env", (error, output) => console.log(output + "Env printed."))`,
  );
  await application.waitForOutput(/Env printed\./);
  // `EDITOR` and `PATH` are the counter-check: with an empty environment, the last assertion would
  // pass without proving anything.
  assert.match(application.output, /^EDITOR=vi$/m);
  assert.match(application.output, /^PATH=\/usr\/local\/sbin:\/usr\/local\/bin:/m);
  assert.doesNotMatch(application.output, /^(GITHUB_TOKEN|NODE_PATH|SSH_AUTH_SOCK)=/m);
});
