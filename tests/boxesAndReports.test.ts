/*
 * Checks what the built application tells the user in message boxes, what it sends as error
 * reports, and how packaged launches refuse or filter what they are given. Faults are provoked
 * through a copy of the application whose main process runs code taken from a `run:` link. The
 * tests share one service, whose list of requests keeps growing, so they pick out their own
 * requests by position or by message. Profiles and application data lie in one temporary folder,
 * which is removed after the service has stopped.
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
const folder = mkdtempSync(join(tmpdir(), "zorbel-boxes-"));
const obedientApplication = join(folder, "application");
let service: Service;

/** The built application with a main process that does what a link tells it: no fault can be ordered otherwise. */
function buildObedientApplication(): void {
  mkdirSync(obedientApplication);
  // The link leads to the built code itself, so only the package description and the entry script
  // differ from the real application.
  symlinkSync(join(builtApplication, "app"), join(obedientApplication, "app"));
  const description = JSON.parse(readFileSync(join(builtApplication, "package.json"), "utf8"));
  // The real main script loads first. A `run:` link is then decoded and compiled as the body of a
  // function with `require` as its parameter. `setImmediate` runs it after the event handler has
  // returned, so that what it throws is an uncaught error of the process and not a failure of the
  // handler.
  const main = `
    require("./app/main.js");
    require("electron").app.on("open-url", (event, url) =>
      setImmediate(new Function("require", decodeURIComponent(url.slice("run:".length))), require));
  `;
  writeFileSync(
    join(obedientApplication, "package.json"),
    JSON.stringify({ ...description, main: "main.js" }),
  );
  writeFileSync(join(obedientApplication, "main.js"), main);
}

before(async () => {
  buildObedientApplication();
  service = await startService();
});

after(async () => {
  await service.stop();
  rmSync(folder, { recursive: true, force: true });
});

function startObedientApplication(options: StartOptions): Promise<Application> {
  return startApplication({ appPath: obedientApplication, network: service.network, ...options });
}

/**
 * Waits until the root page shows text, so that the code meets an application that has started.
 * The code runs on a later turn of the main process, so callers must wait for its effect and not
 * just for this promise.
 */
async function runInMainProcess(application: Application, code: string): Promise<void> {
  const page = await application.page("index.html");
  await page.waitFor("document.body?.innerText");
  await application.automation.application.openUrl(`run:${encodeURIComponent(code)}`);
}

/**
 * The box opens some time after its cause, so the list is read again until the title turns up.
 */
const findBox = (application: Application, title: string) =>
  application.waitFor(`a box titled "${title}"`, async () =>
    (await application.automation.messageBoxes.list()).find((box) => box.title === title),
  );

/** What an administrator's file decides is known from the first moment. */
function createProfile(isReportEnabled: boolean): string {
  const profile = mkdtempSync(join(folder, "profile-"));
  writeFileSync(join(profile, "overridden-settings.json"), JSON.stringify({ isReportEnabled }));
  return profile;
}

for (const isReportEnabled of [true, false]) {
  const outcome = isReportEnabled ? "is reported without anything personal" : "stays on this machine";
  test(`a fatal error is told in a box and ${outcome}`, async () => {
    // The service also holds the requests of earlier tests, and only those after this position
    // belong to this run.
    const earlier = service.requests.length;
    const environment = { ZORBEL_DEV_USER_DATA: createProfile(isReportEnabled) };
    await using application = await startObedientApplication({ environment });
    await runInMainProcess(
      application,
      `throw new Error("Could not open /home/ada/notes.txt for ada@example.com")`,
    );

    const box = await findBox(application, "Zorbel Needs to Close");
    assert.deepEqual(
      [box.message, box.detail, box.buttons],
      ["An unexpected error occurred.", "Reopen Zorbel to continue.", ["Close"]],
    );
    await application.automation.messageBoxes.answer(box.id, { button: "Close" });
    // Waiting for the exit before reading the requests matters most when reporting is off: nothing
    // can be sent later that the checks below would miss.
    assert.deepEqual(await application.waitForExit(), { code: 1, signal: null });

    const requests = service.requests.slice(earlier);
    const reports = readErrorReports(requests);
    assert.equal(
      reports.some(({ contents }) => contents.level === "fatal"),
      isReportEnabled,
    );
    // Looks at the host as well as the parsed reports, so that with reporting off, any other
    // request to that host fails the test too.
    assert.equal(
      requests.some(({ url }) => new URL(url).hostname === ERROR_REPORT_HOST),
      isReportEnabled,
    );
    // The path keeps its shape and loses only the user's folder, and the address is replaced as a
    // whole. The unredacted text would not match.
    const sent = requests.map(({ body }) => body).join("\n");
    assert.equal(
      sent.includes("Could not open /home/[redacted]/notes.txt for [redacted-email]"),
      isReportEnabled,
    );
    // The word boundaries keep longer words that contain these letters, such as "metadata", from
    // failing the test. This must hold whether or not reports are sent.
    assert.doesNotMatch(sent, /\bada\b/);
  });
}

test("each process reports its own errors, the pages through the main process", async () => {
  const environment = { ZORBEL_DEV_USER_DATA: createProfile(true) };
  await using application = await startObedientApplication({ environment });
  const page = await application.page("index.html");
  // An error thrown before the page has its reporting client would not be reported, so the test
  // waits for the client.
  await page.waitFor("globalThis.errorReportingClient?.getClient()");
  const findReport = (message: string) =>
    application.waitFor(`a report of "${message}"`, () =>
      readErrorReports(service.requests).find(({ contents }) =>
        JSON.stringify(contents.exception)?.includes(message),
      ),
    );

  // The timer makes this an uncaught error of the page; thrown directly, it would only reject the
  // evaluation. `void` keeps the timer's number from being returned.
  await page.evaluate(`void setTimeout(() => { throw new Error("Not drawn for ada@example.com"); })`);
  // The search is for the redacted text, so finding the report also proves that the address was
  // removed in the page's path.
  const ofPage = await findReport("Not drawn for [redacted-email]");
  // Nothing handles this rejection, which covers the second way in which an error can escape,
  // besides the thrown one above.
  await runInMainProcess(application, `Promise.reject(new Error("Not sent"))`);
  const ofMainProcess = await findReport("Not sent");
  assert.deepEqual(
    [ofPage, ofMainProcess].map(({ contents }) => (contents.tags as { process: string }).process),
    ["rootWindow", "main"],
  );
});

test("log lines that nobody reads any more are no fatal error", async () => {
  await using application = await startApplication();
  const page = await application.page("index.html");
  await page.waitFor("document.body?.innerText");
  application.stopReadingOutput();
  // The extra argument makes the call invalid, and the refusal gives the main process something to
  // log while its output has no reader.
  for (let line = 0; line < 3; line += 1) {
    await assert.rejects(page.evaluate(`desktopIpc.invoke("wcv/hide-all", "too much")`), /Invalid IPC/);
  }
  assert.deepEqual(await application.automation.messageBoxes.list(), []);
});

test("a box over the root window can be answered and left", async () => {
  await using application = await startApplication();
  const page = await application.page("index.html");
  await page.waitFor("document.body?.innerText");
  // The first round presses the button, the second leaves the box without naming one. Both must
  // settle the page's call.
  for (const answer of [{ button: "OK" }, {}]) {
    // `void` lets the evaluation return while the box is still open; otherwise it would wait for
    // the answer that the test gives only later. `isTold` is reset first because the rounds share
    // the page.
    await page.evaluate(`void (globalThis.isTold = false,
      desktopIpc.invoke("chrome-bar/show-error", { title: "Not saved", message: "The disk is full." })
        .then(() => { globalThis.isTold = true; }))`);
    const box = await findBox(application, "Not saved");
    assert.equal(box.message, "The disk is full.");
    assert.notEqual(box.window, undefined);
    assert.equal(await page.evaluate("isTold"), false);
    await application.automation.messageBoxes.answer(box.id, answer);
    await page.waitFor("isTold");
  }
});

/**
 * Each row holds a name for the test, the arguments, additional environment variables and the
 * explanation that the output must contain.
 */
const refusals: [launch: string, string[], Record<string, string>, RegExp][] = [
  ["a forbidden switch", ["--remote-debugging-port=9222"], {}, /Remove custom launch flags/],
  ["a sandbox override", [], { ELECTRON_DISABLE_SANDBOX: "1" }, /Remove custom launch flags/],
  ["an AppImage without sandbox", ["--no-sandbox"], { APPIMAGE: "/tmp/Zorbel.AppImage" }, /\.deb package/],
];

for (const [launch, given, environment, explanation] of refusals) {
  test(`a packaged launch with ${launch} ends with an explanation`, async () => {
    const appData = mkdtempSync(join(folder, "refused-"));
    const settings = { appPath: builtApplication, appData, packaged: true, arguments: given, screen: false };
    // The environment is built from scratch, so that variables of the machine running the tests
    // cannot cause or hide a refusal. A row's own variables come last.
    const run = startRun(settings, { PATH: process.env.PATH!, HOME: appData, ...environment });
    assert.deepEqual(await run.exit, { code: 1, signal: null });
    assert.match(run.output, /Zorbel Could Not Start Securely/);
    assert.match(run.output, explanation);
  });
}

test("what a packaged Zorbel starts inherits neither secrets nor foreign code", async () => {
  // One variable for each case: a secret, a path from which Node.js would load modules, and a
  // harmless setting that has to get through.
  const environment = { GITHUB_TOKEN: "secret", NODE_PATH: "/tmp", EDITOR: "vi" };
  await using application = await startObedientApplication({ packaged: true, environment });
  await runInMainProcess(
    application,
    `require("node:child_process").execFile("/usr/bin/env", (error, output) => console.log(output + "That was all."))`,
  );
  // The marker is printed in one piece with the listing and after it, so once it appears, the
  // checks that variables are absent see the whole listing.
  await application.waitForOutput(/That was all\./);
  assert.match(application.output, /^EDITOR=vi$/m);
  assert.match(application.output, /^PATH=\/usr\/local\/sbin:\/usr\/local\/bin:/m);
  assert.doesNotMatch(application.output, /^(GITHUB_TOKEN|NODE_PATH)=/m);
});
