import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import { controls } from "../../../runtime/shell/controls.ts";
import { freshModules } from "../../testing/freshModules.ts";
import { BrowserWindow } from "../../testing/testElectron.ts";
import { computeLayout } from "./computeLayout.ts";

const STREAMING = { status: "streaming", label: "", startedAt: 0, pausedAt: null, pausedTotalMs: 0 } as const;

async function setUpDock(t: TestContext) {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const load = freshModules(import.meta.url, {
    electron: import.meta.resolve("../../testing/testElectron.ts"),
  });
  const indicator = await load<typeof import("../../state/live/transcriptionIndicator.ts")>(
    "../../state/live/transcriptionIndicator.ts",
  );
  const dock = await load<typeof import("./transcriptionDock.ts")>("./transcriptionDock.ts");
  dock.setupTranscriptionDock();
  t.after(dock.cleanupTranscriptionDock);
  const findPage = () => (BrowserWindow.getAllWindows() as BrowserWindow[]).at(-1)?.webContents;
  const receive = (channel: string, ...args: unknown[]) => {
    const page = findPage()!;
    page.ipc.emit(`transcription-dock/${channel}`, { sender: page, senderFrame: page.mainFrame }, ...args);
  };
  const readSent = (channel: string) =>
    findPage()!.sent.flatMap(([name, value]) => (name === `transcription-dock/${channel}` ? [value] : []));
  return { ...indicator, findPage, receive, readSent };
}

test("recreates a crashed dock three times in one transcription, and then says once that it is gone", async (t) => {
  const { setTranscriptionIndicatorState, findPage } = await setUpDock(t);
  const countNotices = () => controls.notifications.list().length;
  setTranscriptionIndicatorState(STREAMING);
  for (let crash = 1; crash <= 4; crash += 1) {
    assert.deepEqual([findPage() !== undefined, countNotices()], [true, 0], `before crash ${crash}`);
    findPage()!.emitRenderProcessGone("crashed");
  }
  setTranscriptionIndicatorState(STREAMING);
  assert.deepEqual([findPage(), countNotices()], [undefined, 1]);

  setTranscriptionIndicatorState(null);
  setTranscriptionIndicatorState(STREAMING);
  assert.ok(findPage(), "the next transcription has a dock again");
});

test("sends only changes of the level, and reads the transcript only while it is open and running", async (t) => {
  const dock = await setUpDock(t);
  let reads = 0;
  dock.setTranscriptProvider(async () => {
    reads += 1;
    return [{ id: 1, text: "Hello", isSelf: false }];
  });
  const pass = async () => {
    t.mock.timers.tick(2000);
    await settle();
  };
  dock.setTranscriptionIndicatorState(STREAMING);
  dock.receive("ready");
  for (const level of [0.05, 0.28, 0.3, 0.54, 0.55]) dock.publishTranscriptionIndicatorLevel(level);
  assert.deepEqual(dock.readSent("level"), [0, 2, 3]);

  await pass();
  assert.equal(reads, 0);
  dock.receive("hover", true);
  await settle();
  await pass();
  await pass();
  assert.equal(reads, 3);
  dock.setTranscriptionIndicatorState({ ...STREAMING, pausedAt: 1 });
  await pass();
  dock.receive("hover", false);
  await pass();
  assert.equal(reads, 3);
  assert.equal(dock.readSent("lines").length, 1, "unchanged lines are sent once");
});

const SCREEN = { x: 100, y: 0, width: 1000, height: 1000 };

for (const [name, workArea, position, pillY, expanded] of [
  [
    "keeps the pill in place when the panel opens",
    SCREEN,
    undefined,
    420,
    { y: 300, height: 300, pillTop: 120 },
  ],
  ["stays inside the top", SCREEN, -3, 8, { y: 8, height: 300, pillTop: 0 }],
  ["stays inside the bottom", SCREEN, 3, 932, { y: 692, height: 300, pillTop: 240 }],
  ["shrinks with a low screen", { ...SCREEN, height: 100 }, 0, 8, { y: 8, height: 84, pillTop: 0 }],
] as const) {
  test(name, () => {
    const collapsed = computeLayout(workArea, false, position);
    assert.deepEqual(collapsed.bounds, { x: 1058, y: pillY, width: 36, height: 60 });
    const { bounds, pillTop } = computeLayout(workArea, true, position);
    assert.deepEqual({ y: bounds.y, height: bounds.height, pillTop }, expanded);
    assert.equal(bounds.x + bounds.width, 1094);
  });
}
