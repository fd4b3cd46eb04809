/*
 * Runs real downloads from a local server through one partition's session and checks the
 * `DownloadItem` that comes with 'will-download'. The tests in the loop run once per starter, so
 * downloads begun by a page and by the main process are held to the same behaviour. They share one
 * page, one server, `saveDialog` and `isMended`, so they must run one after another. `download`
 * puts a fresh promise in `saveDialog` before it starts anything, and the test then answers that
 * dialog or cancels the item.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { after, before, describe, test } from "node:test";
import { runSettings } from "../../settings.ts";
import { connectApplication } from "../applicationHooks.ts";
import { stopBrowsers } from "../browser/browser.ts";
import { openPage, serve, type TestServer } from "../fixture.ts";
import type { WebContents } from "../pages/webContents.ts";
import type { DownloadItem } from "./downloadItem.ts";
import { session } from "./session.ts";

const attachment = (name: string) => ({ "content-disposition": `attachment; filename="${name}"` });

const own = session.fromPartition("downloading");
let server: TestServer;
let page: WebContents;
/** True while "/broken" sends the whole file. */
let isMended = false;
let saveDialog: PromiseWithResolvers<string | undefined>;

before(async () => {
  server = await serve({
    "/": "<title>Files</title>",
    "/report": (_request, response) => response.writeHead(200, attachment("report.csv")).end("a,b"),
    "/moved": (_request, response) => response.writeHead(302, { location: "/report" }).end(),
    "/broken": (_request, response) => {
      // Announces 100,000 bytes. Until mended, it sends 5,000 and drops the connection 50 ms after
      // that write, so the client sees a transfer that began and then broke.
      response.writeHead(200, { ...attachment("big.zip"), "content-length": 100_000 });
      if (isMended) response.end(Buffer.alloc(100_000));
      else response.write(Buffer.alloc(5000), () => setTimeout(() => response.destroy(), 50));
    },
  });
  // Reads `saveDialog` at the time of the call, so the promise must be in place before a download
  // starts.
  connectApplication({ chooseSavePath: () => saveDialog.promise });
  page = openPage({ session: own as never });
  await page.loadURL(`${server.origin}/`);
});

after(async () => {
  page.close();
  server.close();
  await stopBrowsers();
});

/** Each with the URLs that come before the download's own in `getURLChain`. */
const STARTERS = {
  "a script's navigation": {
    start: (url: string) => page.executeJavaScript(`void (location.href = "${url}")`),
    sources: ["/"],
  },
  "a link": {
    start: (url: string) =>
      page.executeJavaScript(`void Object.assign(document.createElement("a"), { href: "${url}" }).click()`),
    sources: [],
  },
  downloadURL: { start: (url: string) => own.downloadURL(url), sources: [] },
};

for (const [name, { start, sources }] of Object.entries(STARTERS)) {
  describe(`a download started by ${name}`, () => {
    // The starter's name keeps the three runs apart. Within a run the last test saves "a,b" over
    // the 100,000 bytes of the test before it, so saving has to replace an existing file.
    const savePath = join(runSettings().appData, name, "saved");

    async function download(path: string): Promise<DownloadItem> {
      saveDialog = Promise.withResolvers();
      // Listens before starting, since `once` misses events emitted earlier. The event's arguments
      // are the event object and the item, hence index 1.
      const started = once(own, "will-download");
      await start(server.origin + path);
      return (await started)[1];
    }

    test("is cancelled with its save dialog", async () => {
      const item = await download("/report");
      // The transfer does not wait for the dialog.
      while (item.getReceivedBytes() === 0) await once(item, "updated");
      saveDialog.resolve(undefined);
      assert.equal((await once(item, "done"))[1], "cancelled");
      // The 3 bytes of "a,b" stay counted after the cancellation, while the save path remains
      // empty.
      assert.deepEqual([item.getReceivedBytes(), item.getSavePath()], [3, ""]);
    });

    test("knows the URLs that led to it", async () => {
      const item = await download("/moved");
      // For the script's navigation this gives "/", "/moved" and "/report"; the other starters
      // have no "/" in front.
      const expected = [...sources, "/moved", "/report"].map((path) => server.origin + path);
      assert.deepEqual([item.getURLChain(), item.getURL()], [expected, expected.at(-1)]);
      item.cancel();
    });

    test("stays interrupted, without 'done', after its connection breaks, until it is resumed", async () => {
      const item = await download("/broken");
      const onDone = () => assert.fail("'done' was emitted");
      item.on("done", onDone);
      saveDialog.resolve(savePath);
      await once(item, "updated");
      assert.ok(existsSync(savePath));
      while (item.getState() === "progressing") await once(item, "updated");
      assert.equal(item.getState(), "interrupted");
      assert.ok(!existsSync(savePath));
      // The resumed download is expected to emit 'done', which this listener would turn into a
      // failure.
      item.off("done", onDone);
      isMended = true;
      item.resume();
      assert.equal((await once(item, "done"))[1], "completed");
      assert.equal(readFileSync(savePath).length, 100_000);
      // The next starter's run needs the connection to break again.
      isMended = false;
    });

    test("is saved where the dialog says, whatever a late `setSavePath` says", async () => {
      const item = await download("/report");
      // The item arrives through a promise, so the synchronous 'will-download' listeners have
      // already returned by now.
      item.setSavePath(`${savePath}-late`);
      assert.deepEqual([item.getFilename(), item.getSavePath()], ["report.csv", ""]);
      saveDialog.resolve(savePath);
      assert.equal((await once(item, "done"))[1], "completed");
      assert.equal(readFileSync(savePath, "utf8"), "a,b");
    });
  });
}

test("an `<a download>` link emits no 'will-navigate', even after an earlier download", async () => {
  // If the event were emitted, this would stop the navigation and no download would begin. The
  // listener stays on the shared page, so tests that navigate it have to come earlier.
  page.on("will-navigate", (event) => event.preventDefault());
  const started = once(own, "will-download");
  await page.executeJavaScript(
    `Object.assign(document.createElement("a"), { href: "/", download: "page.html" }).click()`,
  );
  assert.equal((await started)[1].getFilename(), "page.html");
});
