import assert from "node:assert/strict";
import { after, test } from "node:test";
import { startService } from "../service/service.ts";
import { MS_PER_HOUR, MS_PER_MINUTE, MS_PER_SECOND } from "../src/lang/time.shared.ts";
import { createCardDriver } from "./support/cards.ts";
import { simulateMicrophoneUsers } from "./support/microphoneUsers.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createToneFile } from "./support/sound.ts";
import { listenToTranscription } from "./support/transcribing.ts";
import { createUser } from "./support/user.ts";

const TRANSCRIBE = "button.transcribe";
const LIT_DOTS = `document.querySelectorAll("#dots > [data-lit]").length`;

const environment = {
  NODE_OPTIONS: ["movableClock", "changeDelay"]
    .map((name) => `--import ${new URL(`fixtures/${name}.ts`, import.meta.url)}`)
    .join(" "),
  // On a busy machine, the page of the cards can take longer than 4 s to start, and a card needs more than 20 s.
  CHANGE_DELAY: "4000:30000,15000-20000:60000",
};

async function start(platform: "darwin" | "win32") {
  const service = await startService();
  after(() => service.stop());
  // The clock is moved by hours.
  service.authority.setAccessTokenLifetime((24 * MS_PER_HOUR) / MS_PER_SECOND);
  const { appPath, use } = simulateMicrophoneUsers({ after });
  const microphone = createToneFile(700, { isInterrupted: true });
  const application = await startSignedIn({ platform, service, appPath, microphone, environment });
  const { automation, waitFor } = application;
  // Otherwise the take would go on after its application has released the microphone.
  await automation.audio.setSystemSilent(true);
  const root = await application.page("index.html");
  const [, clock] = await application.waitForOutput(/Clock: (\S+)/);

  async function passTime(milliseconds: number): Promise<void> {
    service.authority.shiftClock(milliseconds);
    await fetch(clock!, { method: "POST", body: String(milliseconds) });
  }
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
    passTimeUntil,
    ...cards,
    ...listenToTranscription(application),
    hasEnded: () =>
      root.evaluate<boolean>(`document.querySelector(".transcription").dataset.active === "false"`),
    /** Lets time pass until a card asks whether the take should go on. */
    async waitForQuestion() {
      const windows = await countWindows();
      await passTimeUntil("a card", 30 * MS_PER_SECOND, async () => (await countWindows()) > windows);
      await cards.waitForCard("Still transcribing?");
    },
    /** Clicks a button of the only card, and waits until the window of the cards has closed. */
    async answerLastCard(text: string, button: string): Promise<void> {
      await cards.answerCard(text, button);
      await passTimeUntil("the card to go", MS_PER_MINUTE, async () => !(await cards.findCardPage()));
    },
  };
}

for (const platform of ["darwin", "win32"] as const) {
  test(`on ${platform}, a take ends by itself, and its card opens the transcript or starts again`, async () => {
    const zorbel = await start(platform);
    const { application, service, root, use, passTime, waitForCard, hear, waitForEnd } = zorbel;
    const user = createUser(application);
    use("Zoom");
    await zorbel.answerCard("Zoom · Transcribe with Zorbel?", "Transcribe");
    await hear(0.5);
    const dock = await application.page("transcription-dock.html");
    // The microphone hears a tone every other second.
    for (const isHeard of [true, false, true]) await dock.waitFor(`(${LIT_DOTS} > 0) === ${isHeard}`);

    await user.selectWorkspace("Tidewater");
    use();
    await zorbel.passTimeUntil("the end of the take", 10 * MS_PER_SECOND, zorbel.hasEnded);
    await waitForEnd();
    await zorbel.answerLastCard("Transcript ready: Zoom", "Open");
    await user.shownPage("Zoom call");

    await root.click(TRANSCRIBE);
    await hear(0.5);
    await zorbel.waitForQuestion();
    await zorbel.answerLastCard("Still transcribing?", "Keep going");
    assert.equal(await zorbel.hasEnded(), false);
    await zorbel.waitForQuestion();
    await passTime(2 * MS_PER_MINUTE);
    await waitForEnd();
    await waitForCard("Transcription stopped: no one answered");

    await root.click(TRANSCRIBE);
    await hear(0.5);
    const pausedDock = await application.page("transcription-dock.html");
    await pausedDock.hover("#pill");
    await pausedDock.click("#pause");
    await root.waitFor(`document.querySelector(".transcription").dataset.paused === "true"`);
    await passTime(8 * MS_PER_MINUTE);
    await waitForEnd();
    await waitForCard("Transcription ended after a long pause");

    await root.click(TRANSCRIBE);
    await hear(0.5);
    await passTime(4 * MS_PER_HOUR);
    await waitForEnd();
    await waitForCard("Transcription ended after 4 hours");

    await root.click(TRANSCRIBE);
    await hear(0.5);
    const meeting = service.meetings.list("larkspur").at(-1)!;
    meeting.status = "ENDED";
    await zorbel.answerCard("Transcription ended: ", "Start again");
    await application.waitFor("the sound of a new meeting", () => {
      const { identity, committedBytes } = service.transcription.streams.at(-1)!;
      return identity.meetingHash !== meeting.meeting_hash && committedBytes > 0;
    });
  });
}
