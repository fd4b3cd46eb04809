/*
 * Runs warms against published test builds and checks what reaches the disk, what is served and
 * which paths are requested. A typical test publishes a build, replaces some answers to provoke a
 * failure, warms, and reads back through a new store, so that only what was saved counts.
 * `takePaths` also clears the recorded paths, so calling it before a warm limits the next check to
 * that warm. Time is mocked, and tests move it to reach expiry and scheduling limits.
 */
import assert from "node:assert/strict";
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import { MS_PER_DAY, MS_PER_MINUTE } from "../../lang/time.shared.ts";
import { PRODUCTION_ROOT } from "../../palvixProtocol/serviceHostNames.shared.ts";
import {
  answerDocument,
  answerPack,
  assetKey,
  createTestShellCache,
  GROUP,
  PACK,
  PACK_CONTENT,
} from "../../testing/testShellCache.ts";
import { ShellStore } from "./shellStore.ts";

type TestCache = ReturnType<typeof createTestShellCache>;

/**
 * Asserts the outcome here, so that a failed first warm is not mistaken for the effect a test is
 * after.
 */
async function createWarmCache(t: TestContext): Promise<TestCache> {
  const cache = createTestShellCache(t);
  cache.publish("one");
  assert.equal(await cache.warm(), "warmed");
  return cache;
}

/** Reads with a new store, as the next start would. */
async function readServed({ volume }: TestCache, key = assetKey(4)) {
  const store = new ShellStore(volume);
  // `/chats/7` is never downloaded under that path; the lookup has to map it to a stored pattern.
  const found = [await store.lookupAsset(GROUP, key), await store.lookupDocument(GROUP, "/chats/7")];
  const [asset, document] = found.map((entry) => entry && readFileSync(entry.file, "utf8"));
  // Test documents carry their build id in a `content` attribute, which tells whose document was
  // served. It is undefined if there was none.
  return { asset, buildId: document && /content='(\w+)'/.exec(document)?.[1] };
}

/**
 * Delivers another 1 MiB at each pull and never closes, so only a limit on the reading side ends
 * the download. `start` lets valid content come first.
 */
const createEndlessBody = (start = "") =>
  new ReadableStream({
    start: (stream) => stream.enqueue(Buffer.from(start)),
    pull: (stream) => stream.enqueue(new Uint8Array(1024 * 1024)),
  });

test("a warm downloads the warm tiers and the documents, paced and without credentials", async (t) => {
  const cache = await createWarmCache(t);
  for (const { init } of cache.requests)
    assert.deepEqual([init?.credentials, init?.redirect], ["omit", "error"]);
  const starts = cache.requests.slice(2).map(({ at }) => at);
  // `slice(1)` shifts the list by one, so `starts[index]` is the request before `at`.
  assert.ok(starts.slice(1).every((at, index) => at - starts[index]! >= 50));
  // The pack brings assets 0 to 4, which leaves only asset 5 to be requested alone before the two
  // documents.
  assert.deepEqual(cache.takePaths().slice(2), [PACK, assetKey(5), "/start", "/chats/__static"]);
  assert.deepEqual(await readServed(cache), { asset: "js 4", buildId: "one" });
  assert.equal((await readServed(cache, assetKey(6))).asset, undefined);
});

test("documents expire 30 days after the origin last named their build, and assets never", async (t) => {
  const cache = await createWarmCache(t);
  const { verifiedAt } = (await cache.store.loadCurrent(GROUP))!;
  // Exactly at the limit, which already counts as expired.
  t.mock.timers.setTime(verifiedAt + 30 * MS_PER_DAY);
  assert.deepEqual(await readServed(cache), { asset: "js 4", buildId: undefined });
  cache.takePaths();
  assert.equal(await cache.warm(), "current");
  // The build id is unchanged, so asking for the version is enough to renew `verifiedAt`, and
  // nothing is downloaded again.
  assert.deepEqual(cache.takePaths(), ["/version.json"]);
  assert.equal((await readServed(cache)).buildId, "one");
});

test("another group adopts a complete build, which stays until no group serves it", async (t) => {
  const cache = await createWarmCache(t);
  assert.equal(await cache.warm({ group: PRODUCTION_ROOT }), "adopted");
  cache.publish("two");
  await cache.warm();
  // The production group still serves `one`, so pruning after the first group's move to `two` has
  // to keep both.
  assert.deepEqual(readdirSync(cache.store.buildsDirectory()), ["one", "two"]);
  await cache.warm({ group: PRODUCTION_ROOT });
  assert.deepEqual(readdirSync(cache.store.buildsDirectory()), ["two"]);
  assert.deepEqual(readdirSync(join(cache.store.groupDirectory(GROUP), "docs")), ["two"]);
});

test("a faulty or hostile build leaves the former one serving, and writes nothing oversized", async (t) => {
  const answering = (path: string, answer: () => Response) => (cache: TestCache) =>
    void cache.answers.set(path, answer);
  // Gives seven assets 4 bytes each and replaces one size. Index 5 is fetched alone and index 0
  // comes in the pack, so the two oversized cases cover both ways of loading.
  const sizing = (index: number, size: number) => (cache: TestCache) =>
    cache.publish("two", { sizes: Array(7).fill(4).with(index, size) });
  const cases: Record<string, (cache: TestCache) => void> = {
    "a build id that leaves the folder": (cache) => cache.publish("../../../escaped"),
    "an endless version file": answering("/version.json", () => new Response(createEndlessBody())),
    "an invalid manifest": (cache) => cache.publish("two", { assets: ["/../escaped"] }),
    "an asset above the cap": sizing(5, 64 * 1024 * 1024 + 1),
    "a pack member above the cap": sizing(0, 64 * 1024 * 1024 + 1),
    "an endless asset": answering(assetKey(5), () => new Response(createEndlessBody())),
    "a short asset": answering(assetKey(5), () => new Response("js")),
    "a refused asset": answering(assetKey(5), () => new Response("nope", { status: 403 })),
    "no pinned pattern": (cache) => cache.publish("two", { shells: ["/chats/*"] }),
    "a document of another build": answering("/chats/__static", () => answerDocument("three")),
    "a private document": answering("/start", () => answerDocument("two", { "cache-control": "Private" })),
    "a document that varies by cookie": answering("/start", () =>
      answerDocument("two", { vary: "a, Cookie" }),
    ),
    "an oversized document": answering("/start", () =>
      answerDocument("two", {}, " ".repeat(4 * 1024 * 1024)),
    ),
  };
  for (const [name, spoil] of Object.entries(cases)) {
    await t.test(name, async (t) => {
      const cache = await createWarmCache(t);
      cache.publish("two");
      // Spoiling comes last, so that it has the final say over what `two` answers.
      spoil(cache);
      assert.equal(await cache.warm(), "failed");
      assert.deepEqual(await readServed(cache), { asset: "js 4", buildId: "one" });
      // Stray means outside the store's folder, left over from an interrupted write, or above 1024
      // bytes, which the small regular test files stay below.
      const isStray = ({ name, stats }: ReturnType<TestCache["listFiles"]>[number]) =>
        !name.startsWith(join("cache", "v1")) || name.endsWith(".tmp") || stats.size > 1024;
      assert.deepEqual(cache.listFiles().filter(isStray), []);
    });
  }
});

test("documents beyond 64 MiB in total are not stored", async (t) => {
  const cache = createTestShellCache(t);
  const paths = Array.from({ length: 20 }, (_, index) => `/page-${index}`);
  cache.publish("one", { shells: ["/start", ...paths] });
  // The 100 bytes leave room for the rest of each document. Pages 0 to 15 make sixteen of almost 4
  // MiB, which just fit into 64 MiB; page 16 would be the seventeenth.
  const megabytes = " ".repeat(4 * 1024 * 1024 - 100);
  for (const path of paths) cache.answers.set(path, () => answerDocument("one", {}, megabytes));
  assert.equal(await cache.warm(), "warmed");
  const isStored = async (path: string) => (await cache.store.lookupDocument(GROUP, path)) !== undefined;
  assert.deepEqual(await Promise.all(["/start", "/page-15", "/page-16"].map(isStored)), [true, true, false]);
});

test("a later warm requests documents that failed temporarily, but not those that were refused", async (t) => {
  const cache = createTestShellCache(t);
  cache.publish("one", { shells: ["/start", "/busy", "/lost", "/gone", "/moved"] });
  // Both failures are a `TypeError`, so only the message tells a lost connection, which is worth
  // another try, from a refused redirect.
  const fail = (message: string) => () => {
    throw new TypeError(message);
  };
  cache.answers.set("/busy", () => new Response(null, { status: 429 }));
  cache.answers.set("/lost", fail("net::ERR_CONNECTION_RESET"));
  cache.answers.set("/moved", fail("Attempted to redirect, but redirect policy was 'error'"));
  assert.equal(await cache.warm(), "warmed");
  cache.answers.set("/busy", () => answerDocument("one"));
  cache.takePaths();
  assert.equal(await cache.warm(), "current");
  assert.deepEqual(cache.takePaths(), ["/version.json", "/busy", "/lost"]);
  // A new store sees the document only if the index was written to disk again, not just changed in
  // memory.
  assert.ok(await new ShellStore(cache.volume).lookupDocument(GROUP, "/busy"));
  assert.equal(await cache.warm(), "current");
  assert.deepEqual(cache.takePaths(), ["/version.json", "/lost"]);
});

test("a faulty pack is skipped, and only its unwritten members are fetched alone", async (t) => {
  // Lists the assets that must be requested alone after each bad pack. At 4 bytes a member, the 14
  // bytes of `short` hold members 0 to 2 whole and half of member 3, so 3 and 4 join asset 5. The
  // endless pack delivers all its members before the filler.
  const cases: Record<string, [answer: () => Response, alone: number[]]> = {
    endless: [() => answerPack(createEndlessBody(PACK_CONTENT)), [5]],
    short: [() => answerPack(PACK_CONTENT.slice(0, 14)), [3, 4, 5]],
    "not encoded": [() => new Response(PACK_CONTENT), [0, 1, 2, 3, 4, 5]],
  };
  for (const [name, [answer, alone]] of Object.entries(cases)) {
    await t.test(name, async (t) => {
      const cache = createTestShellCache(t);
      cache.publish("one");
      cache.answers.set(PACK, answer);
      assert.equal(await cache.warm(), "warmed");
      assert.ok(cache.log.includes("warn: pack skipped, files will load alone"));
      // Cuts off the three requests up to the pack and the two documents at the end.
      assert.deepEqual(cache.takePaths().slice(3, -2), alone.map(assetKey));
      assert.equal((await readServed(cache)).asset, "js 4");
    });
  }
});

test("an interrupted download is resumed, without a pack of which little is missing", async (t) => {
  const cache = createTestShellCache(t);
  const files = [0, 1, 2, 3, 4].map((index) => cache.store.partialAssetFile("one", assetKey(index)));
  mkdirSync(dirname(files[0]!), { recursive: true });
  // Assets 0 to 3 are whole and asset 4 is empty, so the pack would bring just one missing file,
  // and that one is fetched alone.
  for (const [index, file] of files.entries()) writeFileSync(file, index === 4 ? "" : `js ${index}`);
  writeFileSync(join(dirname(files[0]!), ".0123456789abcdef.tmp"), "j");
  cache.publish("one");
  await cache.warm();
  assert.deepEqual(cache.takePaths().slice(2, -2), [assetKey(4), assetKey(5)]);
  // Six assets and no seventh entry: `completeBuild` has removed the temporary file.
  assert.equal(readdirSync(dirname(cache.store.assetFile("one", assetKey(0)))).length, 6);
});

test("nothing is written for a build that the disk has no room for", async (t) => {
  const cache = createTestShellCache(t);
  // Seven files of 1 PiB each.
  cache.publish("one", { sizes: Array(7).fill(2 ** 50) });
  assert.equal(await cache.warm(), "skipped");
  assert.deepEqual(cache.listFiles(), []);
});

test("a torn file is not served, and a build with a torn manifest is downloaded again", async (t) => {
  const cache = await createWarmCache(t);
  writeFileSync(cache.store.assetFile("one", assetKey(4)), "js");
  assert.deepEqual(await readServed(cache), { asset: undefined, buildId: "one" });
  writeFileSync(join(cache.store.buildDirectory("one"), "manifest.json"), "");
  // The asset lookup comes first and removes the build because of its manifest, so the document
  // lookup finds no complete build any more.
  assert.deepEqual(await readServed(cache), { asset: undefined, buildId: undefined });
  // The cache's own store may still remember the manifest, but the marker is gone with the folder,
  // so the warm downloads instead of reporting `current`.
  assert.equal(await cache.warm(), "warmed");
  assert.deepEqual(await readServed(cache), { asset: "js 4", buildId: "one" });
});

test("a warm waits during a call, and ends without a warning if it is stopped meanwhile", async (t) => {
  const cache = createTestShellCache(t);
  // Turns busy while the path is being answered: that response still arrives, and whatever follows
  // has to wait.
  const startCallAt = (path: string) => {
    const answer = cache.answers.get(path)!;
    cache.answers.set(path, () => {
      cache.machine.isBusy = true;
      return answer();
    });
  };
  // Waits for the log line of the pause, lets another minute pass, and checks that no further path
  // was requested.
  const holdAfter = async (path: string) => {
    const logged = cache.log.length;
    await cache.runUntil(() => cache.log.length > logged);
    const end = Date.now() + MS_PER_MINUTE;
    await cache.runUntil(() => Date.now() > end);
    assert.equal(cache.takePaths().at(-1), path);
  };
  cache.publish("one");
  startCallAt(PACK);
  startCallAt("/start");
  const warming = cache.warmer.warm(cache.target);
  await holdAfter(PACK);
  // The pause holds back writing too: the pack was answered, but its first member is not on disk.
  assert.equal(await cache.store.hasAssetFile("one", assetKey(0), 4), false);
  cache.machine.isBusy = false;
  await holdAfter("/start");
  cache.warmer.stop();
  assert.equal(await cache.finish(warming), "failed");
  assert.deepEqual(cache.log, Array(2).fill("info: warm paused during a call or a capture"));
});

test("ordinary warms are 5 minutes apart, forced ones a minute, and none runs after a stop", async (t) => {
  const { warmer, target, requests } = createTestShellCache(t);
  // Yields to the event loop after the tick, so that a warm started by a timer can send its
  // request before the count is read. No build is published here, and each warm adds one request.
  const countAfter = async (milliseconds: number) => {
    t.mock.timers.tick(milliseconds);
    await new Promise(setImmediate);
    return requests.length;
  };
  warmer.schedule(target);
  // Has no effect, because the group already has a timer.
  warmer.schedule(target);
  assert.deepEqual([await countAfter(7999), await countAfter(1)], [0, 1]);
  warmer.schedule(target, { force: true });
  // The forced warm is postponed until a full minute after the last one, not dropped.
  assert.deepEqual([await countAfter(59_999), await countAfter(1)], [1, 2]);
  await countAfter(4 * MS_PER_MINUTE);
  // Only 4 minutes have passed since the last warm, so this request is dropped and the next minute
  // brings nothing.
  warmer.schedule(target);
  assert.equal(await countAfter(MS_PER_MINUTE), 2);
  // Now exactly 5 minutes have passed, which is enough, and only the idle delay of 8 seconds
  // remains.
  warmer.schedule(target);
  assert.equal(await countAfter(8000), 3);
  warmer.schedule(target, { force: true });
  warmer.stop();
  assert.equal(await countAfter(MS_PER_DAY), 3);
});
