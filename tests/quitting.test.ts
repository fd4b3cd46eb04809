import assert from "node:assert/strict";
import { test } from "node:test";
import { sleep } from "../src/lang/time.shared.ts";
import { type Application, startApplication } from "./application.ts";
import { startSignedIn } from "./signedIn.ts";

async function findWindow(application: Application) {
  await application.waitForOutput(/initialization completed/);
  const [window] = await application.hand.windows.list();
  return window!;
}

test("the window comes back where it was left a moment before the end", async () => {
  await using application = await startApplication();
  const place = { x: 60, y: 70, width: 900, height: 600 };
  await application.hand.windows.place((await findWindow(application)).id, place);
  await application.quit();
  await application.restart();
  assert.deepEqual((await findWindow(application)).content, place);
});

test("a start ends wherever a quit meets it, however often that is asked for, and the next one is sound", async () => {
  await using application = await startApplication();
  for (const moment of [0, 300, 600]) {
    await sleep(moment);
    const { quit } = application.hand.application;
    // The first may leave nobody to answer the others.
    await Promise.allSettled([quit(), quit(), quit()]);
    assert.deepEqual(await application.waitForExit(), { code: 0, signal: null });
    await application.restart();
  }
  assert.ok((await findWindow(application)).visible);
});

test("quitting asks about unsaved work first, and leaves everything as it was for whoever stays", async () => {
  const application = await startSignedIn();
  const page = await application.page("Larkspur");
  await page.click("a", { text: "Your profile" });
  await page.click("input[name=role]");
  await page.type("!");
  const written = await page.evaluate("document.querySelector('input[name=role]').value");

  for (const button of ["Cancel", "Quit and discard"]) {
    await application.hand.application.quit();
    const box = await application.waitFor(
      "the question",
      async () => (await application.hand.messageBoxes.list())[0],
    );
    assert.equal(box.message, "Leave and lose unsaved work?");
    assert.equal(await page.evaluate("document.querySelector('input[name=role]').value"), written);
    await application.hand.messageBoxes.answer(box.id, { button });
  }
  assert.deepEqual(await application.waitForExit(), { code: 0, signal: null });
});
