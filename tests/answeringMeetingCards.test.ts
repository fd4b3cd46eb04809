/*
 * Simulates applications that use the microphone and answers the cards that offer to transcribe
 * their meetings. Each test starts its own application, with the reminder delay shortened.
 */
import { after, test } from "node:test";
import { createCardDriver } from "./support/cards.ts";
import { waitForDialog } from "./support/dialog.ts";
import { simulateMicrophoneUsers } from "./support/media/microphoneUsers.ts";
import { startSignedIn } from "./support/signedIn.ts";

/** Reminders come after 5 minutes. */
const delays = ["300000:500:scheduleRemindLater"];

/**
 * `use` names the applications that hold the microphone from then on, which is what brings up an
 * offer.
 */
async function start(platform: "darwin" | "win32") {
  const { appPath, use } = simulateMicrophoneUsers({ after });
  const application = await startSignedIn({ platform, appPath, delays });
  const { waitForCard } = createCardDriver(application);
  return {
    application,
    use,
    waitForOffer: (appName: string) => waitForCard(`${appName} · Transcribe with Zorbel?`),
  };
}

for (const platform of ["darwin", "win32"] as const) {
  test(`on ${platform}, a declined meeting is not offered again after a restart`, async () => {
    const { application, use, waitForOffer } = await start(platform);
    use("Slack");
    await (await waitForOffer("Slack")).click("button", { text: "Not now" });
    // The exit is awaited first, so the restart can only know of the refusal from what was saved.
    await application.quit();
    await application.restart();
    await application.waitForOutput(/Meeting activity detected/);
    // If Slack's meeting were offered again, Zoom's would not be.
    use("Slack", "Zoom");
    await waitForOffer("Zoom");
  });
}

test("the card's menu puts a meeting off, mutes its application and opens the settings", async () => {
  const { application, use, waitForOffer } = await start("win32");
  const { menus } = application.automation;
  const choose = async (appName: string, label: string) => {
    await (await waitForOffer(appName)).click("button.menu");
    // The menu opens some time after the click, and picking from it earlier would find nothing
    // open.
    await application.waitFor("the card's menu", () => menus.readOpen());
    await menus.pick("open", label);
  };
  use("Slack");
  await choose("Slack", "Remind Me in 5 Minutes");
  // This waits for a second card for Slack, which is the reminder just asked for, so the line also
  // proves that it comes.
  await choose("Slack", "Never for Slack");
  // Slack is muted by now, so with both in use the offer has to be for Zoom.
  use("Slack", "Zoom");
  await choose("Zoom", "Transcribe Settings…");
  // The first application that is not selected in the settings must be Slack, which shows that
  // muting it was stored there.
  const dialog = await waitForDialog(application);
  await dialog.waitFor(
    `document.querySelector(".apps .setting:not([data-selected])")?.innerText === "Slack"`,
  );
});
