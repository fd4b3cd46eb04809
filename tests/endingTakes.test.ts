/*
 * Checks the ways in which a take, one run of transcribing, comes to an end: with its meeting, by
 * a click, after an unanswered question, a long pause or four hours, or because others ended the
 * meeting. A service and an application are started together, and their clocks are moved forward
 * together, so hours pass in moments. The win32 application serves all tests but the last, which
 * disposes of it before it starts one for darwin. The toolbar button both starts and stops a take,
 * so a take left running would be ended by the next startTake().
 */
import assert from "node:assert/strict";
import { after, test } from "node:test";
import { startService } from "../service/service.ts";
import { MS_PER_HOUR, MS_PER_MINUTE, MS_PER_SECOND } from "../src/lang/time.shared.ts";
import { createCardDriver } from "./support/cards.ts";
import { simulateMicrophoneUsers } from "./support/media/microphoneUsers.ts";
import { createToneFile } from "./support/media/sound.ts";
import { listenToTranscription } from "./support/media/transcribing.ts";
import { createMenuDriver } from "./support/menus.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

const LIT_DOTS = `document.querySelectorAll("#dots > [data-lit]").length`;

/** On a busy machine, a card must last over 20 s. */
const delays = ["15000-20000:60000:armExpiry"];

async function start(platform: "darwin" | "win32") {
  const service = await startService();
  after(() => service.stop());
  // The clock is moved by hours.
  service.authority.setAccessTokenLifetime((24 * MS_PER_HOUR) / MS_PER_SECOND);
  const { appPath, use } = simulateMicrophoneUsers({ after });
  const microphone = createToneFile(700, { isInterrupted: true });
  const fixtures = ["movableClock"];
  const application = await startSignedIn({ platform, service, appPath, microphone, fixtures, delays });
  const { automation, waitFor } = application;
  // Otherwise the take would go on after its application has released the microphone.
  await automation.audio.setSystemSilent(true);
  const root = await application.page("index.html");
  const [, clock] = await application.waitForOutput(/Clock: (\S+)/);

  // Both clocks move by the same amount. If just one did, the service and the application would
  // disagree about the time.
  async function passTime(milliseconds: number): Promise<void> {
    service.authority.shiftClock(milliseconds);
    await fetch(clock!, { method: "POST", body: String(milliseconds) });
  }
  // The probe comes before each step, so the time stops moving as soon as the condition holds. A
  // larger step is quicker but may overshoot by almost its whole length.
  const passTimeUntil = (description: string, stepMs: number, probe: () => Promise<boolean>) =>
    waitFor(description, async () => {
      if (await probe()) return true;
      await passTime(stepMs);
      return false;
    });
  const countWindows = async () => (await automation.windows.list()).length;
  const cards = createCardDriver(application);

  return {
    application,
    service,
    root,
    use,
    passTime,
    ...cards,
    ...listenToTranscription(application),
    async waitForTakeToEnd(): Promise<void> {
      const hasEnded = `document.querySelector(".transcription").dataset.active === "false"`;
      await passTimeUntil("the end of the take", 30 * MS_PER_SECOND, () => root.evaluate(hasEnded));
    },
    /** Lets time pass until a card asks whether the take should go on. */
    async waitForQuestion(): Promise<void> {
      // Earlier cards expire, and their window closes a while later.
      await passTimeUntil("the last card to go", MS_PER_MINUTE, async () => !(await cards.findCardPage()));
      // Counted after the last card has gone. Otherwise the window of an old card would be part of
      // the count, and its closing could hide the arrival of the new one.
      const windows = await countWindows();
      await passTimeUntil("a card", MS_PER_MINUTE, async () => (await countWindows()) > windows);
      await cards.waitForCard("Still transcribing?");
    },
  };
}

type Zorbel = Awaited<ReturnType<typeof start>>;

async function transcribeDetectedMeeting(zorbel: Zorbel): Promise<void> {
  const { application, use, answerCard, hear, waitForEnd } = zorbel;
  const user = createUser(application);
  use("Zoom");
  await answerCard("Zoom · Transcribe with Zorbel?", "Transcribe");
  await hear(0.5);
  const dock = await application.page("transcription-dock.html");
  // The microphone hears an interrupted tone.
  for (const isHeard of [true, false, true]) await dock.waitFor(`(${LIT_DOTS} > 0) === ${isHeard}`);

  // Another workspace is shown when the take ends, so opening the transcript has to lead back to
  // the meeting's page.
  await user.selectWorkspace("Tidewater");
  // Called without names, it leaves no application on the microphone, which is what ends the
  // meeting.
  use();
  await zorbel.waitForTakeToEnd();
  await waitForEnd();
  await answerCard("Transcript ready: Zoom", "Open");
  await user.shownPage("Zoom call");
}

const zorbel = await start("win32");
const { application, service, root, passTime, waitForCard, answerCard, hear, waitForEnd } = zorbel;

/**
 * Resolves to the streams that are heard, of which the first is the microphone's.
 */
async function startTake() {
  await root.click("button.transcribe");
  // Moving the clock would make a take fail that is still starting.
  await root.waitFor(`document.querySelector(".transcription").dataset.live === "true"`);
  return hear(0.5);
}

async function clickStop() {
  const dock = await application.page("transcription-dock.html");
  await dock.hover("#pill");
  await dock.click("#stop");
  return dock;
}

test("on win32, a take ends with its meeting, and the card opens the transcript", () =>
  transcribeDetectedMeeting(zorbel));

test("a take warns a user who talks for a while and can't hear the other side", async () => {
  const [microphone] = await startTake();
  await passTime(3 * MS_PER_MINUTE);
  const warning = "Zorbel can’t hear the other side";
  // Each round moves the clock by 300 ms and then waits for new sound. Without that wait, several
  // moves in a row could add up to a pause of a second and interrupt the talking. Half a minute
  // takes at most about 30,000 / 300 = 100 rounds.
  async function talkUntilWarned(): Promise<boolean> {
    const { committedBytes } = microphone!;
    // Half a minute of talking counts, with pauses of less than a second.
    await passTime(300);
    await application.waitFor("more sound", () => microphone!.committedBytes > committedBytes);
    return (await zorbel.readCards()).some((card) => card.startsWith(warning));
  }
  await application.waitFor("the warning", talkUntilWarned, { within: MS_PER_MINUTE });
  await answerCard(warning, "OK");
  await clickStop();
  await waitForEnd();
});

test("a second click on Stop leaves Zorbel in the background", async () => {
  const { windows } = application.automation;
  // Recognized by its first page, because cards and the dock have windows too.
  const findWindow = async () => (await windows.list()).find(({ pages }) => pages[0]?.id === root.id)!;
  await startTake();
  const { id } = await findWindow();
  await windows.minimize(id);
  // The take ends only when its last sound is acknowledged.
  service.transcription.acknowledgementsToLose = Number.POSITIVE_INFINITY;
  const dock = await clickStop();
  // The second click must meet a button that is already disabled, while the take is still held
  // open by the missing acknowledgements.
  await dock.waitFor(`document.querySelector("#stop").disabled`);
  await dock.click("#stop .icon");
  // Acknowledgements are allowed again before the connection is cut, so that the sound sent over
  // the next connection can be confirmed and the take can end.
  service.transcription.acknowledgementsToLose = 0;
  service.transcription.disconnect();
  await waitForEnd();
  assert.equal((await findWindow()).state, "minimized");
  await windows.restore(id);
});

test("a double click on the toolbar's Stop starts no other take", async () => {
  await startTake();
  // Taken while the first take is running, so its meeting is included. The startTake() below adds
  // one more. A take started by the second click would have added another, and the total would be
  // length + 2.
  const { length } = service.meetings.list("larkspur");
  await root.click("button.transcribe", { clickCount: 2 });
  await waitForEnd();
  // If another take had started, this click would end it.
  await startTake();
  assert.equal(service.meetings.list("larkspur").length, length + 1);
  await clickStop();
  await waitForEnd();
});

test("a take goes on if the user says so, and ends if nobody answers", async () => {
  await startTake();
  await zorbel.waitForQuestion();
  await answerCard("Still transcribing?", "Keep going");
  // The answer "Keep going" does not settle the matter for good: the question comes back later,
  // and this time it is left unanswered for two minutes.
  await zorbel.waitForQuestion();
  await passTime(2 * MS_PER_MINUTE);
  await waitForEnd();
  await waitForCard("Transcription stopped: no one answered");
});

test("a take can be paused and resumed in the tray menu, and a long pause ends it", async () => {
  await startTake();
  const [tray] = await application.automation.tray.list();
  const trayMenu = createMenuDriver(application, { tray: tray!.id });
  await trayMenu.pick("pauseTranscribing");
  // Both picks use the same menu item, so the changed label is the sign that the first has taken
  // effect.
  await trayMenu.waitForItem("pauseTranscribing", { label: "Resume Transcribing" });
  await trayMenu.pick("pauseTranscribing");
  await trayMenu.waitForItem("pauseTranscribing", { label: "Pause Transcribing" });
  const dock = await application.page("transcription-dock.html");
  await dock.hover("#pill");
  await dock.click("#pause");
  await root.waitFor(`document.querySelector(".transcription").dataset.paused === "true"`);
  // The eight minutes start only once the root page shows the take as paused, or part of them
  // would count as running time.
  await passTime(8 * MS_PER_MINUTE);
  await waitForEnd();
  await waitForCard("Transcription ended after a long pause");
});

test("a take ends after 4 hours", async () => {
  await startTake();
  // Moved in one jump and not in steps, so the take reaches its limit without stopping at the
  // question whether to go on.
  await passTime(4 * MS_PER_HOUR);
  await waitForEnd();
  await waitForCard("Transcription ended after 4 hours");
});

test("a take whose meeting was ended by others can start again", async () => {
  await startTake();
  const meeting = service.meetings.list("larkspur").at(-1)!;
  // Set directly in the service's data, as if another participant had ended the meeting.
  meeting.status = "ENDED";
  await answerCard("Transcription ended: ", "Start again");
  // The newest stream may at first still be the ended meeting's, which has sound too. Comparing
  // the hashes keeps it from passing as the new one. This take is left running, and goes away with
  // the application in the next test.
  await application.waitFor("the sound of a new meeting", () => {
    const { identity, committedBytes } = service.transcription.streams.at(-1)!;
    return identity.meetingHash !== meeting.meeting_hash && committedBytes > 0;
  });
});

test("on darwin, a take ends with its meeting, and the card opens the transcript", async () => {
  // On a busy machine, two applications at once would take too long.
  await application[Symbol.asyncDispose]();
  await transcribeDetectedMeeting(await start("darwin"));
});
