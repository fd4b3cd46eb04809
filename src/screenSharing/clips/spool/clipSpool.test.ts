import assert from "node:assert/strict";
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import fs from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import { BrowserWindow } from "electron";
import { installMainRuntime } from "../../../platform/mainRuntime.ts";
import { registerRootWindow } from "../../../rootWindow/rootWindow.ts";
import { SERVER_TAB_ADDED, SERVERS_LOADED } from "../../../store/actions.shared.ts";
import { internalDispatch, listen } from "../../../store/store.shared.ts";
import { useNewProfile } from "../../../testing/testLaunch.ts";
import { answerMessageBoxes, HERE, loadTabs, TestPage, THERE } from "../../../testing/testPages.ts";
import { createClipSpool } from "./clipSpool.ts";

const [RECOVER, NOT_NOW, DISCARD] = [0, 1, 2];
const GIB = 2 ** 30;
const CLIP = { mimeType: "video/webm;codecs=vp9", durationMs: 300, source: "screen" };

const channels = new Map<string, (event: object, ...args: unknown[]) => unknown>();
/**
 * A second registration replaces the first, so after `restart` the messages of all pages reach the
 * new spool.
 */
const listenOn = (channel: string, listener: never) => void channels.set(channel, listener);
const runtime = { handle: listenOn, on: listenOn, removeHandler: () => {}, removeListener: () => {} };
installMainRuntime({ channels: runtime as never, listPages: () => [] });
registerRootWindow(new BrowserWindow());

/** Replaces a function of "node:fs/promises" until the test ends. */
function mockFiles(t: TestContext, name: "statfs" | "rename" | "readFile" | "rm", replacement: unknown) {
  const mocked = t.mock.method(fs, name, replacement as never).mock;
  // Modules that import these functions by name see a replacement on the default export only after
  // this call. Restoring needs it again for the same reason.
  syncBuiltinESMExports();
  const restore = () => {
    mocked.restore();
    syncBuiltinESMExports();
  };
  t.after(restore);
  // A test can call this to end a failure early. Otherwise it runs when the test ends.
  return restore;
}

/**
 * Makes a function that rejects with an error carrying a `code`, as the file system's own errors
 * do. It stands in for a file function, or is called at once to reject a single call.
 */
const fail = (code: string) => async () => {
  throw Object.assign(new Error(code), { code });
};

/** Starts the spool on an empty profile, and answers its question. */
function start(t: TestContext, answer = NOT_NOW) {
  // `setImmediate` is not mocked, so `nextTurn` still lets real file operations proceed while the
  // clock stands still.
  t.mock.timers.enable({ apis: ["Date", "setTimeout"], now: 1_000_000 });
  const warnings: unknown[] = [];
  t.mock.method(console, "warn", (_scope: string, text: unknown) => warnings.push(text));
  loadTabs();
  // biome-ignore lint/correctness/useHookAtTopLevel: not a React hook
  const folder = join(useNewProfile(t), "clip-spool");
  const questions = answerMessageBoxes(t, () => answer);
  const openedUrls: string[] = [];
  t.after(listen(SERVER_TAB_ADDED, ({ payload }) => openedUrls.push(payload.tabUrl)));
  // The helpers below read this variable when they are called, so those that a test has already
  // destructured use the new spool after `restart`.
  let spool = createClipSpool();
  spool.setupClipSpool();

  const send = (page: TestPage, channel: string, ...args: unknown[]) =>
    channels.get(channel)!({ sender: page, senderFrame: page.mainFrame }, ...args);

  return {
    folder,
    warnings,
    openedUrls,
    readQuestions: () => questions.map(({ message }) => message),
    offerRecovery: () => spool.offerClipSpoolRecovery(),
    hasUnspooledTake: () => spool.hasUnspooledTake(),
    /** Starts anew on the same files, as after a crash of the application. */
    restart() {
      spool = createClipSpool();
      spool.setupClipSpool();
    },
    append(page: TestPage, takeId: string, index: number, chunk: string | Uint8Array, changes = {}) {
      const bytes = typeof chunk === "string" ? Buffer.from(chunk) : chunk;
      return send(page, "clip-spool:append", takeId, index, bytes, { ...CLIP, ...changes });
    },
    async release(page: TestPage, takeId: string) {
      send(page, "clip-spool:release", takeId);
      // The release is not awaited, so this gives its file operations some turns to run. Tests
      // that depend on the deletion also poll the folder.
      for (let turn = 0; turn < 100; turn += 1) await nextTurn();
    },
    /** Returns the id and the content of the next recovered clip. */
    async takeRecovered(page: TestPage) {
      const take = (await send(page, "clip-spool:take-recovered")) as {
        takeId: string;
        bytes: Buffer;
      } | null;
      return take && [take.takeId, take.bytes.toString()];
    },
    takeRecoveredWhole: (page: TestPage) => send(page, "clip-spool:take-recovered"),
    readVideo: (takeId: string) => readFileSync(join(folder, `${takeId}.webm`), "utf8"),
    readHeader: (takeId: string) => JSON.parse(readFileSync(join(folder, `${takeId}.json`), "utf8")),
    // The default header fits the video. An object changes single fields of it, a string is
    // written as it stands, and an empty string leaves the video without a header.
    leave(takeId: string, video: string | Buffer, header: object | string = {}) {
      mkdirSync(folder, { recursive: true });
      writeFileSync(join(folder, `${takeId}.webm`), video);
      const complete = {
        version: 1,
        takeId,
        serverUrl: HERE,
        ...CLIP,
        chunkCount: 1,
        byteLength: video.length,
      };
      const text =
        typeof header === "string" ? header : JSON.stringify({ ...complete, updatedAt: 1, ...header });
      if (text) writeFileSync(join(folder, `${takeId}.json`), text);
    },
  };
}

test("appends a clip's chunks in order, and rewrites its header at most every 5 s", async (t) => {
  const { folder, append, release, readVideo, readHeader } = start(t);
  const page = new TestPage(t);
  assert.deepEqual(
    await Promise.all(
      ["one ", "two ", "three"].map((chunk, index) => append(page, "take-0001", index, chunk)),
    ),
    [true, true, true],
  );
  assert.equal(readVideo("take-0001"), "one two three");
  const header = { version: 1, takeId: "take-0001", serverUrl: HERE, ...CLIP };
  // Describes only the first chunk, "one " with 4 bytes, although all three are in the video by
  // now. The later two fall within the 5 s in which the header is not rewritten.
  const first = { ...header, chunkCount: 1, byteLength: 4, updatedAt: 1_000_000 };
  assert.equal(readFileSync(join(folder, "take-0001.json"), "utf8"), JSON.stringify(first));
  // Windows does not keep these permission bits. Elsewhere the mask removes the file type from the
  // mode, so that only the permissions are compared.
  if (process.platform !== "win32") {
    assert.equal(statSync(folder).mode & 0o777, 0o700);
    for (const name of readdirSync(folder)) assert.equal(statSync(join(folder, name)).mode & 0o777, 0o600);
  }
  t.mock.timers.tick(4999);
  await append(page, "take-0001", 3, "!", { durationMs: 900 });
  assert.equal(readHeader("take-0001").chunkCount, 1);
  t.mock.timers.tick(1);
  while (readHeader("take-0001").chunkCount === 1) await nextTurn();
  // The lengths 4 + 4 + 5 + 1 make 14 bytes. `updatedAt` is the time of the last append, 4999 ms
  // after the start, and not that of the write 1 ms later.
  const last = { durationMs: 900, chunkCount: 4, byteLength: 14, updatedAt: 1_004_999 };
  assert.deepEqual(readHeader("take-0001"), { ...header, ...last });
  await release(page, "take-0001");
  while (readdirSync(folder).length > 0) await nextTurn();
});

test("a refused chunk ends a clip's protection, and quitting waits for it until the page lets go", async (t) => {
  const { append, release, hasUnspooledTake, readVideo } = start(t);
  const page = new TestPage(t);
  const other = new TestPage(t, "other");
  // A clip that starts in the middle is turned away without a trace: the same id can begin at
  // index 0 right after, and nothing counts as unspooled.
  assert.equal(await append(page, "take-0001", 1, "no beginning"), false);
  await append(page, "take-0001", 0, "one");
  assert.equal(await append(other, "take-0001", 1, "of another page"), false);
  assert.equal(hasUnspooledTake(), false);

  // Each entry is sent after a good chunk 0. The expected index is then 1, so 0 repeats, 2 skips,
  // and the last entry has the right index but too many bytes.
  const refused: [string, number, Uint8Array][] = [
    ["repeated", 0, Buffer.from("one")],
    ["skipping", 2, Buffer.from("three")],
    ["too-large", 1, Buffer.alloc(570_425_344)],
  ];
  for (const [takeId, index, chunk] of refused) {
    await append(other, takeId, 0, "one");
    assert.equal(await append(other, takeId, index, chunk), false, takeId);
    // Index 1 would have been correct before the refusal. It is refused now, because a video that
    // lacks a chunk must not grow any further.
    assert.equal(await append(other, takeId, 1, "two"), false, takeId);
    assert.equal(readVideo(takeId), "one");
  }
  // The page still holds three refused clips here, and a further one is turned away even though it
  // starts at index 0.
  assert.equal(await append(other, "a-fourth", 0, "one"), false);
  // The release by `page`, which does not own these clips, comes first in each pass. In the last
  // pass only "a-fourth" is left, so a clip refused from its very first chunk also counts as
  // unspooled until its own page releases it.
  for (const takeId of [...refused.map(([id]) => id), "a-fourth"]) {
    assert.equal(hasUnspooledTake(), true);
    await release(page, takeId);
    await release(other, takeId);
  }
  assert.equal(hasUnspooledTake(), false);
  assert.equal(await append(page, "take-0001", 1, "two"), true);
});

test("a clip is no longer protected once less than 1 GiB of disk space is free", async (t) => {
  const { append, hasUnspooledTake, readVideo, warnings } = start(t);
  const page = new TestPage(t);
  // Swapped during the test. A failed query must not cost the clip its protection, so the first
  // chunk is accepted although the free space is unknown.
  let readSpace: () => Promise<unknown> = fail("EIO");
  mockFiles(t, "statfs", () => readSpace());
  assert.equal(await append(page, "take-0001", 0, "one"), true, "unknown space");
  // 262,144 blocks of 4096 bytes are exactly 1 GiB, which is still enough. One block less, below,
  // is refused, and the two chunks already written stay.
  readSpace = async () => ({ bavail: GIB / 4096, bsize: 4096 });
  assert.equal(await append(page, "take-0001", 1, "two"), true);
  readSpace = async () => ({ bavail: GIB / 4096 - 1, bsize: 4096 });
  assert.equal(await append(page, "take-0001", 2, "three"), false);
  assert.deepEqual(warnings, ["Not enough free disk space to protect this clip"]);
  assert.equal(hasUnspooledTake(), true);
  assert.equal(readVideo("take-0001"), "onetwo");
});

test("a reloaded page's clip is offered, and goes to its workspace until that releases it", async (t) => {
  const { append, release, takeRecovered, readQuestions, openedUrls, folder, offerRecovery } = start(
    t,
    RECOVER,
  );
  const page = new TestPage(t);
  const elsewhere = new TestPage(t, "home", THERE);
  await append(page, "take-0001", 0, "one ");
  // Still being written when the page navigates. It must be accepted all the same, and the
  // recovered content "one two" shows that it got into the clip.
  const pending = append(page, "take-0001", 1, "two");
  await append(elsewhere, "take-0002", 0, "still recording");
  page.navigate();
  assert.equal(await pending, true);
  while (openedUrls.length === 0) await nextTurn();
  // The reload has already caused an offer. This one adds no question, because "take-0001" was
  // offered in this run and "take-0002" is still being recorded.
  await offerRecovery();
  assert.deepEqual(readQuestions(), ["A clip recording wasn’t saved"]);
  assert.deepEqual(openedUrls, [`${HERE}?record=clip`]);

  assert.equal(await takeRecovered(elsewhere), null);
  assert.deepEqual(await takeRecovered(page), ["take-0001", "one two"]);
  // The clip's files are still on disk, but it has left the queue, so the page does not get it
  // twice.
  assert.equal(await takeRecovered(page), null);
  await release(elsewhere, "take-0001");
  assert.ok(existsSync(join(folder, "take-0001.webm")));
  await release(page, "take-0001");
  // Two clips make four files. The two that remain are the header and the video of the clip still
  // being recorded.
  while (readdirSync(folder).length > 2) await nextTurn();
  assert.deepEqual(readdirSync(folder).sort(), ["take-0002.json", "take-0002.webm"]);
});

test("a crashed page's clip is offered when the page has loaded again, a closed page's later", async (t) => {
  const { append, readQuestions, offerRecovery } = start(t);
  const page = new TestPage(t);
  const closed = new TestPage(t, "closed");
  await append(page, "take-0001", 0, "one");
  await append(closed, "take-0002", 0, "one");
  page.emit("render-process-gone", {}, { reason: "crashed" });
  // The crash takes effect some turns later, so this repeats the append until the spool refuses
  // it.
  while (await append(page, "take-0001", 1, "two")) await nextTurn();
  for (let turn = 0; turn < 100; turn += 1) await nextTurn();
  assert.deepEqual(readQuestions(), []);
  page.navigate();
  while (readQuestions().length === 0) await nextTurn();
  closed.emit("destroyed");
  for (let turn = 0; turn < 100; turn += 1) await nextTurn();
  assert.equal(readQuestions().length, 1);
  // An offer made while the closed page's clip still counts as live skips it without a question,
  // hence the repetition.
  while (readQuestions().length === 1) await offerRecovery();
});

test("a crashed page's clip is complete before it is offered, even if the page has loaded again by then", async (t) => {
  const { append, readQuestions } = start(t);
  const page = new TestPage(t);
  await append(page, "take-0001", 0, "one");
  // Not awaited, so the crash and the reload both happen while this chunk is still on its way to
  // the disk.
  const pending = append(page, "take-0001", 1, "two");
  page.emit("render-process-gone", {}, { reason: "crashed" });
  page.navigate();
  while (readQuestions().length === 0) await nextTurn();
  assert.equal(await pending, true);
});

test("Not Now keeps the clips for the next start, and Discard deletes them", async (t) => {
  // The second number counts the files that remain of "take-0001", its video and its header.
  // "take-0002" has an empty video and disappears with either answer, and the 1 added below is for
  // "notes.txt", which the spool must leave alone.
  for (const [answer, kept] of [
    [NOT_NOW, 2],
    [DISCARD, 0],
  ] as const) {
    await t.test(answer === DISCARD ? "Discard" : "Not Now", async (t) => {
      const { leave, offerRecovery, restart, readQuestions, folder } = start(t, answer);
      leave("take-0001", "one");
      leave("take-0002", "", {});
      writeFileSync(join(folder, "notes.txt"), "not a clip");
      // The offers run one after the other. The second finds the clip already offered, so there is
      // a single question.
      await Promise.all([offerRecovery(), offerRecovery()]);
      assert.deepEqual(readQuestions(), ["A clip recording wasn’t saved"]);
      assert.equal(readdirSync(folder).length, kept + 1);
      restart();
      await offerRecovery();
      // A new run forgets which clips it has offered, so a kept clip leads to a second question
      // and a discarded one does not.
      assert.equal(readQuestions().length, kept ? 2 : 1);
    });
  }
});

test("an outdated or missing header is corrected from the video", async (t) => {
  const { leave, offerRecovery, takeRecoveredWhole, readHeader, folder } = start(t, RECOVER);
  leave("lagging-1", Buffer.alloc(900), { byteLength: 600 });
  leave("shorter-1", Buffer.alloc(300), { byteLength: 600 });
  leave("too-long-1", Buffer.alloc(900), { byteLength: 1 });
  leave("no-header-1", Buffer.alloc(9), "");
  // The header names another clip than its file does. It must be ignored, or this clip would pass
  // for "lagging-1".
  leave("misnamed-1", Buffer.alloc(9), { takeId: "lagging-1" });
  leave("replacing-1", Buffer.alloc(9), "");
  // Borrows the other fields from a complete header. The length matches the 9 bytes of the video,
  // so the duration of 77 needs no correction.
  const temporary = { ...readHeader("lagging-1"), takeId: "replacing-1", byteLength: 9, durationMs: 77 };
  writeFileSync(join(folder, "replacing-1.json.tmp"), JSON.stringify(temporary));
  await offerRecovery();

  const page = new TestPage(t);
  const durations: Record<string, number> = {};
  for (;;) {
    const take = (await takeRecoveredWhole(page)) as { takeId: string; durationMs: number } | null;
    if (!take) break;
    durations[take.takeId] = take.durationMs;
  }
  // A video longer than its header says scales the duration: 300 ms * 900 / 600 = 450, and 300 *
  // 900 / 1 = 270,000. A shorter video keeps its 300 ms, and without a usable header the duration
  // is 0. "replacing-1" gets 77 from its temporary header.
  assert.deepEqual(durations, {
    "lagging-1": 450,
    "shorter-1": 300,
    "too-long-1": 270_000,
    "no-header-1": 0,
    "misnamed-1": 0,
    "replacing-1": 77,
  });
});

test("a clip without a header waits until there is a workspace", async (t) => {
  const { leave, offerRecovery, readQuestions, readVideo } = start(t);
  leave("take-0001", "one", "");
  // With no server there is nobody to assign the clip to. It must also not count as offered, or
  // the later offer in the same run would stay silent.
  internalDispatch({ type: SERVERS_LOADED, payload: { servers: [] } });
  await offerRecovery();
  assert.deepEqual(readQuestions(), []);
  assert.equal(readVideo("take-0001"), "one");
  loadTabs();
  await offerRecovery();
  assert.equal(readQuestions().length, 1);
});

test("Recover keeps the clip of a workspace that the user has signed out of for the next start", async (t) => {
  const { leave, offerRecovery, restart, readQuestions, readVideo, openedUrls } = start(t, RECOVER);
  leave("take-0001", "one");
  internalDispatch({ type: SERVERS_LOADED, payload: { servers: [{ url: THERE }] } });
  await offerRecovery();
  // The question was asked, but the clip belongs to a workspace that is not in the list, so no
  // recorder opens and the file stays.
  assert.deepEqual([openedUrls, readVideo("take-0001")], [[], "one"]);
  restart();
  loadTabs();
  await offerRecovery();
  assert.equal(readQuestions().length, 2);
  assert.deepEqual(openedUrls, [`${HERE}?record=clip`]);
});

test("a recovered clip goes only to the account that recorded it", async (t) => {
  const { append, release, offerRecovery, restart, takeRecovered, readVideo, openedUrls } = start(t, RECOVER);
  const [ada, ben] = ["ada", "ben"].map((id) => ({ id, url: HERE, accountUserHash: id }));
  // Both accounts share one address and Ben comes first, so a match by address alone would give
  // him Ada's clip.
  internalDispatch({ type: SERVERS_LOADED, payload: { servers: [ben!, ada!] } });
  const [adasPage, bensPage] = ["ada", "ben"].map((id) => new TestPage(t, "home", id, HERE));
  await append(adasPage!, "take-0001", 0, "one");
  // The old spool regards the clip as live and would not offer it. For the new one it is a
  // leftover.
  restart();
  await offerRecovery();
  assert.deepEqual(openedUrls, [`${HERE}?record=clip`]);
  assert.equal(await takeRecovered(bensPage!), null);
  await release(bensPage!, "take-0001");
  assert.equal(readVideo("take-0001"), "one");
  assert.deepEqual(await takeRecovered(adasPage!), ["take-0001", "one"]);
});

test("a file that cannot be read for now is kept as it is, and does not hold up the others", async (t) => {
  const { leave, offerRecovery, readQuestions, readHeader, takeRecovered } = start(t, RECOVER);
  leave("take-0001", "one", { serverUrl: THERE });
  leave("take-0002", "two", { serverUrl: THERE });
  // Kept from before the mock, so that the replacement can still read the other files.
  const { readFile } = fs;
  const failFor = (name: string) =>
    mockFiles(t, "readFile", (path: string, ...options: []) =>
      path.endsWith(name) ? fail("EIO")() : readFile(path, ...options),
    );
  // The first offer covers only "take-0002". The unreadable header must not be replaced by a
  // guessed one, which the check of its server shows, and the second offer then asks about
  // "take-0001".
  let restore = failFor("take-0001.json");
  await offerRecovery();
  restore();
  assert.equal(readHeader("take-0001").serverUrl, THERE);
  await offerRecovery();
  assert.equal(readQuestions().length, 2);

  const page = new TestPage(t, "home", THERE);
  // "take-0002" was offered first and heads the queue. When its video fails to load, the same
  // request moves on to "take-0001" instead of returning null.
  restore = failFor("take-0002.webm");
  assert.deepEqual(await takeRecovered(page), ["take-0001", "one"]);
  restore();
});

test("a clip whose video cannot be deleted still belongs to its workspace", async (t) => {
  const { append, release, readVideo, readHeader, warnings } = start(t);
  const page = new TestPage(t, "home", THERE);
  await append(page, "take-0001", 0, "one");
  const { rm } = fs;
  // Only the video resists deletion. Its header has to survive too, because it alone records which
  // workspace the clip belongs to.
  mockFiles(t, "rm", (path: string, ...options: []) =>
    path.endsWith(".webm") ? fail("EBUSY")() : rm(path, ...options),
  );
  await release(page, "take-0001");
  while (warnings.length === 0) await nextTurn();
  assert.deepEqual([readVideo("take-0001"), readHeader("take-0001").serverUrl], ["one", THERE]);
});

test("a header that cannot be written does not stop the clip", async (t) => {
  const { append, readVideo, warnings } = start(t);
  mockFiles(t, "rename", fail("EPERM"));
  const appended = append(new TestPage(t), "take-0001", 0, "one");
  // Each pass lets real file operations run and moves the mocked clock on by 100 ms. Awaiting the
  // append before this loop could hang if it depends on a timeout, since nothing else advances the
  // clock.
  while (warnings.length === 0) {
    await nextTurn();
    t.mock.timers.tick(100);
  }
  assert.equal(await appended, true);
  assert.equal(readVideo("take-0001"), "one");
  assert.deepEqual(warnings, ["Could not update a clip header on disk"]);
});
