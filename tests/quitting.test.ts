/*
 * Checks what a quit has to save, what it has to ask and how long it may be held up. The tests
 * change something in a running application, quit, and look at the exit code, the log or the state
 * after a restart. Most of them use the harness's quit, which returns the exit code and signal.
 * The test about unsaved work starts the quit through the automation instead, because it has to
 * answer a dialog before the process can end.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type Application, startApplication } from "./support/application.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

/**
 * Waits for the end of the initialization first, so that the window exists and has its restored
 * bounds when it is read. The tests here work with one window, and the first in the list is taken.
 */
async function findWindow(application: Application) {
  await application.waitForOutput(/initialization completed/);
  const [window] = await application.automation.windows.list();
  return window!;
}

test("restores window bounds that were changed just before the quit", async () => {
  await using application = await startApplication();
  const bounds = { x: 60, y: 70, width: 900, height: 600 };
  await application.automation.windows.place((await findWindow(application)).id, bounds);
  // Nothing waits between placing the window and quitting. Bounds that are saved with a delay must
  // therefore be written by the quit itself.
  await application.quit();
  await application.restart();
  assert.deepEqual((await findWindow(application)).content, bounds);
});

test("a workspace's cookies and the data that it saves on pagehide survive a quit", async () => {
  const application = await startSignedIn();
  const page = await application.page("Larkspur");
  await page.waitFor("document.readyState === 'complete'");
  // The max-age makes this a persistent cookie; a session cookie would end with the browser
  // session. The draft is written in the pagehide listener, so it exists after the restart only if
  // the quit really unloads the page and lets its storage reach the disk.
  await page.evaluate(`document.cookie = "visited=yes; max-age=3600";
    addEventListener("pagehide", () => localStorage.setItem("draft", "Dear all"))`);
  // Code 0 without a signal means that the process ended by itself and was not killed. The log
  // check after it catches a shutdown step that failed without changing the exit code.
  assert.deepEqual(await application.quit(), { code: 0, signal: null });
  assert.doesNotMatch(application.output, /failed:/);

  await application.restart();
  const kept = await (await application.page("Larkspur")).evaluate(
    `[document.cookie.includes("visited=yes"), localStorage.draft]`,
  );
  assert.deepEqual(kept, [true, "Dear all"]);
});

test("quit completes at its deadline when the root page blocks unloading", async () => {
  await using application = await startApplication();
  await findWindow(application);
  const shell = await application.page("index.html");
  await shell.evaluate(`addEventListener("beforeunload", (event) => event.preventDefault())`);
  // Chromium honours beforeunload only after a user gesture.
  await shell.type("a");
  // The page still objects to being closed, and yet the process must end normally. The log line
  // shows that the deadline ended the wait, and that the page did not simply close.
  assert.deepEqual(await application.quit(), { code: 0, signal: null });
  assert.match(application.output, /Closing the windows reached its shutdown deadline/);
});

test("quit asks about unsaved work first, and Cancel leaves the page untouched", async () => {
  const application = await startSignedIn();
  const page = await application.page("Larkspur");
  await page.click("a", { text: "Your profile" });
  await page.click("input[name=role]");
  await page.type("!");
  // The value is read after the exclamation mark has been typed, so it contains the unsaved change
  // that both rounds below compare with.
  const written = await page.evaluate("document.querySelector('input[name=role]').value");

  const user = createUser(application);
  for (const button of ["Cancel", "Quit and discard"]) {
    // Starts the quit without waiting for the exit, which cannot come while the dialog is open.
    await application.automation.application.quit();
    await user.waitForMessageBox();
    // Read while the dialog is still open, so asking alone must not have touched the page. In the
    // second round the same line also proves that the Cancel of the first round left the text in
    // place.
    assert.equal(await page.evaluate("document.querySelector('input[name=role]').value"), written);
    assert.equal(await user.answer(button), "Leave and lose unsaved work?");
  }
  assert.deepEqual(await application.waitForExit(), { code: 0, signal: null });
});
