import assert from "node:assert/strict";
import { after, test } from "node:test";
import { startService } from "../service/service.ts";
import { simulateMicrophoneUsers } from "./support/microphoneUsers.ts";
import { type SignedInOptions, startSignedIn } from "./support/signedIn.ts";

const environment = {
  NODE_OPTIONS: `--import ${new URL("fixtures/changeDelay.ts", import.meta.url)}`,
  // On a busy machine, the page of the cards can take longer than that to start.
  CHANGE_DELAY: "4000:30000",
};

async function start(options: SignedInOptions) {
  const application = await startSignedIn({ ...options, environment });
  return {
    application,
    /** Waits for a card that shows this text, and returns its page. */
    async waitForCard(text: string) {
      const card = await application.page("native-card.html");
      await card.waitFor(`document.body.innerText.includes(${JSON.stringify(text)})`);
      return card;
    },
  };
}

for (const platform of ["darwin", "win32"] as const) {
  test(`on ${platform}, offers to transcribe when a meeting application uses the microphone`, async () => {
    const { appPath, use } = simulateMicrophoneUsers({ after });
    const { application, waitForCard } = await start({ platform, appPath });
    use("Recorder", "Zoom");
    const card = await waitForCard("Zoom · Transcribe with Zorbel?");
    await card.click("button", { text: "Transcribe" });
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
  service.meetings.schedule("larkspur", Date.now() + 30_000, { name: "Harbour Museum" });
  const { waitForCard } = await start({ platform: "win32", service });
  const card = await waitForCard("Starting now · Zoom");
  assert.ok(await card.evaluate(`document.body.innerText.includes("Harbour Museum")`));
});
