/*
 * Ends the operating system's session under a running application and checks how the process exits
 * and what it leaves on disk. The macOS-style case goes through one shutdown request, while
 * Windows first asks with `querySessionEnd` and then reports with `endSession`. Each test brings
 * the application into an awkward state first, such as an open dialog, a hung start or a running
 * download.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { type Application, startApplication } from "./support/application.ts";
import { installBrokenApplication } from "./support/brokenApplication.ts";
import { openPlayground } from "./support/playground.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

async function findWindow(application: Application) {
  await application.waitForOutput(/initialization completed/);
  return (await application.automation.windows.list())[0]!;
}

test("an OS shutdown is delayed for the quit, but not for an open unsaved-work dialog", async () => {
  const application = await startSignedIn({ platform: "darwin" });
  const page = await application.page("Larkspur");
  await page.click("a", { text: "Your profile" });
  await page.click("input[name=role]");
  // Changes the field without saving it, so that the quit below is held up by the unsaved-work
  // dialog.
  await page.type("!");
  await application.automation.application.quit();
  await createUser(application).waitForMessageBox();

  assert.equal(await application.automation.power.shutDown(), true);
  // Nobody answers the dialog, so a clean exit shows that the shutdown overrode it.
  assert.deepEqual(await application.waitForExit(), { code: 0, signal: null });
});

test("a hung start-up step delays an OS shutdown only until its deadline, and is logged", async (t) => {
  // Empties one module of the installed copy, which leaves a start-up step that never completes.
  const appPath = installBrokenApplication(t, { "rootWindow.js": "" });
  await using application = await startApplication({ appPath });
  await application.page("index.html");
  assert.equal(await application.automation.power.shutDown(), true);
  assert.deepEqual(await application.waitForExit(), { code: 0, signal: null });
  assert.match(application.output, /In-flight bootstrap integrity task reached its shutdown deadline/);
});

test("on Windows, 'query-session-end' saves state without quitting, and 'session-end' quits", async () => {
  await using application = await startApplication({ platform: "win32" });
  const bounds = { x: 60, y: 70, width: 900, height: 600 };
  const { id } = await findWindow(application);
  await application.automation.windows.place(id, bounds);
  assert.equal(await application.automation.windows.querySessionEnd(id), false);
  assert.ok((await findWindow(application)).visible);
  // A kill saves nothing, so the bounds found after the restart must have been written during the
  // query.
  await application.kill();

  await application.restart();
  const window = await findWindow(application);
  assert.deepEqual(window.content, bounds);
  await application.automation.windows.endSession(window.id);
  assert.deepEqual(await application.waitForExit(), { code: 0, signal: null });
});

test("a Windows shutdown leaves no incomplete download behind, even if it kills the process at once", async () => {
  await using application = await startSignedIn({ platform: "win32" });
  const user = createUser(application);
  await (await openPlayground(application)).click("download-slow");
  const { detail } = await user.waitForMessageBox();
  // The folder is taken from the dialog's text, "Save in " followed by the path.
  const path = join(detail.replace("Save in ", ""), "slow.zip");
  await user.answer("Save");
  // The partial file must exist first, or its absence at the end would prove nothing.
  await application.waitFor("the incomplete file", () => existsSync(path));
  const { id } = (await application.automation.windows.list())[0]!;
  // The process ends before it can answer.
  application.automation.windows.endSession(id, { isImpatient: true }).catch(() => {});
  // SIGKILL confirms that no orderly quit took place, so the file was removed before the process
  // died.
  assert.deepEqual(await application.waitForExit(), { code: null, signal: "SIGKILL" });
  assert.equal(existsSync(path), false);
});
