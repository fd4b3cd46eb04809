/*
 * Runs `RingTone` against a simulated Electron and a mocked clock, so that each test decides when
 * the hidden window loads, fails or crashes. The tests cover the sound that the injected scripts
 * schedule, the idle close after the last hold, and the growing wait after failures. `load` builds
 * a new instance for each test and shuts it down afterwards.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import { createContext, runInContext } from "node:vm";
import { BaseWindow } from "electron";
import { becomeReady } from "../../../runtime/shell/application/readiness.ts";
import { freshModules } from "../../testing/freshModules.ts";
import type { FakeWebContents } from "../../testing/testElectron.ts";

becomeReady();

async function load(t: TestContext) {
  // `setImmediate` stays real, so `settle` can let pending promises run without moving the clock.
  t.mock.timers.enable({ apis: ["setTimeout", "Date"], now: 1_000_000 });
  const load = freshModules(import.meta.url, {
    electron: import.meta.resolve("../../testing/testElectron.ts"),
  });
  const { RingTone } = await load<typeof import("./ringTone.ts")>("./ringTone.ts");
  const ringTone = new RingTone();
  t.after(() => ringTone.shutdownNotifierAudio());
  const getPage = () =>
    (BaseWindow.getAllWindows()[0] as (BaseWindow & { webContents: FakeWebContents }) | undefined)
      ?.webContents;
  return {
    ringTone,
    getPage,
    isOpen: () => getPage() !== undefined,
    tick: (ms: number) => t.mock.timers.tick(ms),
    // The order matters: the install script is only sent once the page load has resolved, so
    // `scripts[0]` does not exist before the first `settle`.
    async finishStart(): Promise<void> {
      getPage()!.loads[0]!.resolve(undefined);
      await settle();
      getPage()!.scripts[0]!.resolve(undefined);
      await settle();
    },
  };
}

test("plays a tone that was requested while the window started", async (t) => {
  const { ringTone, getPage, finishStart } = await load(t);
  // Not awaited, since it cannot finish before `finishStart` has let the window start.
  void ringTone.playNotifierRingTone();
  await finishStart();

  const calls: unknown[] = [];
  const gain = {
    setValueAtTime: (volume: number, at: number) => calls.push([volume, at]),
    linearRampToValueAtTime: (volume: number, at: number) => calls.push([volume, at]),
  };
  class AudioContext {
    currentTime = 5;
    createGain = () => ({ gain, connect() {} });
  }
  class OscillatorNode {
    constructor(_context: unknown, { frequency }: { frequency: number }) {
      calls.push(frequency);
    }
    connect() {}
    start = (at: number) => calls.push(["start", at]);
    stop = (at: number) => calls.push(["stop", at]);
  }
  const page = createContext({ AudioContext, OscillatorNode });
  runInContext("window = globalThis", page);
  // Runs the install script and then the play script, in the order in which they were sent.
  for (const { text } of getPage()!.scripts) runInContext(text, page);
  // Volume and time pairs for a context whose clock stands at 5: the fade-in ends at 5.03, and the
  // fade-out runs from 5.97 to 6.
  const envelope = [
    [0, 5],
    [0.2, 5.03],
    [0.2, 5.97],
    [0, 6],
  ];
  const tone = [
    ["start", 5],
    ["stop", 6],
  ];
  assert.deepEqual(calls, [...envelope, 440, ...tone, 480, ...tone]);
});

test("closes the window 30 seconds after the last ring", async (t) => {
  const { ringTone, isOpen, finishStart, tick } = await load(t);
  const releases = [ringTone.holdNotifierRingAudio(), ringTone.holdNotifierRingAudio()];
  await finishStart();
  releases[0]!();
  // A repeated release must not count for the other hold, which still keeps the window open.
  releases[0]!();
  tick(30_000);
  assert.ok(isOpen());
  releases[1]!();
  tick(29_999);
  // Arrives 1 ms before the close and must cancel it, so the next release starts a full 30 seconds
  // again.
  const release = ringTone.holdNotifierRingAudio();
  tick(30_000);
  assert.ok(isOpen());
  release();
  tick(30_000);
  assert.equal(isOpen(), false);
});

test("waits longer after each failed start, and not at all after a shutdown", async (t) => {
  const { ringTone, getPage, isOpen, finishStart, tick } = await load(t);
  // The wait doubles from 4 seconds, and the fifth would be 64 seconds without the limit of 60.
  for (const delay of [4000, 8000, 16_000, 32_000, 60_000, 60_000]) {
    ringTone.holdNotifierRingAudio();
    getPage()!.loads[0]!.reject(new Error("no page"));
    // Lets the failure be handled before the clock moves, as the wait counts from that moment.
    await settle();
    tick(delay - 1);
    ringTone.holdNotifierRingAudio();
    assert.equal(isOpen(), false);
    tick(1);
  }
  ringTone.holdNotifierRingAudio();
  await finishStart();
  // The successful start has reset the count, so this crash is followed by the shortest wait, 4
  // seconds, again.
  getPage()!.emitRenderProcessGone("crashed");
  tick(3999);
  ringTone.holdNotifierRingAudio();
  assert.equal(isOpen(), false);
  ringTone.shutdownNotifierAudio();
  ringTone.holdNotifierRingAudio();
  assert.ok(isOpen());
});
