import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { type TestContext, test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import { app, type BrowserWindow, Notification, type SaveDialogOptions, type Session } from "electron";
import { controls } from "../../../runtime/shell/controls.ts";
import { emitVetoable } from "../../../runtime/shell/shellEvents.ts";
import { setUpTranslator } from "../../i18n/translate.shared.ts";
import { createWorkspaceDownloads } from "./workspaceDownloads.ts";

await setUpTranslator();

/**
 * Imitates a download item through plain fields. An empty `path` means that no location has been
 * chosen, and `total` 0 that the size is unknown.
 */
class Item extends EventEmitter {
  url = "";
  fileName: string | undefined;
  /** The URLs that redirected to `url`. */
  redirects: readonly string[] = [];
  dialog: SaveDialogOptions = {};
  state = "progressing";
  path = "";
  received = 0;
  total = 0;
  isPrevented = false;
  getURL = () => this.url;
  getURLChain = () => [...this.redirects, this.url];
  getFilename = () => this.fileName ?? basename(this.url);
  getState = () => this.state;
  getSavePath = () => this.path;
  getReceivedBytes = () => this.received;
  getTotalBytes = () => this.total;
  setSavePath = (path: string) => Object.assign(this, { path });
  setSaveDialogOptions = (dialog: SaveDialogOptions) => Object.assign(this, { dialog });
  /**
   * Cancelling emits "done" before it returns, so a test can check the effects on the next line.
   */
  cancel = () => this.finish("cancelled");
  canResume = () => true;

  update(changes: Partial<Item>): this {
    // Assigns the changes first, so listeners see the new values and the new state when the event
    // arrives.
    Object.assign(this, changes).emit("updated", {}, this.state);
    return this;
  }

  finish(state: string): void {
    Object.assign(this, { state }).emit("done", {}, state);
  }
}

function setUp(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), "zorbel-downloads-"));
  t.after(() => rmSync(folder, { recursive: true }));
  // Free names are searched in this folder on the real disk, so a test can occupy a name by
  // writing a file.
  app.setPath("downloads", folder);
  t.mock.method(console, "warn", () => {});
  const show = t.mock.method(Notification.prototype, "show", () => {}).mock;
  // `show` is replaced on the prototype, so the `this` of each recorded call is the notification
  // itself.
  const readNotifications = () => show.calls.map((call) => call.this as Notification);
  const progress: number[] = [];
  // A new object for each test, so no progress value remembered for an earlier window suppresses
  // the first one here.
  const window = { isDestroyed: () => false, setProgressBar: (value: number) => progress.push(value) };
  const session = Object.assign(new EventEmitter(), { downloadURL: t.mock.fn((_url: string) => {}) });
  const { installWorkspaceDownloadHandling, ...downloads } = createWorkspaceDownloads();
  const { getDownloadMenuItems } = downloads;
  // Two views can share a session. Installing twice must not handle a download twice, which would
  // double the notices and restarts counted below.
  for (const _view of ["first", "second"]) {
    installWorkspaceDownloadHandling(session as unknown as Session, window as unknown as BrowserWindow);
  }

  function start(name: string, scheme = "https", changes: Partial<Item> = {}, documentUrl?: string): Item {
    // By default the name is the last part of the URL, so `start("a")` downloads a file called
    // "a".
    const item = Object.assign(new Item(), { url: `${scheme}://here.example/${name}` }, changes);
    const frame = documentUrl && { url: documentUrl, isDestroyed: () => false };
    // The handlers run inside `emitVetoable`, so they are done when the item is returned, and
    // `isPrevented` tells whether they refused it.
    return Object.assign(item, {
      isPrevented: emitVetoable(session, "will-download", item, undefined, frame),
    });
  }

  return {
    folder,
    progress,
    start,
    show,
    readNotifications,
    ...downloads,
    downloadURL: session.downloadURL.mock,
    complete: (name: string) =>
      start(name)
        .update({ path: join(folder, name) })
        .finish("completed"),
    // `downloadURL` is a mock that starts nothing. A test has to announce the restarted download
    // itself with another `start`.
    readRestarted: () => session.downloadURL.mock.calls.map(({ arguments: [url] }) => basename(url)),
    readNotices: () => readNotifications().map(({ title, body }) => `${title}: ${body}`),
    readMenu: () => getDownloadMenuItems().map(({ label, type }) => label ?? type),
  };
}

test("web downloads wait for an open save dialog, in order, and one that cannot restart fails", (t) => {
  const { start, downloadURL, readRestarted, readNotices } = setUp(t);
  const items = ["a", "b", "c", "d"].map((name) => start(name));
  assert.deepEqual(
    items.map(({ isPrevented }) => isPrevented),
    [false, true, true, true],
  );
  // Bytes arrive even while the dialog is open, so progress alone must not release the queue. Only
  // the chosen path does.
  items[0]!.update({ received: 5 });
  assert.deepEqual(readRestarted(), []);
  // The next restart is that of b. Its failure must lead to a notice and let c have its turn,
  // instead of blocking the queue.
  downloadURL.mockImplementationOnce(() => assert.fail("The session is gone"));
  items[0]!.update({ path: "/a" });
  assert.deepEqual(readRestarted(), ["b", "c"]);
  // Cancelling c in its dialog lets d start. There is no notice for c, because it had no location
  // yet.
  start("c").update({ received: 5 }).cancel();
  assert.deepEqual([readRestarted(), readNotices()], [["b", "c", "d"], ["Download failed: b"]]);
});

test("a queued download starts again from its first URL, and offers the same name in the last folder", (t) => {
  const { folder, start, downloadURL, readMenu } = setUp(t);
  const page = "https://here.example/files";
  const link = "https://here.example/report";
  // The final URL carries a signature and its last part is no useful name, so the queue has to go
  // back to the link and the name has to come from the item.
  const stored = { url: "https://storage.example/7f3a?signature=1", fileName: "Report.pdf" };
  const first = start("a");
  // Queued behind the dialog of the first download, as is the next one. Both must restart from
  // `link`, although the second chain begins with the page.
  start("", "", { ...stored, redirects: [link] });
  // A script that sets `location` makes its own page the first URL.
  start("", "", { ...stored, redirects: [page, link] }, page);
  // Choosing a location releases the queue, and also sets the folder that the next dialog offers.
  first.update({ path: join(folder, "chosen", "a") });
  const restarted = start("", "", { url: stored.url, redirects: [link] });
  // The first entry belongs to download a, which is still running.
  assert.equal(readMenu()[1], "Cancel “Report.pdf”");
  restarted.cancel();
  assert.deepEqual(
    downloadURL.calls.map(({ arguments: [url] }) => url),
    [link, link],
  );
  const title = "Save File";
  // The first dialog has no folder to suggest yet. The restarted one combines the folder chosen
  // last with its own file name.
  assert.deepEqual(
    [first.dialog, restarted.dialog],
    [{ title }, { title, defaultPath: join(folder, "chosen", "Report.pdf") }],
  );
});

test("a download counts as being saved from the choice of its location until it ends", (t) => {
  const { start, isSavingDownload } = setUp(t);
  for (const end of ["completed", "cancelled", "interrupted"]) {
    // Data received before a location is chosen does not count as saving.
    const item = start("a").update({ received: 5 });
    assert.equal(isSavingDownload(), false);
    item.update({ path: "/a" });
    assert.equal(isSavingDownload(), true);
    // The connection broke, and the download can be resumed.
    item.update({ state: "interrupted" });
    assert.equal(isSavingDownload(), true);
    // Only the "done" event ends the saving, whichever of the three results it brings.
    item.finish(end);
    assert.equal(isSavingDownload(), false);
  }
});

test("a shutdown cancels the running downloads without a notice, and starts no other", (t) => {
  const { start, cancelDownloadsForShutdown, readRestarted, readNotices } = setUp(t);
  const saving = start("a").update({ path: "/a", received: 5 });
  const broken = start("b").update({ path: "/b", received: 5, state: "interrupted" });
  // Covers each stage: a is being saved, b is broken but resumable, c has its dialog open and d is
  // queued behind it.
  const items = [saving, broken, start("c"), start("d")];
  // Cancelling c closes the dialog that d waits for. The queue must not take that as its cue to
  // start d.
  cancelDownloadsForShutdown();
  items.push(start("e"));
  assert.deepEqual(
    items.map(({ state, isPrevented }) => isPrevented || state),
    ["cancelled", "cancelled", "cancelled", true, true],
  );
  assert.deepEqual([readRestarted(), readNotices()], [[], []]);
});

test("during a save dialog, a blob is saved under a free name unless it is executable", (t) => {
  const { folder, start, readNotices } = setUp(t);
  writeFileSync(join(folder, "report.pdf"), "");
  // Leaves a dialog open for the rest of the test. The blobs are not queued behind it, but get a
  // path without a dialog or are refused.
  start("first");
  // "report.pdf" exists on disk. "report (1).pdf" does not, as nothing is written here, but it is
  // reserved by the running download, so the second blob becomes "report (2).pdf". For executables
  // only the last extension counts, in either case of letters.
  for (const [name, savedAs] of [
    ["report.pdf", "report (1).pdf"],
    ["report.pdf", "report (2).pdf"],
    ["setup.exe.gz", "setup.exe.gz"],
    ["Report.EXE", undefined],
  ]) {
    const { path, isPrevented } = start(name!, "blob:https");
    assert.deepEqual([path, isPrevented], savedAs ? [join(folder, savedAs), false] : ["", true]);
  }
  // The Downloads folder now points to a file, so it cannot be created. That must end in a refusal
  // and a notice, not in an exception.
  app.setPath("downloads", join(folder, "report.pdf"));
  assert.equal(start("notes.txt", "blob:https").isPrevented, true);
  assert.deepEqual(readNotices(), ["Download failed: Report.EXE", "Download failed: notes.txt"]);
});

test("the indicator combines the running downloads, and the menu can cancel each", (t) => {
  const { start, complete, progress, readMenu, getDownloadMenuItems, readNotices } = setUp(t);
  // The empty update repeats the same progress, and must not set the indicator again.
  const first = start("Q&A.zip").update({ path: "/a", received: 29, total: 100 }).update({});
  const second = start("b.zip").update({ path: "/b" });
  complete("c.zip");
  assert.deepEqual(readMenu(), [
    "Cancel “Q&&A.zip” (29%)",
    "Cancel “b.zip”",
    "separator",
    "Show “c.zip” in Folder",
  ]);
  // An interrupted download waits for the network, and can still be cancelled.
  second.update({ received: 71, total: 300, state: "interrupted" });
  // Running downloads come first, in the order of their start, so the second entry cancels b.zip.
  (getDownloadMenuItems()[1]!.click as () => void)();
  first.finish("interrupted");
  // A download of unknown size makes the indicator indeterminate, which is 2. The rest follows
  // from the sums: 29 of 100 is 0.29, then 29 + 71 of 100 + 300 is 0.25. Without b.zip it is 0.29
  // again, and with nothing left -1 removes the indicator.
  assert.deepEqual(progress, [2, 0.29, 2, 0.25, 0.29, -1]);
  // The first notice, left out here, is that of the completed c.zip.
  assert.deepEqual(readNotices().slice(1), ["Download cancelled: b.zip", "Download failed: Q&amp;A.zip"]);
});

test("lists the last five downloads, reveals one on a click and drops one that is gone", async (t) => {
  const { folder, complete, readMenu, getDownloadMenuItems, show } = setUp(t);
  // A download must enter the list even if its notification throws.
  show.mockImplementation(() => assert.fail("Notifications are broken"));
  // Reduces the menu to the one-letter file names between the quotation marks, newest first.
  const readNames = () =>
    readMenu()
      .map((label) => label?.match(/“(.)”/)?.[1])
      .join("");
  for (const name of "abcdefc") complete(name);
  // The sixth download pushes out a, and the second c moves to the front instead of being listed
  // twice.
  assert.equal(readNames(), "cfedb");
  writeFileSync(join(folder, "c"), "");
  // Clicks c, the only file that exists on disk, and f. The first is revealed, and the second
  // drops out of the list.
  for (const { click } of getDownloadMenuItems().slice(0, 2)) (click as () => void)();
  // Both clicks look at the disk asynchronously, so this waits until both effects are visible.
  while (readNames() !== "cedb" || controls.systemShell.readRevealedPaths().length === 0) await nextTurn();
  assert.deepEqual(controls.systemShell.readRevealedPaths(), [join(folder, "c")]);
});

test("on macOS and Windows the notification carries the path, unless that is too long", (t) => {
  const { folder, complete, readNotifications } = setUp(t);
  // The path is encoded, so the umlaut and the separators of folders cannot clash with the format
  // around it.
  const launch = `zorbel-download:v1:${Buffer.from(join(folder, "ü.pdf")).toString("base64url")}`;
  const platform = t.mock.property(process, "platform", "darwin");
  complete("ü.pdf");
  // Switches the platform for later reads. The first notification has been created already and
  // keeps its macOS id.
  platform.mock.mockImplementation("win32");
  complete("ü.pdf");
  // Too long a path gives no launch arguments, so the third notification has no toast XML.
  complete("x".repeat(1200));
  const [mac, toast, plain] = readNotifications() as [Notification, Notification, Notification];
  // On macOS the launch string follows the first 36 characters of the id and a dot. In the toast
  // XML it is the first quoted value.
  assert.deepEqual(
    [mac.id.slice(36), toast.toastXml.split('"')[1], plain.toastXml],
    [`.${launch}`, launch, ""],
  );
});
