/*
 * Checks how the application stores a workspace's shell on disk and opens it while the service
 * cannot be reached. One service and one application are created up front, and the tests must run
 * in their order: the build "first" is stored, tampered builds are refused, storing "second" is
 * cut short by a kill, and "second" finally takes over. Faults injected at the service hold or
 * break chosen requests, so that each test meets the application at a known moment.
 */
import assert from "node:assert/strict";
import { globSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { after, test } from "node:test";
import { FOREIGN_HOST, FOREIGN_ORIGIN } from "../service/pages/playground/addresses.ts";
import { startService } from "../service/service.ts";
import type { ShellManifest } from "../service/shell/shellBuild.ts";
import { MARA } from "../service/users.ts";
import { WORKSPACE_SERVERS } from "../service/workspaces.ts";
import { MS_PER_DAY } from "../src/lang/time.shared.ts";
import { DEVELOPMENT_ROOT } from "../src/palvixProtocol/serviceHostNames.shared.ts";
import { startSignedIn } from "./support/signedIn.ts";

// The tests share one profile: each continues from the state that the previous one leaves.
const service = await startService();
after(() => service.stop());
await service.shell.publish("first");
/**
 * Has to be in place before the application starts, or the first warm could finish before the
 * meeting begins.
 */
const resumeWarm = service.injectFault({ path: "/version.json" }, { kind: "stall" });

const WORKSPACE = WORKSPACE_SERVERS[0]!;
const WARM_AT_ONCE = [
  "8000:50:ShellStoreWarmer.schedule",
  "10000:50:waitUntilQuiet",
  // The first warm waits for "/version.json" until the test has joined a meeting.
  "15000:120000:fetchJson",
];
const application = await startSignedIn({ service, users: [MARA], delays: WARM_AT_ONCE }, [WORKSPACE]);
const cache = join(application.appData, "profile", "zorbel-shell", "v1");
/**
 * Set by the test that breaks the version probes and called by a later one, because that fault has
 * to outlast the test that injects it.
 */
let restoreProbes = () => {};
const listBuilds = () => readdirSync(join(cache, "builds")).sort();

/** Waits until the shell's document, script, stylesheet and image have all loaded. Returns its build id. */
async function waitForShell(): Promise<string> {
  const page = await application.page(WORKSPACE.url);
  // A stylesheet counts once it has rules, and an image once it has a width. The build id is the
  // last operand, so it becomes the result when everything before it is truthy.
  return page.waitFor(`document.documentElement.dataset.zorbelAppRendered
    && document.styleSheets[0].cssRules.length && document.images[0].naturalWidth
    && document.querySelector("meta[name=zorbel-build-id]")?.content`);
}

test("visiting a workspace stores its shell after a call, without any cookie or signed-in content", async () => {
  const page = await application.page(WORKSPACE.url);
  await page.click("a", { text: /^Meetings/ });
  await page.click("button", { text: "Join meeting" });
  // Reports get no reply. This later call ensures that the main process has received them.
  await page.evaluate("Zorbel.setClipUnsavedState(false)");
  // Releasing the stalled request during the meeting makes the warm run into the call. The pause
  // must be logged before the meeting is left, and the warm completes after that.
  resumeWarm();
  await application.waitForOutput(/warm paused during a call/);
  await page.click("button", { text: "Leave meeting" });
  await application.waitForOutput(/warmed a shell build/);
  const downloads = service.requests.filter(({ url }) =>
    /version\.json|precache|__static|\/start$/.test(url),
  );
  // Ensures that the shell was really downloaded, since the cookie check below would also pass on
  // an empty list.
  assert.ok(downloads.some(({ url }) => url.endsWith(".br")));
  assert.deepEqual(
    downloads.filter(({ headers }) => headers.cookie),
    [],
  );
  const files = globSync("**", { cwd: cache }).map((name) => join(cache, name));
  const stored = files.filter((file) => statSync(file).isFile()).map((file) => readFileSync(file, "utf8"));
  assert.doesNotMatch(stored.join("\n"), new RegExp(`${MARA.name}|${WORKSPACE.subdomain}|cookie`, "i"));
});

const hostileManifests: {
  readonly name: string;
  readonly tamper: (manifest: ShellManifest) => ShellManifest;
  readonly log: RegExp;
  readonly storedAssets: number;
}[] = [
  {
    name: "an asset outside the cache",
    // Two of the four ".." undo "_next/static", and the other two lead two folders above the one
    // that the path is joined to. The manifest is refused as a whole, so no asset is stored.
    tamper: ({ assets, ...manifest }) => ({
      ...manifest,
      assets: assets.with(0, "/_next/static/../../../../escaped.js"),
    }),
    log: /rejected an invalid shell manifest/,
    storedAssets: 0,
  },
  {
    name: "a pack past the end of its tier and an asset longer than listed",
    // The asset at index 2 is listed with a size of 9, less than what arrives. Two assets are
    // expected on disk, but the build must not be adopted.
    tamper: ({ sizes, packs, ...manifest }) => ({
      ...manifest,
      sizes: sizes.with(2, 9),
      packs: { shell: packs.shell.map((pack) => ({ ...pack, count: 3 })) },
    }),
    log: /asset is longer than the manifest says/,
    storedAssets: 2,
  },
];

for (const { name, tamper, log, storedAssets } of hostileManifests) {
  test(`a hostile build with ${name} is not adopted`, async () => {
    await application.quit();
    await service.shell.publish("hostile", tamper);
    await application.restart();
    await application.waitForOutput(log);
    assert.equal(globSync("builds/hostile*/files/*", { cwd: cache }).length, storedAssets);
    // Searches the whole application data folder, because a path that escapes would land outside
    // the cache.
    assert.deepEqual(globSync("**/*escaped*", { cwd: application.appData }), []);
  });
}

test("after a kill during the next warm, the former shell opens while the service is off", async () => {
  await application.quit();
  await service.shell.publish("second");
  // Holds back the last document of the warm, so that the kill finds "second" incomplete.
  const resume = service.injectFault({ path: "/__static/__static" }, { kind: "stall" });
  // Requests before this index belong to earlier runs and must not satisfy the wait below.
  const earlier = service.requests.length;
  await application.restart();
  await application.waitFor("the warm to reach its last document", () =>
    service.requests.slice(earlier).some(({ url }) => url.endsWith("/__static/__static")),
  );
  await application.kill();
  // Comes after the kill, since an earlier release could let the warm complete.
  resume();

  // Stays active after this test. The service itself returns in the finally block, but requests
  // for its version keep failing until restoreProbes is called.
  restoreProbes = service.injectFault({ path: "/version.json" }, { kind: "reset" });
  const restoreService = await service.goOffline();
  try {
    await application.restart();
    await application.waitForOutput(/probe-failed/);
    // The interrupted "second" must not be chosen, although it was published last.
    assert.equal(await waitForShell(), "first");
    const window = await application.page("index.html");
    await window.waitFor(`!document.querySelector(".notice")`);
  } finally {
    await restoreService();
  }
});

test("a document that the cache passes on has the workspace's cookies, and shows its redirects", async () => {
  service.injectFault({ path: "/connect", times: 1 }, { kind: "redirect", to: "/inbox?code=1" });
  const page = await application.page(WORKSPACE.url);
  const [url, text] = await page.evaluate<string[]>(`fetch("/connect", { headers: { accept: "text/html" } })
    .then(async (response) => [response.url, await response.text()])`);
  assert.equal(url, `${WORKSPACE.url}inbox?code=1`);
  assert.match(text!, new RegExp(MARA.name));
});

test("an embedded frame of another site cannot read the workspace through the cache", async () => {
  const inbox = `${WORKSPACE.url}inbox?code=1`;
  const detour = `${FOREIGN_ORIGIN}/detour`;
  // Begins at the frame's own origin and reaches the workspace through a redirect, so a check of
  // the first address alone would not stop it.
  service.injectFault({ host: FOREIGN_HOST, path: "/detour" }, { kind: "redirect", to: inbox });
  // The second argument of then turns a failed fetch into its error text, so Promise.all resolves
  // with three strings in the order of the addresses.
  const script = `const read = (url) => fetch(url, { credentials: "include" }).then((answer) => answer.text(), String);
    Promise.all(["/", "${inbox}", "${detour}"].map(read)).then((texts) => parent.postMessage(texts, "*"))`;
  const body = `<script>${script}</script>`;
  service.injectFault({ host: FOREIGN_HOST, path: "/reader" }, { kind: "respond", status: 200, body });
  const page = await application.page(WORKSPACE.url);
  const [own, ...others] = await page.evaluate<string[]>(`new Promise((resolve) => {
    addEventListener("message", ({ data }) => Array.isArray(data) && resolve(data));
    document.body.append(Object.assign(document.createElement("iframe"), { src: "${FOREIGN_ORIGIN}/reader" }));
  })`);
  // The frame can read its own site, which shows that the script ran and that the other two
  // failures are refusals.
  assert.match(own!, /Somewhere else/);
  assert.deepEqual(others, Array(2).fill("TypeError: Failed to fetch"));
});

test("once the service is back, the workspace loads from it and the new build replaces the old", async () => {
  restoreProbes();
  await application.waitForOutput(/origin-reachable/);
  await (await application.page(WORKSPACE.url)).waitFor(`document.querySelector(".side")`);
  // Holds when a single build folder is left, so the wait covers the removal of the others too.
  await application.waitFor("the old build to be removed", () => listBuilds().join() === "second");
});

test("the shell opens when the OS is offline, but not after 30 days without the service", async () => {
  await application.quit();
  await application.restart({ prepare: [["network", "setOnline", false]] });
  await application.waitForOutput(/os-offline/);
  assert.equal(await waitForShell(), "second");

  await application.quit();
  const file = join(cache, "groups", DEVELOPMENT_ROOT, "current.json");
  const current = JSON.parse(readFileSync(file, "utf8"));
  // Exactly 30 days back when written, so the age is already past the limit when the application
  // reads it. The file is edited while the application is stopped.
  writeFileSync(file, JSON.stringify({ ...current, verifiedAt: Date.now() - 30 * MS_PER_DAY }));
  await application.restart();
  const window = await application.page("index.html");
  await window.waitFor(`document.body.innerText.includes("Can’t reach the workspace")`);
});
