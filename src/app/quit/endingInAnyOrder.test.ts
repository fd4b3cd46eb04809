/*
 * Plays pseudo-random sequences of quits, relaunches, deep links, session ends and dialog answers,
 * and compares the outcome with a small model. `live` starts a test process for one story; its
 * event handlers act on the app and also set the flags that say what should follow. After the last
 * event the flags are checked against how the process ended, how many drains ran and which
 * successors were started. The seed is fixed, so a failing story can be repeated.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { app } from "electron";
import { startTestProcess } from "../../testing/testProcess.ts";

const LINK = "https://larkspur.palvix.test/inbox";
const [GO_AHEAD, STAY] = [0, 1];

const EVENTS = ["quit", "relaunch", "link", "session end", "work done", "go ahead", "stay"] as const;
/** What lies between two events: nothing, a few steps of the promises in flight, or a turn of the event loop. */
const GAPS = [0, 1, 2, 3, 5, 8, 13, 21, "turn", "turn", "turn", "turn"] as const;
const SITUATIONS = ["starting", "running", "in a call"] as const;

type Story = readonly (readonly [(typeof EVENTS)[number], (typeof GAPS)[number]])[];

async function live(t: TestContext, situation: (typeof SITUATIONS)[number], story: Story): Promise<void> {
  const zorbel = await startTestProcess(t);
  const { preserveLaunchIntentDuringQuit } = await zorbel.load<
    typeof import("../../lifecycle/launchDuringQuit.ts")
  >(import.meta.resolve("../../lifecycle/launchDuringQuit.ts"));
  const { platform } = zorbel;
  zorbel.ownShutdown({ didHandOff: situation !== "starting" });
  zorbel.setInCall(situation === "in a call");
  const finishWork = zorbel.holdDrain();

  let isWorkDone = false;
  let mustEnd = false;
  let isLinkKept = false;
  let isRelaunchAccepted = false;
  let successorsAtSessionEnd: number | undefined;
  const happen: Record<(typeof EVENTS)[number], () => unknown> = {
    quit() {
      app.quit();
      // In a call the quit waits for an answer, so there the flag is left to "go ahead".
      mustEnd ||= situation !== "in a call";
    },
    relaunch() {
      // Read before `relaunchApp()`, which may itself make an action active.
      isRelaunchAccepted ||= !zorbel.isTerminalActionActive();
      mustEnd = true;
      void zorbel.relaunchApp();
    },
    link() {
      const isEnding = zorbel.isTerminalActionActive();
      assert.equal(preserveLaunchIntentDuringQuit([LINK]), isEnding);
      isLinkKept ||= isEnding;
    },
    "session end"() {
      // The first session end fixes the expected number: no successor may be started after it.
      successorsAtSessionEnd ??= platform.successors.length;
      mustEnd = true;
      zorbel.endSession();
    },
    "work done"() {
      isWorkDone = true;
      finishWork();
    },
    "go ahead"() {
      mustEnd ||= zorbel.listBoxes().length > 0;
      void zorbel.answerBox(GO_AHEAD);
    },
    stay: () => zorbel.answerBox(STAY),
  };

  for (const [event, gap] of story) {
    happen[event]();
    // A numeric gap yields that many microtasks, which places the next event between two
    // continuations of promises still in flight.
    if (gap === "turn") await zorbel.passTime();
    else for (let step = 0; step < gap; step += 1) await undefined;
    assert.ok(
      isWorkDone || (!platform.end && platform.successors.length === 0),
      "It did not wait for its work",
    );
  }
  // A story without "work done" would otherwise leave the drain held.
  finishWork();
  await zorbel.passTime();

  assert.equal(platform.end?.by, mustEnd ? "quit" : undefined);
  assert.equal(zorbel.countDrains(), mustEnd ? 1 : 0);
  // A relaunch and a kept link together still expect one successor, as `Number(true)` is 1.
  const successors = successorsAtSessionEnd ?? Number(isRelaunchAccepted || isLinkKept);
  assert.equal(platform.successors.length, successors);
  assert.equal(zorbel.isTerminalActionOwnedBy(successors ? "relaunch" : "quit"), mustEnd);
  const isLinkHandedOn = isLinkKept && successorsAtSessionEnd === undefined;
  assert.deepEqual(zorbel.consumePendingUpdateLaunchIntent().args, isLinkHandedOn ? [LINK] : []);
}

for (const situation of SITUATIONS) {
  test(`${situation}: whatever comes in whatever order, one action wins, the drain runs once and the process ends`, async (t) => {
    let seed = situation.length;
    const pick = <Choice>(choices: readonly Choice[]): Choice => {
      // The product stays below 2^53, so it is exact. "running" starts from its length, 7: 7 ×
      // 48271 = 337897, and 337897 % 7 = 0 picks "quit" as the first event.
      seed = (seed * 48_271) % 0x7fffffff;
      return choices[seed % choices.length]!;
    };
    for (let round = 0; round < 120; round += 1) {
      // Stories have 2 to 9 events, 15 stories of each length.
      const story: Story = Array.from({ length: 2 + (round % 8) }, () => [pick(EVENTS), pick(GAPS)]);
      await live(t, situation, story).catch((cause) => {
        throw new Error(`After ${JSON.stringify(story)}`, { cause });
      });
    }
  });
}
