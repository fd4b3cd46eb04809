/*
 * Follows downloads from the click or link that starts them, through the save dialog, to the file
 * on disk, the notice and the progress on the window's icon. Nearly all tests share one
 * application and one playground page in Tidewater, and run in order. A save dialog must be
 * answered before the test ends, because the helper that waits for one insists that no other is
 * open. The last test quits the shared application, so nothing that needs it can follow.
 */
import assert from "node:assert/strict";
import { existsSync, readFileSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { REPORT_CSV } from "../service/playground/sampleFiles.ts";
import { WORKSPACE_SERVERS } from "../service/workspaces.ts";
import { openPlayground } from "./support/playground.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

const FILE_PATH = "/api/v1/file/report.csv?file_hash=outside";

// Starts in Larkspur, so that Tidewater has no page yet when the link arrives.
const application = await startSignedIn({ arguments: [new URL(FILE_PATH, WORKSPACE_SERVERS[1]!.url).href] });
const { automation, waitFor } = application;
const user = createUser(application);
const playground = await openPlayground(application, await user.shownPage("Tidewater"));

/** Waits for the save dialog, which must be the only one and belong to the root window. Returns its path. */
async function waitForSaveDialog(name: string): Promise<string> {
  // The folder is taken from the dialog's text: "Save in /tmp/files" and the name "report.csv"
  // give /tmp/files/report.csv. Comparing the whole list of message boxes makes a second one fail
  // the test.
  const { detail } = await user.waitForMessageBox();
  const [rootWindow] = await automation.windows.list();
  assert.deepEqual(
    (await automation.messageBoxes.list()).map(({ title, message, window }) => [title, message, window]),
    [["Save File", name, rootWindow!.id]],
  );
  return join(detail.replace("Save in ", ""), name);
}

async function save(name: string): Promise<string> {
  // The path has to be read before the answer, while the dialog still shows it.
  const path = await waitForSaveDialog(name);
  await user.answer("Save");
  return path;
}

const waitForNotice = (title: string, name: string) =>
  waitFor(`"${title}" for ${name}`, async () =>
    (await automation.notifications.list()).find((shown) => shown.title === title && shown.body === name),
  );

/**
 * A progress of -1 means that the icon shows none. The description prints the source of the
 * condition, so a timeout tells which one was not met.
 */
const waitForProgress = (matches: (progress: number) => boolean) =>
  waitFor(`the progress ${matches}`, async () =>
    matches((await automation.windows.list())[0]!.looks.progress),
  );

test("a link to a file downloads it, from another application and from a notification", async () => {
  // This dialog comes from the link passed as an argument at launch, so it must be dealt with
  // before any other download starts.
  await waitForSaveDialog("report.csv");
  await user.answer("Cancel");
  // The void keeps the Notification object from becoming the result of the evaluation.
  await playground.page.evaluate(`void new Notification("Report", { data: { url: "${FILE_PATH}" } })`);
  const { id } = await waitFor("the notification", async () => (await automation.notifications.list())[0]);
  await automation.notifications.click(id);
  await waitForSaveDialog("report.csv");
  await user.answer("Cancel");
});

test("a click on a file of a workspace that has not been opened yet shows it and downloads the file", async () => {
  // The link leads to the server of the third workspace, while the page that holds it belongs to
  // the second.
  const file = new URL(FILE_PATH, WORKSPACE_SERVERS[2]!.url).href;
  await playground.page.evaluate(`void (document.querySelector("h1").innerHTML =
    '<a id="other-file" href="${file}">Report</a>')`);
  await playground.page.click("#other-file");
  await user.shownPage("Ember");
  await waitForSaveDialog("report.csv");
  await user.answer("Cancel");
  // The playground page lives in Tidewater, and the tests below click in it.
  await user.selectWorkspace("Tidewater");
});

test("a dismissed save dialog leaves no file, notice or progress", async () => {
  await playground.click("download-tab");
  const path = await waitForSaveDialog("report.csv");
  await user.answer("Cancel");
  await waitForProgress((progress) => progress === -1);
  // The list must be empty altogether, so the notification clicked in the first test has to be
  // gone as well.
  assert.deepEqual([existsSync(path), await automation.notifications.list()], [false, []]);
});

test("saves a file where the user says, and a click on the notice reveals it", async () => {
  await playground.click("download-file");
  const path = await save("report.csv");
  const { id, silent } = await waitForNotice("Download complete", "report.csv");
  // A finished download is announced silently, whereas a failed one, further below, makes a sound.
  assert.deepEqual([readFileSync(path, "utf8"), silent], [REPORT_CSV, true]);
  await automation.notifications.click(id);
  await waitFor("the file to be shown", async () =>
    (await automation.systemShell.readRevealedPaths()).includes(path),
  );
});

test("a click on the notice shows Zorbel if the file has been deleted", async () => {
  await playground.click("download-file");
  const path = await save("report.csv");
  const { id } = await waitForNotice("Download complete", "report.csv");
  rmSync(path);
  const [rootWindow] = await automation.windows.list();
  // Minimized first, so that the state "normal" can only come about through the click on the
  // notice.
  await automation.windows.minimize(rootWindow!.id);
  await automation.notifications.click(id);
  await waitFor("the window", async () => (await automation.windows.list())[0]!.state === "normal");
});

test("a new tab whose first load becomes a download closes, and downloads only once", async () => {
  // The Inbox tab is there to be left over: when it is the only one, the tab opened by the link
  // has closed.
  await user.openTab("Inbox");
  await (await user.rootPage()).click('[aria-label="Home"]');
  await playground.page.evaluate(`void (document.querySelector("h1").innerHTML =
    '<a id="open-export" href="/playground/export" target="_blank">Export</a>')`);
  await playground.page.click("#open-export");
  const path = await save("export.csv");
  await waitForNotice("Download complete", "export.csv");
  await user.waitForTabs("Inbox");
  assert.equal(existsSync(path), true);
  // The count covers all requests since the service started, so no test above this one may fetch
  // the export.
  assert.equal(
    application.service.requests.filter(({ url }) => url.endsWith("/playground/export")).length,
    1,
  );
});

test("a popup whose first load becomes a download closes, each time", async () => {
  await playground.page.evaluate(`void (document.querySelector("h1").innerHTML =
    '<a id="export-popup" href="/playground/export" target="export">Export</a>')`);
  // Both clicks use the window name "export". The second round shows that the popup closed by the
  // first does not keep the name from working again.
  for (const _time of ["first", "second"]) {
    await playground.page.click("#export-popup");
    await save("export.csv");
    await waitFor("the popup to close", async () => (await automation.windows.list()).length === 1);
  }
});

test("during a save dialog, a web download waits its turn and a blob is saved at once", async () => {
  await playground.click("download-file");
  await waitForSaveDialog("report.csv");
  // The export is requested while the dialog for the report is open. Since save() accepts just one
  // dialog at a time, its first call below fails if the export's dialog did not wait. The blob
  // gets its notice without any dialog being answered.
  await playground.click("download-export");
  await playground.click("download-blob");
  await waitForNotice("Download complete", "notes.txt");
  await save("report.csv");
  await save("export.csv");
  await waitForNotice("Download complete", "export.csv");
});

test("shows the progress of a slow download on the window's icon", async () => {
  await playground.click("download-slow");
  const path = await save("slow.zip");
  // Seen strictly between 0 and 1, so the download is caught under way and not just at its start
  // or end.
  await waitForProgress((progress) => progress > 0 && progress < 1);
  await waitForNotice("Download complete", "slow.zip");
  await waitForProgress((progress) => progress === -1);
  // The complete file has 40 × 64 × 1024 = 2,621,440 bytes.
  assert.equal(statSync(path).size, 40 * 64 * 1024);
});

test("a download that breaks off is reported with a sound, and ends the progress", async () => {
  await playground.click("download-broken");
  const path = await save("broken.zip");
  const { silent } = await waitForNotice("Download failed", "broken.zip");
  await waitForProgress((progress) => progress === -1);
  // What had arrived before the break must not stay on disk, and the notice is not silent.
  assert.deepEqual([silent, existsSync(path)], [false, false]);
  // The failed download must not have navigated the playground away.
  assert.match(await playground.page.evaluate("location.href"), /\/playground$/);
});

test("a download goes on after the computer slept", async () => {
  // A separate application, disposed of at the end of the test by "await using", so the shared one
  // never sleeps.
  await using laptop = await startSignedIn({ platform: "darwin" });
  const { click } = await openPlayground(laptop);
  const sleeper = createUser(laptop);
  await click("download-slow");
  const { detail } = await sleeper.waitForMessageBox();
  await sleeper.answer("Save");
  const readProgress = async () => (await laptop.automation.windows.list())[0]!.looks.progress;
  // Some of the file must have arrived before the computer sleeps, or the sleep would not
  // interrupt anything.
  await laptop.waitFor("some progress", async () => (await readProgress()) > 0);
  await laptop.automation.power.raise("suspend");
  // Waits for whichever notice comes first, so a failed download shows up as a wrong title and not
  // as a timeout.
  await laptop.waitFor("the notice", async () => (await laptop.automation.notifications.list()).length > 0);
  assert.equal((await laptop.automation.notifications.list())[0]!.title, "Download complete");
  assert.equal(statSync(join(detail.replace("Save in ", ""), "slow.zip")).size, 40 * 64 * 1024);
});

test("quit asks while a file is being saved, but not while its save dialog is open", async () => {
  await playground.click("download-slow");
  await save("slow.zip");
  await waitForProgress((progress) => progress > 0);
  await automation.application.quit();
  // The answer returns the question that was asked. The download then has to run to its end, as
  // the notice below confirms.
  assert.equal(await user.answer("Keep downloading"), "Stop downloading and leave?");
  await waitForProgress((progress) => progress === -1);
  // Earlier notices may still be listed, so the newest one is taken.
  const { title, body } = (await automation.notifications.list()).at(-1)!;
  assert.deepEqual([title, body], ["Download complete", "slow.zip"]);

  await playground.click("download-slow");
  await waitForSaveDialog("slow.zip");
  await automation.application.quit();
  // No file is being written yet, so the application exits normally without a question.
  assert.deepEqual(await application.waitForExit(), { code: 0, signal: null });
});
