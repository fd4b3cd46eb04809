/*
 * Runs a packaged copy of the application against a local service and checks which IPC callers are
 * accepted, how others are answered and what is logged about them. In the copy, hosted pages have
 * the same `desktopIpc` bridge as the root page, so a refusal has to come from the receiving side
 * and not from a missing function. The tests send the request text built by `mount` from the root
 * page, a hosted page and a subframe. The last test quits the application and compares the log
 * with the rejections that the earlier tests caused, so their order matters.
 */
import assert from "node:assert/strict";
import { copyFileSync, cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { fileURLToPath } from "node:url";
import { POPUP_PATH } from "../service/pages/playground/addresses.ts";
import { type Service, startService } from "../service/service.ts";
import { WORKSPACES, workspaceUrl } from "../service/workspaces.ts";
import { MAX_LOG_BYTES } from "../src/logging/rotatingFile.ts";
import { type Application, startApplication } from "./support/application.ts";
import type { Page } from "./support/page.ts";

const folder = mkdtempSync(join(tmpdir(), "zorbel-gate-"));
const appPath = join(folder, "application");
const logPath = join(folder, "data", "Zorbel", "logs", "zorbel-main.log");
/**
 * The log starts at the size limit, one byte per character, so the application's own output has to
 * push this text into the `.1` file, where the last test expects it unchanged.
 */
const previousLog = "x".repeat(MAX_LOG_BYTES);

const serverUrl = workspaceUrl(WORKSPACES[0]!);
// Nobody is signed in, so the page is one that needs no cookie.
const url = new URL(POPUP_PATH, serverUrl).href;
const mountRequest = { serverId: "s", serverUrl, tabId: "t", url, partition: "persist:gate" };

// The tests share one application and run in order. The last one checks the log that the others produced.
let service: Service;
let application: Application;
let window: Page;

/** Copies the built application and gives hosted pages the root page's bridge, to simulate a compromise. */
function createBrokenApplication(): void {
  // The bridge is overwritten in this copy, so `dist` keeps its own file and the copy goes away
  // with the temporary folder.
  cpSync(fileURLToPath(new URL("../dist", import.meta.url)), appPath, { recursive: true });
  copyFileSync(join(appPath, "app/rootWindow.bridge.js"), join(appPath, "app/workspace.bridge.js"));
}

before(async () => {
  createBrokenApplication();
  mkdirSync(join(logPath, ".."), { recursive: true });
  // This has to happen before the application starts, and the path has to lie inside the `appData`
  // folder passed below, or the application would not meet the full file.
  writeFileSync(logPath, previousLog);
  service = await startService();
  application = await startApplication({
    appPath,
    appData: join(folder, "data"),
    packaged: true,
    network: service.network,
    fixtures: ["callFromOtherFrames"],
  });
  window = await application.page("zorbel-app://app/index.html");
});

after(async () => {
  // If `before` failed part-way, either variable may still be undefined; the optional calls let
  // the folder be removed even then.
  await application?.[Symbol.asyncDispose]();
  await service?.stop();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Returns source text for a page to evaluate, not a call. The request is embedded as JSON, which
 * is also a valid object literal.
 */
const mount = (request: object = mountRequest) =>
  `desktopIpc.invoke("wcv/mount", ${JSON.stringify(request)})`;

test("wcv/mount is accepted from the root page and always rejected from a hosted page", async () => {
  const { webContentsId } = await window.evaluate<{ webContentsId: number }>(mount());
  const workspace = await application.page({ id: webContentsId });
  await workspace.waitFor("typeof desktopIpc === 'object'");
  // The empty request has no valid arguments either. That it gets the same message shows that the
  // sender is checked before the arguments.
  for (const request of [mountRequest, {}]) {
    await assert.rejects(workspace.evaluate(mount(request)), /IPC request not permitted: wcv\/mount/);
  }
});

test("a call with an unknown field is rejected", async () => {
  // A single extra field on an otherwise accepted request is enough for a refusal. Its value also
  // serves as a marker: the last test searches the log for it.
  await assert.rejects(
    window.evaluate(mount({ ...mountRequest, refreshToken: "s3cret" })),
    /Invalid IPC arguments: wcv\/mount/,
  );
});

test("a call is rejected if its page navigates while the sender is being authorised", async () => {
  // The request and the reload share one script, so the page leaves while its request is pending.
  // `void` keeps `evaluate` from waiting for a reply that the reload would cut off, and the
  // outcome is therefore read from the application's output.
  await window.evaluate(`void desktopIpc.invoke("wcv/preconnect", { serverId: "s" }); location.reload()`);
  await application.waitForOutput(
    /\[ipc\] Rejected wcv\/preconnect; IPC request frame changed during authorization/,
  );
});

test("a call from a subframe of the root page is rejected", async () => {
  // The previous test reloaded this page, so its document has to be complete before an element is
  // added to the body.
  await window.waitFor("document.readyState === 'complete'");
  await window.evaluate("void document.body.append(document.createElement('iframe'))");
  // The same request succeeded in the first test; what differs now is the iframe in the page.
  await assert.rejects(window.evaluate(mount()), /IPC request not permitted from subframe: wcv\/mount/);
});

test("neither the root page nor a hidden hosted page has any permission", async () => {
  // The hosted page is the one that the first test mounted, found here by its host.
  for (const page of [window, await application.page(new URL(url).host)]) {
    for (const name of ["clipboard-write", "clipboard-read", "microphone"]) {
      const query = `navigator.permissions.query({ name: "${name}" }).then(({ state }) => state)`;
      assert.equal(await page.evaluate(query), "denied", name);
    }
  }
});

test("each kind of rejection is logged once, without its payload, and a full log file is rotated", async () => {
  // The plain page never confirms that it has no unsaved work, so quitting would ask the user.
  await application.automation.pages.close((await application.page(url)).id);
  await application.quit();
  const log = readFileSync(logPath, "utf8");
  // Four mount requests were refused: two from the hosted page, one with an unknown field and one
  // from the subframe. The first two share a message and give one line, so three remain. The
  // filter also drops the line about `wcv/preconnect`.
  const lines = log.split("\n").filter((line) => line.includes("wcv/mount"));
  assert.deepEqual(
    lines.map((line) => JSON.parse(line).args),
    [
      ["[ipc] Rejected wcv/mount; IPC request not permitted"],
      ["[ipc] Rejected invalid arguments for wcv/mount; paths=0"],
      ["[ipc] Rejected wcv/mount; IPC request not permitted from subframe"],
    ],
  );
  assert.ok(!log.includes("s3cret"));
  assert.equal(readFileSync(`${logPath}.1`, "utf8"), previousLog);
});
