import assert from "node:assert/strict";
import { test } from "node:test";
import { type Application, startApplication } from "./support/application.ts";
import { startSignedIn } from "./support/signedIn.ts";

async function findWindow(application: Application) {
  await application.waitForOutput(/initialization completed/);
  const [window] = await application.automation.windows.list();
  return window!;
}

test("the window comes back where it was left a moment before the end", async () => {
  await using application = await startApplication();
  const place = { x: 60, y: 70, width: 900, height: 600 };
  await application.automation.windows.place((await findWindow(application)).id, place);
  await application.quit();
  await application.restart();
  assert.deepEqual((await findWindow(application)).content, place);
});

test("a workspace keeps its cookies, and what its page saves last", async () => {
  const application = await startSignedIn();
  const page = await application.page("Larkspur");
  await page.waitFor("document.readyState === 'complete'");
  await page.evaluate(`document.cookie = "visited=yes; max-age=3600";
    addEventListener("pagehide", () => localStorage.setItem("draft", "Dear all"))`);
  assert.deepEqual(await application.quit(), { code: 0, signal: null });
  assert.doesNotMatch(application.output, /failed:/);

  await application.restart();
  const kept = await (await application.page("Larkspur")).evaluate("[document.cookie, localStorage.draft]");
  assert.deepEqual(kept, ["visited=yes", "Dear all"]);
});

test("a page that will not close keeps no process alive that nobody sees", async () => {
  await using application = await startApplication();
  await findWindow(application);
  const shell = await application.page("index.html");
  await shell.evaluate(`addEventListener("beforeunload", (event) => event.preventDefault())`);
  // Only a page that somebody has used may refuse.
  await shell.type("a");
  assert.deepEqual(await application.quit(), { code: 0, signal: null });
  assert.match(application.output, /Closing the windows reached its shutdown deadline/);
});

test("quitting asks about unsaved work first, and leaves everything as it was for whoever stays", async () => {
  const application = await startSignedIn();
  const page = await application.page("Larkspur");
  await page.click("a", { text: "Your profile" });
  await page.click("input[name=role]");
  await page.type("!");
  const written = await page.evaluate("document.querySelector('input[name=role]').value");

  for (const button of ["Cancel", "Quit and discard"]) {
    await application.automation.application.quit();
    const box = await application.waitFor(
      "the question",
      async () => (await application.automation.messageBoxes.list())[0],
    );
    assert.equal(box.message, "Leave and lose unsaved work?");
    assert.equal(await page.evaluate("document.querySelector('input[name=role]').value"), written);
    await application.automation.messageBoxes.answer(box.id, { button });
  }
  assert.deepEqual(await application.waitForExit(), { code: 0, signal: null });
});
