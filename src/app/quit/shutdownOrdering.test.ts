/*
 * Fires pseudo-random orders of shutdown events at a fresh test process and compares how it ends
 * with a small model. The actions drive the process and set flags that predict the outcome, and
 * the assertions after the loop turn those flags into the expected exit, drain count, relaunches
 * and kept link. The drain is held open from the start, so events can land before, during or after
 * it.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { app } from "electron";
import { startTestProcess } from "../../testing/testProcess.ts";

const LINK = "https://larkspur.palvix.test/inbox";
const [CONFIRM, CANCEL] = [0, 1];

const EVENTS = ["quit", "relaunch", "link", "session end", "work done", "confirm", "cancel"] as const;
/** The delay between two events: a number of microtask ticks, or a full turn of the event loop. */
const GAPS = [0, 1, 2, 3, 5, 8, 13, 21, "turn", "turn", "turn", "turn"] as const;
const SITUATIONS = ["starting", "running", "in a call"] as const;

type Sequence = readonly (readonly [(typeof EVENTS)[number], (typeof GAPS)[number]])[];

async function runSequence(
  t: TestContext,
  situation: (typeof SITUATIONS)[number],
  sequence: Sequence,
): Promise<void> {
  const zorbel = await startTestProcess(t);
  const { preserveLaunchIntentDuringQuit } = await zorbel.load<
    typeof import("../../lifecycle/launchDuringQuit.ts")
  >(import.meta.resolve("../../lifecycle/launchDuringQuit.ts"));
  const { platform } = zorbel;
  zorbel.ownShutdown({ didHandOff: situation !== "starting" });
  zorbel.setInCall(situation === "in a call");
  const finishWork = zorbel.holdDrain();

  let isWorkDone = false;
  let mustExit = false;
  let isLinkKept = false;
  let isRelaunchAccepted = false;
  let successorsAtSessionEnd: number | undefined;
  const actions: Record<(typeof EVENTS)[number], () => unknown> = {
    quit() {
      app.quit();
      mustExit ||= situation !== "in a call";
    },
    relaunch() {
      // Must be read before `relaunchApp`, which can itself make a terminal action active. A
      // relaunch requested during another action does not count as accepted, yet the process must
      // still exit.
      isRelaunchAccepted ||= !zorbel.isTerminalActionActive();
      mustExit = true;
      void zorbel.relaunchApp();
    },
    link() {
      const isShuttingDown = zorbel.isTerminalActionActive();
      assert.equal(preserveLaunchIntentDuringQuit([LINK]), isShuttingDown);
      isLinkKept ||= isShuttingDown;
    },
    "session end"() {
      // Keeps the count from the first session end, because no successor may start after it. A
      // relaunch still waiting for the drain at that point counts as 0.
      successorsAtSessionEnd ??= platform.relaunches.length;
      mustExit = true;
      zorbel.endSession();
    },
    "work done"() {
      isWorkDone = true;
      finishWork();
    },
    confirm() {
      mustExit ||= zorbel.listMessageBoxes().length > 0;
      void zorbel.answerMessageBox(CONFIRM);
    },
    cancel: () => zorbel.answerMessageBox(CANCEL),
  };

  for (const [event, gap] of sequence) {
    actions[event]();
    if (gap === "turn") await zorbel.advanceTime();
    else for (let step = 0; step < gap; step += 1) await undefined;
    assert.ok(
      isWorkDone || (!platform.end && platform.relaunches.length === 0),
      "Exited or relaunched before the drain finished",
    );
  }
  // The sequence may contain no "work done", and the drain would then hang.
  finishWork();
  await zorbel.advanceTime();

  assert.equal(platform.end?.by, mustExit ? "quit" : undefined);
  assert.equal(zorbel.countDrains(), mustExit ? 1 : 0);
  // For example, "relaunch" then "session end" before the drain finishes gives 0 here, so "quit"
  // must own the ending.
  const relaunches = successorsAtSessionEnd ?? Number(isRelaunchAccepted || isLinkKept);
  assert.equal(platform.relaunches.length, relaunches);
  assert.equal(zorbel.isTerminalActionOwnedBy(relaunches ? "relaunch" : "quit"), mustExit);
  const isLinkHandedOn = isLinkKept && successorsAtSessionEnd === undefined;
  assert.deepEqual(zorbel.consumePendingUpdateLaunchIntent().args, isLinkHandedOn ? [LINK] : []);
}

for (const situation of SITUATIONS) {
  test(`${situation}: for any order of shutdown events, one action wins, the drain runs once and the process exits`, async (t) => {
    // The seed must not be 0, which the multiplication would keep at 0. "starting" begins with 8 *
    // 48,271 = 386,168, and 386,168 % 7 = 6 picks "cancel" as the first event.
    let seed = situation.length;
    const pick = <Choice>(choices: readonly Choice[]): Choice => {
      seed = (seed * 48_271) % 0x7fffffff;
      return choices[seed % choices.length]!;
    };
    for (let round = 0; round < 120; round += 1) {
      const sequence: Sequence = Array.from({ length: 2 + (round % 8) }, () => [pick(EVENTS), pick(GAPS)]);
      await runSequence(t, situation, sequence).catch((cause) => {
        throw new Error(`After ${JSON.stringify(sequence)}`, { cause });
      });
    }
  });
}
