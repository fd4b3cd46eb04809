/*
 * Checks the two occasions on which a card offers to transcribe a meeting: an application takes
 * the microphone, or a meeting in the calendar is about to start. Each test starts an application
 * of its own and reads its cards.
 */
import { after, test } from "node:test";
import { startService } from "../service/service.ts";
import { createCardDriver } from "./support/cards.ts";
import { simulateMicrophoneUsers } from "./support/media/microphoneUsers.ts";
import { type SignedInOptions, startSignedIn } from "./support/signedIn.ts";

async function start(options: SignedInOptions) {
  const application = await startSignedIn(options);
  return { application, ...createCardDriver(application) };
}

for (const platform of ["darwin", "win32"] as const) {
  test(`on ${platform}, offers to transcribe when a meeting application uses the microphone`, async () => {
    const { appPath, use } = simulateMicrophoneUsers({ after });
    const { application, answerCard } = await start({ platform, appPath });
    use("Recorder", "Zoom");
    await answerCard("Zoom · Transcribe with Zorbel?", "Transcribe");
    // Accepting the offer is not enough: two separate streams must have committed some sound.
    await application.waitFor(
      "the sound of the meeting",
      () =>
        application.service.transcription.streams.filter(({ committedBytes }) => committedBytes > 0)
          .length === 2,
    );
  });
}

test("offers to transcribe a meeting of the calendar when it starts", async () => {
  const service = await startService();
  after(() => service.stop());
  // The 30 s count from before the application starts, so its launch uses up part of them.
  service.meetings.schedule("larkspur", Date.now() + 30_000, { name: "Harbour Museum" });
  const { waitForCard } = await start({ platform: "win32", service });
  await waitForCard("Harbour Museum", "Starting now · Zoom");
});
