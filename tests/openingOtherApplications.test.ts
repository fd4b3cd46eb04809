/*
 * Clicks links with foreign schemes in one signed-in application and checks which of them reach
 * the system, and when the user is asked first. `opens` does the work for every test: it clicks,
 * answers the question if one is expected, and reports whether the URL was opened. The tests share
 * the application and the answers it remembers, so their order matters: the last one restarts it
 * and relies on choices made in the first two.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openPlayground } from "./support/playground.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

const MAIL_URL = "mailto:hello@elsewhere.example";

const application = await startSignedIn();
const user = createUser(application);
/**
 * Assigned again after the restart, which leaves the old page useless.
 */
let playground = await openPlayground(application);

interface Answer {
  readonly button: "Yes" | "No";
  readonly checkboxChecked?: boolean;
}

async function clickLink(url: string): Promise<void> {
  await playground.page.evaluate(`document.getElementById("link-scheme").href = "${url}"`);
  await playground.click("link-scheme");
}

/** Clicks a link and returns true if it opened. A question must come only if there is an `answer`. */
async function opens(url: string, answer?: Answer, whileAsking?: () => Promise<unknown>): Promise<boolean> {
  const { messageBoxes, systemShell } = application.automation;
  // The list of opened URLs keeps growing, so only those after this count belong to this call.
  const { length } = await systemShell.readOpenedUrls();
  await clickLink(url);
  if (answer) {
    const { id, detail } = await user.waitForMessageBox();
    assert.ok(detail.includes(url), detail);
    await whileAsking?.();
    await messageBoxes.answer(id, answer);
  }
  // A link that always opens, to show that the first one has been dealt with.
  await playground.click("link-mail");
  const opened = await application.waitFor("the mail program", async () => {
    const urls = (await systemShell.readOpenedUrls()).slice(length);
    return urls.includes(MAIL_URL) && urls;
  });
  // A question that came without an `answer` is still open here and fails the test.
  assert.deepEqual(await messageBoxes.list(), []);
  return opened.includes(url);
}

test("asks about an unknown scheme every time, until the user ticks the box", async () => {
  assert.equal(await opens("sketchpad://1", { button: "Yes" }), true);
  assert.equal(await opens("sketchpad://2", { button: "No" }), false);
  assert.equal(await opens("sketchpad://3", { button: "Yes", checkboxChecked: true }), true);
  assert.equal(await opens("sketchpad://4"), true);
});

test("a Windows component's scheme can be refused for good, but never approved for good", async () => {
  // "Yes" opens this one link, but the ticked box is not honoured: the next link with the scheme
  // is asked about again.
  assert.equal(await opens("ms-sketch://1", { button: "Yes", checkboxChecked: true }), true);
  assert.equal(await opens("ms-sketch://2", { button: "No", checkboxChecked: true }), false);
  assert.equal(await opens("ms-sketch://3"), false);
  // Refused without a question, although no test has given an answer for this scheme.
  assert.equal(await opens("ms-msdt:/id/diagnostic"), false);
});

test("an approval does not count if the window was hidden during the question", async () => {
  const { windows } = application.automation;
  const { id } = (await windows.list())[0]!;
  // The window is back on screen when "Yes" is given, so having been hidden in between is enough
  // to void the approval.
  const hideAndShow = () => windows.hide(id).then(() => windows.show(id));
  assert.equal(await opens("planner://1", { button: "Yes" }, hideAndShow), false);
});

test("the answers survive a restart", async () => {
  await application.quit();
  await application.restart();
  playground = await openPlayground(application);
  // No answers are passed, so a new question for either scheme would fail.
  assert.deepEqual([await opens("sketchpad://5"), await opens("ms-sketch://4")], [true, false]);
});
