/*
 * Represents downloads as `DownloadItem`s, fed from two sources. Chromium itself transfers what a
 * page starts, writing to the staging folder and reporting through DevTools events, while
 * `downloadUrl` fetches in this process and `receive` writes the file. Both report progress with
 * `advance` and the outcome with `endTransfer`. Both also resume through `restart`, so a page's
 * download continues as a fetch in this process. `stageDownloads` has to be applied to a browser
 * context for its files to be where the items look for them.
 */
import { randomUUID } from "node:crypto";
import { mkdir, open } from "node:fs/promises";
import { basename, join } from "node:path";
import { runSettings } from "../../settings.ts";
import type { Browser } from "../browser/browserProcess.ts";
import { fromBrowserUrl } from "../network/schemes.ts";
import type { WebContents } from "../pages/webContents.ts";
import { DownloadItem } from "./downloadItem.ts";
import type { Session } from "./session.ts";

/** Chromium does not offer to resume after these. */
const UNRESUMABLE_STATUSES: readonly number[] = [401, 403, 404];

const getStagingFolder = () => join(runSettings().appData, "Download staging");

/** Makes Chromium save a browser context's downloads in the staging folder, and report them. */
export function stageDownloads({ devtools }: Browser, browserContextId?: string): void {
  // "allowAndName" names the saved file after the download's guid, so `followPageDownloads` can
  // work out `stagingPath` from the guid alone.
  devtools.sendAndForget("Browser.setDownloadBehavior", {
    behavior: "allowAndName",
    downloadPath: getStagingFolder(),
    eventsEnabled: true,
    browserContextId,
  });
}

/** Creates a `DownloadItem` for each download that a page starts. */
export function followPageDownloads(browser: Browser): void {
  const { devtools, downloads: items } = browser;
  devtools.on("Browser.downloadWillBegin", ({ guid, frameId, url, suggestedFilename }) => {
    const session = browser.sessionOf(frameId);
    const page = browser.pageOf(frameId);
    const address = fromBrowserUrl(url);
    const urlChain = browser.documentRequests.get(frameId) ?? [];
    const item = new DownloadItem(session, {
      contents: page?.contents,
      frame: page?.frames.find(frameId),
      // A `blob:` URL is not requested, so the frame's last request was for something else.
      urlChain: urlChain.at(-1) === address ? urlChain : [address],
      fileName: suggestedFilename,
      stagingPath: join(getStagingFolder(), guid),
      totalBytes: 0,
      async abort() {
        const { id: browserContextId } = await session.openContext();
        devtools.sendAndForget("Browser.cancelDownload", { guid, browserContextId });
      },
      // Reuses the guid's staging path, but Chromium plays no further part: the URL is fetched
      // again by this process.
      restart: (item) => restart(session, item, join(getStagingFolder(), guid)),
    });
    items.set(guid, item);
  });
  devtools.on("Browser.downloadProgress", ({ guid, state, receivedBytes, totalBytes }) => {
    const item = items.get(guid);
    // Chromium reports a broken connection as "canceled" too, with no bytes.
    if (state !== "canceled") item?.advance(receivedBytes, totalBytes);
    // The other two states are final, so the code below runs once the transfer has ended, well or
    // badly.
    if (state === "inProgress") return;
    // The session does not close an idle Chromium while this map has entries, so an ended download
    // must leave it.
    items.delete(guid);
    item?.endTransfer(state === "completed" ? "completed" : "broken");
  });
}

function readFileName(address: string, response: Response | undefined): string {
  // Takes the text after `filename=` up to a quote or semicolon: `attachment;
  // filename="report.csv"` gives `report.csv`.
  const given = /filename="?([^";]+)/.exec(response?.headers.get("content-disposition") ?? "")?.[1];
  const url = new URL(address);
  // `basename` drops folders, so `a/b.txt` becomes `b.txt`. A `data:` URL without a given name, or
  // a path of just "/", leaves an empty string and falls back to "download".
  return basename(given ?? (url.protocol === "data:" ? "" : url.pathname)) || "download";
}

/** Implements `downloadURL`. The main process makes the request, with the session's cookies and hooks. */
export function downloadUrl(session: Session, address: string, contents?: WebContents): void {
  const url = URL.parse(address);
  // An address that does not parse is ignored without an error or an item. The transfer is not
  // awaited; its outcome is reported through the item.
  if (url) void transfer(session, url, contents);
}

async function transfer(session: Session, url: URL, contents: WebContents | undefined): Promise<void> {
  const aborter = new AbortController();
  const { signal } = aborter;
  const urlChain = [url.href];
  // Fills `urlChain` while the request runs, so the chain's last entry is the final address only
  // after the response has been awaited.
  const onRedirect = (_status: number, _method: string, next: string) => urlChain.push(next);
  const request = url.protocol === "data:" ? fetch(url) : session.fetch(url.href, { signal, onRedirect });
  // A failed request still produces an item: `receive` gets no response and ends it as "broken".
  const response = await request.catch(() => undefined);
  const stagingPath = join(getStagingFolder(), randomUUID());
  // The page may have been closed during the request.
  const source = contents?.isDestroyed() ? undefined : contents;
  const item = new DownloadItem(session, {
    contents: source,
    frame: source?.mainFrame,
    urlChain,
    fileName: readFileName(urlChain.at(-1)!, response),
    stagingPath,
    totalBytes: Number(response?.headers.get("content-length") ?? 0),
    abort: () => aborter.abort(),
    restart: (item) => restart(session, item, stagingPath),
  });
  await receive(item, stagingPath, response);
}

/**
 * Returns the new attempt's abort function at once, while the request is still under way. It needs
 * its own controller because an aborted one cannot be used again. The fetch asks for the whole
 * file, not for the missing rest.
 */
function restart(session: Session, item: DownloadItem, stagingPath: string): () => void {
  const aborter = new AbortController();
  const request = session.fetch(item.getURL(), { signal: aborter.signal }).catch(() => undefined);
  void request.then((response) => receive(item, stagingPath, response));
  return () => aborter.abort();
}

async function receive(item: DownloadItem, stagingPath: string, response?: Response): Promise<void> {
  // Checked ahead of the general failure below, which would end a 404 as "broken" instead of
  // "refused". A 500 does end as "broken".
  if (response && UNRESUMABLE_STATUSES.includes(response.status)) return item.endTransfer("refused");
  try {
    if (!response?.ok) throw new Error("The request failed");
    await mkdir(getStagingFolder(), { recursive: true });
    // "w" discards what an earlier attempt wrote. `await using` closes the file when the `try`
    // block is left, so it is closed before "completed" is reported, and a failure to close counts
    // as "broken".
    await using file = await open(stagingPath, "w");
    let receivedBytes = 0;
    // A response without a body leaves an empty file and still completes.
    for await (const chunk of response.body ?? []) {
      await file.appendFile(chunk);
      receivedBytes += chunk.length;
      item.advance(receivedBytes);
    }
  } catch {
    return item.endTransfer("broken");
  }
  item.endTransfer("completed");
}
