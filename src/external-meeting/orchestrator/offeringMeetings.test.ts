import assert from "node:assert/strict";
import { test } from "node:test";
import { startTestTranscriber, ZOOM } from "../../testing/testTranscriber.ts";
import type { CalendarOccurrence, DetectedMeeting } from "../detection/detectedMeeting.ts";

const SOURCE_RETAINED = "retain 300000";

const fromApp = (name: string): DetectedMeeting => ({
  platform: name,
  processName: name,
  processIdentity: { pid: 8, name },
});

async function startDetecting(...options: Parameters<typeof startTestTranscriber>) {
  const zorbel = await startTestTranscriber(...options);
  zorbel.orchestrator.start();
  return {
    ...zorbel,
    async find(meeting: DetectedMeeting): Promise<void> {
      zorbel.detection.found.app?.(meeting);
      await zorbel.advance();
    },
    async remind(event: Partial<CalendarOccurrence>): Promise<void> {
      zorbel.detection.found.event?.({ id: "event", title: "", startMs: Date.now(), ...event });
      await zorbel.advance();
    },
  };
}

test("offers a meeting of each kind in its own words", async (t) => {
  const { find, remind, readCards, answerCard, detection, signIn, workspaces } = await startDetecting(t);
  signIn("", [workspaces[0]]);
  const readCard = async () => {
    const [card] = readCards();
    await answerCard("dismiss");
    return card?.replace(" | Transcribe, Not now", "");
  };
  await find(ZOOM);
  assert.equal(await readCard(), "Meeting detected | Zoom · Transcribe with Zorbel?");
  await find(fromApp("Chrome"));
  assert.equal(await readCard(), "Chrome is using your microphone | Transcribe with Zorbel?");
  detection.currentEvent = { id: "event", title: "Quarterly review", startMs: Date.now() };
  await find(fromApp("Webex"));
  assert.equal(await readCard(), "Quarterly review | On Webex · Transcribe with Zorbel?");
  await remind({ platform: "Zoom" });
  assert.equal(await readCard(), "Meeting starting | Starting now · Zoom");
  signIn("");
  await remind({ title: "Design round" });
  assert.equal(await readCard(), "Design round | Starting now · acme");
});

test("Transcribe starts a take, which ends the detection until it is over", async (t) => {
  const zorbel = await startDetecting(t);
  await zorbel.find(ZOOM);
  assert.deepEqual([zorbel.readState().status, zorbel.detection.isRunning], ["detected", false]);
  await zorbel.answerCard("primary");
  assert.deepEqual([zorbel.readState().status, zorbel.detection.isRunning], ["streaming", false]);
  await zorbel.advance(80_000);
  assert.deepEqual([zorbel.readState().status, zorbel.detection.isRunning], ["idle", true]);
});

/** What the detectors are told after each answer. */
const answers: [name: string, meeting: "app" | "event", act: string, calls: string[]][] = [
  ["declined", "app", "secondary", [SOURCE_RETAINED]],
  ["closed", "app", "dismiss", [SOURCE_RETAINED]],
  ["left to expire", "app", "wait", [SOURCE_RETAINED]],
  ["put off", "app", "Remind Me in 5 Minutes", []],
  ["declined", "event", "secondary", []],
  ["refused for good", "event", "Not for This Meeting", []],
];

for (const [name, kind, act, calls] of answers) {
  test(`a card for an ${kind} that is ${name}`, async (t) => {
    const zorbel = await startDetecting(t);
    const offer = () => (kind === "app" ? zorbel.find(ZOOM) : zorbel.remind({}));
    await offer();
    if (act === "wait") await zorbel.advance(3 * 60_000);
    else if (act === "secondary" || act === "dismiss") await zorbel.answerCard(act);
    else await zorbel.openCardMenu(act);
    assert.deepEqual(zorbel.detection.calls, calls);
    assert.deepEqual([zorbel.readState().status, zorbel.detection.isRunning], ["idle", true]);

    await offer();
    const isDismissed = kind === "app" && (act === "secondary" || act === "dismiss");
    assert.equal(zorbel.readCards().length, isDismissed ? 0 : 1);
    if (name === "put off") {
      await zorbel.advance(5 * 60_000);
      assert.ok(zorbel.detection.calls.includes("forget"));
    }
  });
}

test("an application can be muted on its card, whose menu also turns detection off", async (t) => {
  const zorbel = await startDetecting(t);
  await zorbel.find(ZOOM);
  assert.deepEqual(await zorbel.openCardMenu("Never for Zoom"), [
    "Open Zorbel",
    "Remind Me in 5 Minutes",
    "Never for Zoom",
    "",
    "Turn Off Meeting Notifications",
    "Transcribe Settings…",
  ]);
  await zorbel.find({ ...ZOOM, processIdentity: undefined });
  assert.deepEqual(zorbel.readCards(), []);
  await zorbel.find(fromApp("Teams"));
  await zorbel.openCardMenu("Turn Off Meeting Notifications");
  assert.equal(zorbel.detection.isRunning, false);
});

test("waits 10 seconds after a card that could not be shown, and then offers the meeting again", async (t) => {
  const zorbel = await startDetecting(t);
  await zorbel.find(ZOOM);
  zorbel.failCardPage();
  await zorbel.advance();
  assert.deepEqual(zorbel.detection.calls, ["forget", "suppress 10000", "suppress 10000"]);
  assert.equal(zorbel.detection.isRunning, true);
  await zorbel.find(ZOOM);
  assert.equal(zorbel.readCards().length, 1);
});

test("a start by hand takes the card's meeting along, but its title only in the same workspace", async (t) => {
  const zorbel = await startDetecting(t);
  const [, globex] = zorbel.workspaces;
  const { serverId, partition, accountUserHash } = globex.entry;
  const titled = { ...ZOOM, title: "Quarterly review" };
  await zorbel.find(titled);
  await zorbel.requests.manualStart();
  assert.deepEqual([zorbel.readState().platform, zorbel.readCards()], ["Quarterly review", []]);
  await Promise.all([zorbel.orchestrator.stopTranscription("toolbar-stop-click"), zorbel.advance()]);

  await zorbel.find(titled);
  await zorbel.requests.manualStart({ workspaceIdentity: { serverId, partition, accountUserHash } });
  assert.deepEqual([zorbel.readState().platform, zorbel.readCards()], ["Zoom", []]);
});

test("takes the card back when its workspace goes away", async (t) => {
  const zorbel = await startDetecting(t);
  await zorbel.find(ZOOM);
  zorbel.signIn("", [zorbel.workspaces[1]]);
  await zorbel.advance();
  assert.deepEqual([zorbel.readState().status, zorbel.readCards()], ["idle", []]);
});
