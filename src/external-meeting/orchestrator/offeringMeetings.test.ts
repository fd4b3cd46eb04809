/*
 * Runs the orchestrator on a test transcriber and checks when a meeting is offered on a card, and
 * when the offer is withheld, repeated or taken back. The tests start detection through
 * startDetecting, change who uses the microphone or what the calendar holds, move the time on with
 * advance, and compare the state and the card texts. The order of these steps and their durations
 * make up the scenario, so changing one wait can change what a later check proves. Scenarios that
 * share their steps are generated from tables, whose rows carry the expected result.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { controls } from "../../../runtime/shell/controls.ts";
import { startTestTranscriber } from "../../testing/media/testTranscriber.ts";

const SECOND = 1000;
const MINUTE = 60 * SECOND;

/**
 * Starts detection and replaces the spread readCards with one that cuts off the button labels of
 * an ordinary offer. Expected texts then need only title and subtitle, while a card with other
 * buttons keeps its labels.
 */
async function startDetecting(...options: Parameters<typeof startTestTranscriber>) {
  const zorbel = await startTestTranscriber(...options);
  zorbel.orchestrator.start();
  const readCards = () => zorbel.readCards().map((card) => card.replace(" | Transcribe, Not now", ""));
  return {
    ...zorbel,
    readCards,
    /** Lets these applications, and no others, use the microphone. Returns the cards that are shown then. */
    async use(...names: string[]): Promise<string[]> {
      zorbel.microphoneUsers.use(...names);
      // The cards are read only after this, so that detection can respond to the change first.
      await zorbel.advance();
      return readCards();
    },
  };
}

type Transcriber = Awaited<ReturnType<typeof startDetecting>>;

/**
 * "Zoom" occurs once in this text, so replacing it with "Teams" gives the card expected for that
 * application.
 */
const ZOOM_CARD = "Meeting detected | Zoom · Transcribe with Zorbel? · acme";

/** A calendar item for a call that starts now, or in some minutes. */
const createEvent = (name: string, locationKey?: string, startsIn = 0) => ({
  event_id: name,
  name,
  integration_type: "google",
  location: locationKey ? { location_key: locationKey, value: "https://example.com" } : null,
  times: [{ start: Date.now() + startsIn * MINUTE, end: Date.now() + (startsIn + 30) * MINUTE }],
});

/**
 * Each row brings about an offer in its own way and names the single card that must result.
 */
const offers: [name: string, find: (zorbel: Transcriber) => unknown, card: string][] = [
  ["a meeting application", ({ use }) => use("zoom.us"), ZOOM_CARD],
  [
    "a browser that keeps using the microphone",
    async ({ use, advance, readCards }) => {
      await use("Google Chrome");
      // A browser has to hold the microphone for a while first: there is no card after 18 seconds,
      // but there is one after 18 + 5 = 23.
      await advance(18 * SECOND);
      assert.deepEqual(readCards(), []);
      await advance(5 * SECOND);
    },
    "Chrome is using your microphone | Transcribe with Zorbel? · acme",
  ],
  [
    "a calendar entry",
    async ({ service, advance }) => {
      // The all-day entry starts now as well. Since exactly one card is expected, the row also
      // checks that such an entry is left out.
      service.calendar = [
        createEvent("Design round", "zoom"),
        { ...createEvent("Holiday"), is_all_day: true },
      ];
      await advance(2 * SECOND);
    },
    "Design round | Starting now · Zoom · acme",
  ],
];

for (const [name, find, card] of offers) {
  test(`offers to transcribe ${name}`, async (t) => {
    const zorbel = await startDetecting(t);
    await find(zorbel);
    assert.deepEqual([zorbel.readState().status, zorbel.readCards()], ["detected", [card]]);
  });
}

test("an application's card has the title of the meeting in the calendar, which gets no card of its own", async (t) => {
  const zorbel = await startDetecting(t);
  zorbel.service.calendar = [createEvent("Design round", "cisco")];
  await zorbel.advance(2 * SECOND);
  await zorbel.answerCard("secondary");
  // The location key "cisco" and the application "Webex" are matched to each other, which shows in
  // the entry's title on the application's card.
  assert.deepEqual(await zorbel.use("Webex"), ["Design round | On Webex · Transcribe with Zorbel? · acme"]);
  await zorbel.answerCard("primary");
  // The state reports the entry's title as the platform, not "Webex".
  assert.equal(zorbel.readState().platform, "Design round");
});

test("offers nothing while a take runs, nor what was used in it after the user has stopped it", async (t) => {
  const zorbel = await startDetecting(t);
  await zorbel.use("Zoom");
  await zorbel.answerCard("primary");
  assert.equal(zorbel.readState().status, "streaming");
  // Slack joins while the take for Zoom is running. It gets no card now, and must not get one
  // after the stop either.
  assert.deepEqual(await zorbel.use("Zoom", "Slack"), []);
  await zorbel.orchestrator.stopTranscription("toolbar-stop-click");
  await zorbel.advance(MINUTE);
  assert.deepEqual(zorbel.readCards(), []);
  // Slack is still in use from the time of the take, so the only card is for Teams, the newcomer.
  // This also proves that detection goes on after the stop.
  assert.deepEqual(await zorbel.use("Slack", "Teams"), [ZOOM_CARD.replace("Zoom", "Teams")]);
});

// After a stop by hand, the length of the break decides: 0.5 minutes keeps the application quiet,
// while 1.5 lets it be offered again. After a take that ended with its meeting, 0.5 is already
// enough.
for (const [end, breakMinutes, isOffered] of [
  ["has ended with its meeting", 0.5, true],
  ["was stopped by hand", 1.5, true],
  ["was stopped by hand", 0.5, false],
] as const) {
  test(`after a take that ${end}, its application is ${isOffered ? "" : "not "}offered again after 5 minutes if it made a break of ${breakMinutes}`, async (t) => {
    const zorbel = await startDetecting(t);
    await zorbel.use("Zoom");
    await zorbel.answerCard("primary");
    await zorbel.use();
    // A stop by hand takes effect at once. In the other case, 1.5 minutes without the application
    // let the take end by itself, which the idle status below confirms.
    if (end === "was stopped by hand") await zorbel.orchestrator.stopTranscription("toolbar-stop-click");
    else await zorbel.advance(1.5 * MINUTE);
    assert.equal(zorbel.readState().status, "idle");
    // The application returns briefly and leaves again, so the break that follows separates two
    // uses after the take, not the take from the first use.
    await zorbel.use("Zoom");
    await zorbel.use();
    await zorbel.advance(breakMinutes * MINUTE);
    assert.deepEqual(await zorbel.use("Zoom"), []);
    // The wait is split to pin down the delay: 2.5 minutes after the return no card may show, and
    // at 2.5 + 2.5 = 5 it is due in the rows that expect one.
    await zorbel.advance(2.5 * MINUTE);
    assert.deepEqual(zorbel.readCards(), []);
    await zorbel.advance(2.5 * MINUTE);
    assert.deepEqual(zorbel.readCards(), isOffered ? [ZOOM_CARD] : []);
  });
}

test("a take for a calendar meeting goes on without its application until the user is asked", async (t) => {
  const zorbel = await startDetecting(t);
  zorbel.service.calendar = [createEvent("Design round", "zoom")];
  await zorbel.advance(2 * SECOND);
  await zorbel.answerCard("primary");
  await zorbel.use("Zoom");
  await zorbel.advance(3 * MINUTE);
  await zorbel.use();
  // In the test above, 1.5 minutes without the application end a take. This one came from a
  // calendar entry, so it still streams after 4 minutes, and by 4 + 2 = 6 a card asks the user.
  await zorbel.advance(4 * MINUTE);
  assert.deepEqual([zorbel.readState().status, zorbel.readCards()], ["streaming", []]);
  await zorbel.advance(2 * MINUTE);
  assert.match(zorbel.readCards().join(), /^Still transcribing\?/);
});

for (const [start, options] of [
  ["by hand", {}],
  ["on its own page", { meeting: { platform: "External Meeting", processName: "manual" } }],
] as const) {
  test(`a browser's meeting that was transcribed ${start} is not offered when the take ends`, async (t) => {
    const zorbel = await startDetecting(t);
    await zorbel.use("Google Chrome");
    // Five seconds are too few for a browser's card, which is still absent after 18, so the take
    // starts before anything has been offered.
    await zorbel.advance(5 * SECOND);
    await zorbel.startStreaming(options);
    await zorbel.advance(MINUTE);
    await zorbel.orchestrator.stopTranscription("toolbar-stop-click");
    // The browser has kept the microphone all along, far longer than the 23 seconds that otherwise
    // earn it a card. Its silence therefore comes from the take.
    await zorbel.advance(MINUTE);
    assert.deepEqual([zorbel.readState().status, zorbel.readCards()], ["idle", []]);
  });
}

// The number is how many minutes before the entry's start the take begins. With 3 the take counts
// as the entry's own meeting, with 6 as a different one, though Zoom is used in both.
for (const [name, startsIn, cards] of [
  ["was joined early, and has been transcribed, is not", 3, []],
  ["began during a take for another one is", 6, ["Design round | Starting now · Zoom · acme"]],
] as const) {
  test(`a calendar entry whose meeting ${name} offered after the take`, async (t) => {
    const zorbel = await startDetecting(t);
    zorbel.service.calendar = [createEvent("Design round", "zoom", startsIn)];
    await zorbel.advance(2 * SECOND);
    await zorbel.use("Zoom");
    await zorbel.answerCard("primary");
    // The take runs for 3.5 or 6.5 minutes, so in both rows the entry begins before the stop.
    await zorbel.advance((startsIn + 0.5) * MINUTE);
    assert.equal(zorbel.readState().status, "streaming");
    await zorbel.orchestrator.stopTranscription("toolbar-stop-click");
    // The entry began about 0.5 + 1 = 1.5 minutes ago by now, and its card still says that it is
    // starting.
    await zorbel.advance(MINUTE);
    assert.deepEqual(zorbel.readCards(), cards);
  });
}

test("a meeting that is put off is offered again though another one is declined meanwhile", async (t) => {
  const { use, openCardMenu, answerCard, advance, readCards } = await startDetecting(t);
  await use("Zoom");
  await openCardMenu("Remind Me in 5 Minutes");
  assert.deepEqual(await use("Zoom", "Teams"), [ZOOM_CARD.replace("Zoom", "Teams")]);
  // Zoom's card is put off, so this declines Teams and must leave the reminder for Zoom in place.
  await answerCard("secondary");
  // The extra 5 seconds give the reminder time to appear once its 5 minutes are over.
  await advance(5 * MINUTE + 5 * SECOND);
  assert.deepEqual(readCards(), [ZOOM_CARD]);
});

for (const isDeclined of [true, false]) {
  const outcome = isDeclined ? "not offered again once its application's card is declined" : "offered again";
  test(`a calendar entry that is put off is ${outcome}`, async (t) => {
    const zorbel = await startDetecting(t);
    zorbel.service.calendar = [createEvent("Design round", "zoom")];
    await zorbel.advance(2 * SECOND);
    await zorbel.openCardMenu("Remind Me in 5 Minutes");
    if (isDeclined) {
      // Zoom matches the entry's location key, so declining its card also settles the entry that
      // was put off. In the other case no application appears and the reminder comes through.
      await zorbel.use("Zoom");
      await zorbel.answerCard("secondary");
    }
    await zorbel.advance(5 * MINUTE + 5 * SECOND);
    assert.deepEqual(zorbel.readCards(), isDeclined ? [] : ["Design round | Starting now · Zoom · acme"]);
  });
}

/**
 * The last element holds the cards expected after the wait, as lists that are flattened for the
 * comparison. If it is empty, the meeting stays quiet, and the test's name is worded to match.
 */
const answers: [name: string, answer: (zorbel: Transcriber) => unknown, offeredAfter: string[][]][] = [
  ["declined", ({ answerCard }) => answerCard("secondary"), []],
  ["closed", ({ answerCard }) => answerCard("dismiss"), []],
  ["left to expire", ({ advance }) => advance(3 * MINUTE), []],
  ["put off", ({ openCardMenu }) => openCardMenu("Remind Me in 5 Minutes"), [[ZOOM_CARD]]],
];

for (const [name, answer, offeredAfter] of answers) {
  test(`a meeting that is ${name} is ${offeredAfter.length > 0 ? "" : "not "}offered again`, async (t) => {
    const zorbel = await startDetecting(t);
    await zorbel.use("Zoom");
    await answer(zorbel);
    assert.deepEqual([zorbel.readState().status, zorbel.readCards()], ["idle", []]);
    await zorbel.advance(5 * MINUTE + 5 * SECOND);
    assert.deepEqual(zorbel.readCards(), offeredAfter.flat());
    // A meeting that was put off has its card back, so its test is done. The other rows go on to
    // show that the silence covers only this meeting: after 2 minutes without the microphone, Zoom
    // counts as a new one.
    if (offeredAfter.length > 0) return;
    await zorbel.use();
    await zorbel.advance(2 * MINUTE);
    assert.deepEqual(await zorbel.use("Zoom"), [ZOOM_CARD], "the next meeting is offered");
  });
}

// A refusal has to outlast the orchestrator that received it, while a card that got no answer
// leaves the meeting open to a fresh offer.
for (const [name, answer, isQuiet] of [
  ["declined", "secondary", true],
  ["not answered", "unavailable", false],
] as const) {
  test(`after a restart, a meeting that was ${name} is ${isQuiet ? "not " : ""}offered again`, async (t) => {
    const zorbel = await startDetecting(t);
    await zorbel.use("Zoom");
    await zorbel.answerCard(answer);
    // The first orchestrator stops before the second one starts, so the two do not detect side by
    // side.
    zorbel.orchestrator.stop();
    const restarted = zorbel.createOrchestrator();
    t.after(() => restarted.stop());
    restarted.start();
    await zorbel.advance(SECOND);
    assert.deepEqual(zorbel.readCards(), isQuiet ? [] : [ZOOM_CARD]);
  });
}

test("a card's menu mutes its application and turns detection off", async (t) => {
  const zorbel = await startDetecting(t);
  await zorbel.use("Zoom");
  // Choosing an entry also returns the labels of the whole menu, so this one call mutes Zoom and
  // checks what the menu contains.
  assert.deepEqual(await zorbel.openCardMenu("Never for Zoom"), [
    "Open Zorbel",
    "Remind Me in 5 Minutes",
    "Never for Zoom",
    "",
    "Turn Off Meeting Notifications",
    "Transcribe Settings…",
  ]);
  await zorbel.use();
  // After a mere refusal, 2 minutes without the microphone are enough for a new offer. Staying
  // silent after 6 shows that the application is muted.
  await zorbel.advance(6 * MINUTE);
  assert.deepEqual(await zorbel.use("Zoom"), []);
  await zorbel.use("Teams");
  await zorbel.openCardMenu("Turn Off Meeting Notifications");
  // Slack was not muted by itself, so its silence shows that detection as a whole is off.
  assert.deepEqual(await zorbel.use("Slack"), []);
});

test("a card that cannot be shown is tried again after 10 seconds, and nothing is recorded", async (t) => {
  const zorbel = await startDetecting(t);
  await zorbel.use("Zoom");
  zorbel.failCardPage();
  // The two waits enclose the 10 seconds: nothing shows after 9, and the card is back after 9 + 2
  // = 11. The idle status in between shows that the failure did not start a take.
  await zorbel.advance(9 * SECOND);
  assert.deepEqual([zorbel.readState().status, zorbel.readCards()], ["idle", []]);
  await zorbel.advance(2 * SECOND);
  assert.deepEqual(zorbel.readCards(), [ZOOM_CARD]);
});

// The index selects the workspace to start in, and the label is the platform expected then. The
// calendar's title is kept only in the card's own workspace: index 0 gives "Design round", index 1
// just "Webex".
for (const [index, label] of ["Design round", "Webex"].entries()) {
  test(`a start by hand in ${index === 0 ? "the same" : "another"} workspace goes on with the card's meeting`, async (t) => {
    const zorbel = await startDetecting(t);
    const { serverId, partition, accountUserHash } = zorbel.workspaces[index]!.entry;
    zorbel.service.calendar = [createEvent("Design round", "cisco")];
    await zorbel.advance(2 * SECOND);
    await zorbel.answerCard("secondary");
    assert.match((await zorbel.use("Webex"))[0]!, /^Design round \| On Webex/);
    // The request names a workspace but no meeting, so the meeting has to come from the open card,
    // which disappears with the start.
    await zorbel.requests.manualStart({ workspaceIdentity: { serverId, partition, accountUserHash } });
    assert.deepEqual([zorbel.readState().platform, zorbel.readCards()], [label, []]);
  });
}

test("a card is taken back while the screen is locked, and when its workspace goes away", async (t) => {
  const zorbel = await startDetecting(t);
  await zorbel.use("Zoom");
  controls.power.setIdleState("locked");
  controls.power.raise("lock-screen");
  // Zoom still uses the microphone, yet no card may appear during the lock. Taking the card back
  // does not count as an answer, so unlocking brings it up again.
  await zorbel.advance(MINUTE);
  assert.deepEqual([zorbel.readState().status, zorbel.readCards()], ["idle", []]);
  controls.power.setIdleState("active");
  controls.power.raise("unlock-screen");
  await zorbel.advance();
  assert.deepEqual(zorbel.readCards(), [ZOOM_CARD]);
  // Only the second workspace remains, so the card loses its workspace although Zoom is still in
  // use.
  zorbel.signIn("", [zorbel.workspaces[1]]);
  await zorbel.advance();
  assert.deepEqual([zorbel.readState().status, zorbel.readCards()], ["idle", []]);
});
