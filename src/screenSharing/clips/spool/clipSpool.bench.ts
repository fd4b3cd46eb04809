/*
 * Measures what the clip spool costs compared with appending the same chunks to a plain file. A
 * worker posts each chunk, and the main thread hands it to the spool's append handler or to
 * `appendFile`. The first comparison times single chunks, the second looks for the longest turn of
 * the event loop while a whole clip is saved. Everything is written to a temporary profile, which
 * is deleted only after the worker has stopped and the spool has closed its clips.
 */
import { EventEmitter, once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { appendFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { Worker } from "node:worker_threads";
import { app, type WebContents } from "electron";
import { measureMedians } from "../../../../tests/support/medians.ts";
import { installMainRuntime } from "../../../platform/mainRuntime.ts";
import { HOME_TAB_ID } from "../../../servers/server.shared.ts";
import { registerPage } from "../../../workspaceContents/workspaceContents.ts";
import { createClipSpool } from "./clipSpool.ts";

const CHUNKS = 200;
const CHUNK_BYTES = 1_000_000;
const STALL_ROUNDS = 5;
/**
 * The stall is divided by this, so a longest turn of 8 ms gives a ratio of 0.5, and a ratio above
 * 1 means that one turn took longer than a frame.
 */
const FRAME_MS = 16;
const CLIP = { mimeType: "video/webm", durationMs: 1000, source: "screen" };

/**
 * Stands for the page. Its messages are structured clones, as on Electron's channels, while the stand-in's
 * channels take far longer than the disk.
 */
const SEND_CHUNKS = `
  const { parentPort } = require("node:worker_threads");
  const chunk = require("node:crypto").randomBytes(${CHUNK_BYTES});
  parentPort.on("message", (index) => parentPort.postMessage([index, new Uint8Array(chunk.buffer)]));
`;

type Append = (index: number, bytes: Uint8Array) => Promise<unknown>;

/**
 * Collects the spool's handlers in a map instead of registering them with Electron, so that the
 * benchmark can call them directly with a made-up event.
 */
function startSpool() {
  const channels = new Map<string, (event: object, ...args: unknown[]) => Promise<boolean>>();
  const add = (name: string, handler: never) => void channels.set(name, handler);
  const runtime = { handle: add, on: add };
  installMainRuntime({ channels: runtime as never, listPages: () => [] });
  const spool = createClipSpool();
  spool.setupClipSpool();
  const pages: EventEmitter[] = [];
  /** Returns how the page saves a chunk. */
  const openPage = (id: number): Append => {
    const mainFrame = { processId: id, frameToken: "main" };
    const sender = Object.assign(new EventEmitter(), { id, mainFrame, isDestroyed: () => false });
    pages.push(sender);
    const contents = sender as unknown as WebContents;
    const serverUrl = "https://acme.palvix.test/";
    registerPage({ contents, serverUrl, serverReference: serverUrl, tabId: HOME_TAB_ID });
    const event = { sender, senderFrame: mainFrame };
    return async (index, bytes) => {
      const isSaved = await channels.get("clip-spool:append")!(event, `take-000${id}`, index, bytes, CLIP);
      // A refused chunk has to fail the run, because its time would not be that of a saved chunk.
      if (!isSaved) throw new Error("The clip spool refused a chunk");
    };
  };
  /** Resolves when the spool has written the last headers, which it otherwise does up to 5 s later. */
  const closePages = async () => {
    for (const page of pages) page.emit("destroyed");
    while (spool.hasLiveTake()) await nextTurn();
  };
  return { openPage, closePages };
}

/**
 * Returns the most time that the main thread needs for one turn of its event loop during `run`. Counts CPU
 * time, because on a busy machine the thread also waits for a processor.
 */
async function measureLongestStall(run: () => Promise<unknown>): Promise<number> {
  const readMs = () => {
    const { user, system } = process.threadCpuUsage();
    // The usage is in microseconds: 3000 of user time and 1000 of system time make 4 ms.
    return (user + system) / 1000;
  };
  let longestMs = 0;
  let lastMs = readMs();
  let isRunning = true;
  // Runs once per turn, so the difference between two readings is the cost of one turn. Readings
  // of 10, 12 and 19 ms give a longest turn of 7 ms.
  const watchTurn = () => {
    const nowMs = readMs();
    longestMs = Math.max(longestMs, nowMs - lastMs);
    lastMs = nowMs;
    if (isRunning) setImmediate(watchTurn);
  };
  watchTurn();
  await run();
  isRunning = false;
  return longestMs;
}

export default async function benchClipSpool() {
  const profile = mkdtempSync(join(tmpdir(), "zorbel-bench-"));
  app.setPath("userData", profile);
  const page = new Worker(SEND_CHUNKS, { eval: true });
  const { openPage, closePages } = startSpool();
  const openPlainFile = (number: number): Append => {
    const file = join(profile, `plain-${number}.webm`);
    return (_index, bytes) => appendFile(file, bytes);
  };

  async function sendChunk(append: Append, index: number): Promise<number> {
    page.postMessage(index);
    const [[, bytes]] = await once(page, "message");
    // The clock starts after the chunk has arrived, which keeps the worker and its message out of
    // the result.
    const startedAt = performance.now();
    await append(index, bytes);
    return performance.now() - startedAt;
  }
  async function sendChunks(append: Append): Promise<void> {
    for (let index = 0; index < CHUNKS; index += 1) await sendChunk(append, index);
  }

  const [spool, appendPlainly] = [openPage(0), openPlainFile(0)];
  const [spooledMs, plainMs] = await measureMedians(CHUNKS, [
    (index) => sendChunk(spool, index),
    (index) => sendChunk(appendPlainly, index),
  ]);
  // Each round needs a new page and clip, since its chunks start at index 0 again and the spool
  // refuses a repeated index. Adding 1 avoids page 0, which the first comparison used.
  const [stallMs, plainStallMs] = await measureMedians(STALL_ROUNDS, [
    (round) => measureLongestStall(() => sendChunks(openPage(round + 1))),
    (round) => measureLongestStall(() => sendChunks(openPlainFile(round + 1))),
  ]);
  await page.terminate();
  await closePages();
  rmSync(profile, { recursive: true });
  return [
    {
      name: "clip spool: saving 200 MB in chunks of 1 MB, against plain appends",
      ratio: spooledMs / plainMs,
      detail: `${spooledMs.toFixed(2)} ms per chunk, ${plainMs.toFixed(2)} ms plain`,
    },
    {
      name: "clip spool: the main thread's longest stall meanwhile, against a frame of 16 ms",
      ratio: stallMs / FRAME_MS,
      detail: `${stallMs.toFixed(1)} ms, ${plainStallMs.toFixed(1)} ms with plain appends`,
    },
  ];
}
