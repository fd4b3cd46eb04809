/*
 * Checks that notifications still work after the process that showed them has ended, by a kill on
 * macOS and by a quit on Windows. Each test has its own application, in which it raises a chat
 * message and a finished download and keeps their ids. After the restart it clicks both: the
 * download must reveal its file, and the message must open its chat.
 */
import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import type { Application } from "./support/application.ts";
import { findNotification, openSettingsFromBlockedCard } from "./support/notifications.ts";
import { waitForLaunchSplashToLeave } from "./support/page.ts";
import { openPlayground } from "./support/playground.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

const MESSAGE = "The proofs are on your desk.";

/**
 * With an id, the click is handed over together with the start, as if it had launched the
 * application. Without one, this is a plain start. Comparing with undefined keeps an id of 0
 * valid.
 */
async function restart(application: Application, clickedNotification?: number): Promise<void> {
  await application.restart(
    clickedNotification === undefined ? {} : { prepare: [["notifications", "click", clickedNotification]] },
  );
  await application.waitForOutput(/initialization completed/);
  // Tests go on to click in the window, which has to wait until the splash has left.
  await waitForLaunchSplashToLeave(application.automation, application.waitFor);
}

test("on macOS, a notification that a killed process has left can be clicked, and starts the app", async () => {
  const application = await startSignedIn({ platform: "darwin" });
  const user = createUser(application);
  const playground = await openPlayground(application);
  await playground.click("notify");
  const { id } = await findNotification(application, MESSAGE);
  await playground.click("download-file");
  await user.waitForMessageBox();
  // The download's notification is looked for only after this answer, because the message box
  // holds the download up.
  await user.answer("Save");
  const download = await findNotification(application, "report.csv");
  await application.kill();
  // The download's click starts the application, and the message is clicked later while it runs,
  // so the test covers both ways.
  await restart(application, download.id);
  await application.waitFor(
    "the file to be shown",
    async () => (await application.automation.systemShell.readRevealedPaths()).length > 0,
  );
  await user.selectWorkspace("Tidewater");
  await application.automation.notifications.click(id);
  await user.waitForTabs("Harbour Museum *");
});

test("on Windows, toasts reach their page and can be unblocked, and after a quit they open it or the file", async () => {
  const application = await startSignedIn({ platform: "win32" });
  const { notifications } = application.automation;
  const user = createUser(application);
  const playground = await openPlayground(application);
  await playground.click("notify-actions");
  const { id } = await findNotification(application, "Shall we print them today?");
  // Index 0 is the first button, “Print”.
  await notifications.pressAction(id, 0);
  await playground.result("notify-actions", /Pressed “Print”/);
  await playground.click("notify-reply");
  const question = await findNotification(application, "Which paper would you take?");
  await notifications.reply(question.id, "Matte");
  await playground.result("notify-reply", /Answered “Matte”/);
  await openSettingsFromBlockedCard(application, playground, /^ms-settings:notifications$/);

  await playground.click("notify");
  const message = await findNotification(application, MESSAGE);
  await playground.click("download-file");
  // The detail names the folder of the download, from which the expected path is built after the
  // restart.
  const { detail } = await user.waitForMessageBox();
  await user.answer("Save");
  const download = await findNotification(application, "report.csv");
  // Leaves another workspace selected before the quit, so that the click on the message has to
  // switch back.
  await user.selectWorkspace("Tidewater");
  await application.quit();
  await restart(application);

  await application.automation.notifications.click(download.id);
  // The first path is undefined until a file has been revealed, which keeps the wait going. After
  // that, the wait returns the path.
  const shownFile = await application.waitFor(
    "the file to be shown",
    async () => (await application.automation.systemShell.readRevealedPaths())[0],
  );
  // A detail of "Save in /tmp/files" gives /tmp/files/report.csv.
  assert.equal(shownFile, join(detail.replace("Save in ", ""), "report.csv"));
  await application.automation.notifications.click(message.id);
  await user.waitForTabs("Harbour Museum *");
});
