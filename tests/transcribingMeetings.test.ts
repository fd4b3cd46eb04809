/*
 * Takes meetings from the click that starts a transcription to their end on the test service, and
 * checks both sides: what the user is shown, and which audio streams and meeting steps the service
 * has recorded. The tests each call start for an application of their own, so they share nothing
 * but the constants. Inside a test the order counts: where a take is disturbed, its sound is
 * waited for first, and the stream and meeting objects picked up early are read again later, when
 * the service has changed them.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { MARA } from "../service/users.ts";
import { assertAccessible } from "./support/accessibility.ts";
import { pickFromTopBarMenu } from "./support/accounts/accounts.ts";
import type { StartOptions } from "./support/application.ts";
import { createCardDriver } from "./support/cards.ts";
import { createToneFile, measurePitch } from "./support/media/sound.ts";
import { BYTES_PER_SECOND, listenToTranscription } from "./support/media/transcribing.ts";
import { startSignedIn } from "./support/signedIn.ts";
import { createUser } from "./support/user.ts";

/**
 * The two pitches lie 177 Hz apart, far more than the 5 Hz that the comparison below allows, so a
 * test in which the two streams are swapped can't pass.
 */
const MICROPHONE_PITCH = 700;
/** The stand-in plays a tone of this pitch as the system audio. */
const SYSTEM_PITCH = 523;
const MICROPHONE = "Fake Audio Input 2";
const TRANSCRIBE = "button.transcribe";
/**
 * An element whose content needs more room than its box has a larger scroll size than client size.
 * The result is a list of texts, not a count, so that a failure names what is cut off.
 */
const CUT_OFF_TEXTS = `[...document.querySelectorAll(".title, .subtitle")]
  .filter((text) => text.scrollHeight > text.clientHeight || text.scrollWidth > text.clientWidth)
  .map((text) => text.innerText)`;

async function start(platform: StartOptions["platform"]) {
  const microphone = createToneFile(MICROPHONE_PITCH);
  const application = await startSignedIn({ platform, microphone });
  const user = createUser(application);
  const root = await user.rootPage();
  return {
    application,
    user,
    root,
    ...createCardDriver(application),
    ...listenToTranscription(application),
  };
}

for (const platform of ["darwin", "win32"] as const) {
  test(`on ${platform}, both sides of a meeting are transcribed, and the user learns what is missing`, async () => {
    const { application, root, user, hear, waitForEnd, waitForCard } = await start(platform);
    const { automation, service, waitFor } = application;
    // On a busy machine, the microphones may not be listed in time.
    await waitFor("the microphones", async () => {
      // Each round closes the menu and opens it again, to read a newly built list. The round that
      // succeeds leaves the menu open for the pick below.
      await automation.menus.close();
      await root.click('button[aria-label="Microphone settings"]');
      const menu = await waitFor("the menu", () => automation.menus.readOpen());
      return menu.items.some(({ label }) => label === MICROPHONE);
    });
    await automation.menus.pick("open", MICROPHONE);

    await root.click(TRANSCRIBE);
    const [microphone, system] = await hear(3);
    for (const [stream, pitch] of [
      [microphone!, MICROPHONE_PITCH],
      [system!, SYSTEM_PITCH],
    ] as const) {
      const measured = measurePitch(stream.bytes.subarray(-BYTES_PER_SECOND));
      assert.ok(Math.abs(measured - pitch) <= 5, `${measured} Hz in place of ${pitch} Hz`);
    }
    const meeting = service.meetings.list("larkspur").at(-1)!;
    const page = await user.shownPage(meeting.name);
    assert.ok(await page.evaluate(`location.href.endsWith("?meetingScope=live_meeting#transcription")`));
    // The promise takes the first state that has a label. States without one are passed over, and
    // later calls of use change nothing, because a promise settles once.
    const usedMicrophone = await page.evaluate(
      "new Promise((use) => Zorbel.onTranscriptionState((state) => state?.micLabel && use(state.micLabel)))",
    );
    assert.equal(usedMicrophone, MICROPHONE);

    const dock = await application.page("transcription-dock.html");
    await dock.hover("#pill");
    await dock.waitFor(`document.querySelector("#lines").innerText.includes("${SYSTEM_PITCH} Hz")`);
    await assertAccessible(dock);
    // Kept as an expression, so that it is evaluated anew each time: once another line is
    // appended, it yields a different element from the one in selected. The selection is checked
    // after that change, so a dock that replaced its older lines while adding new ones would lose
    // it and fail.
    const lastLine = `document.querySelector("#lines p:nth-last-child(2)")`;
    await dock.evaluate(`selected = ${lastLine}; getSelection().selectAllChildren(selected)`);
    await dock.waitFor(`${lastLine} !== selected`);
    assert.notEqual(await dock.evaluate("getSelection().toString()"), "");
    await dock.click("#stop");
    await waitForEnd();
    assert.deepEqual(meeting.steps, ["pause", "left", "close"]);

    await automation.audio.unplugMicrophone(MICROPHONE);
    await root.click(TRANSCRIBE);
    const other = platform === "win32" ? "Fake Audio Input 1" : "Fake Default Audio Input";
    await waitForCard(
      "Using a different microphone",
      `${MICROPHONE} isn’t connected. Recording from ${other}.`,
    );
    await hear(1);
    service.transcription.cannotSave = true;
    const secondDock = await application.page("transcription-dock.html");
    await secondDock.hover("#pill");
    await secondDock.click("#pause");
    const cards = await waitForCard(
      "Part of the transcript may be missing",
      "Transcription continues when you resume.",
    );
    assert.deepEqual(await cards.evaluate(CUT_OFF_TEXTS), []);
  });
}

test("a workspace's page starts and stops a take, and a take survives a pause, a lock and expired tokens", async () => {
  const { application, root, user, hear, waitForEnd } = await start("win32");
  const { automation, service, waitFor } = application;
  const home = await user.shownPage("Larkspur");
  await home.click("a", { text: /Meetings/ });
  await home.click("a", { text: "Weekly round" });
  await home.click("button", { text: "Transcribe" });
  const [before] = await hear(1);

  service.authority.expireAccessTokens();
  // The argument is in seconds of sound. If the first stream had 2 seconds committed when the
  // tokens expired, this waits for 3, so sound from before can't satisfy it.
  await hear(before!.committedBytes / BYTES_PER_SECOND + 1);
  const waitForPause = (isPaused: boolean) =>
    root.waitFor(`(document.querySelector(".transcription").dataset.paused === "true") === ${isPaused}`);
  await automation.power.setIdleState("locked");
  await automation.power.raise("lock-screen");
  await waitForPause(true);
  await waitFor("the paused streams to end", () => before!.isDrained);
  await automation.power.setIdleState("active");
  await automation.power.raise("unlock-screen");
  await waitForPause(false);
  await hear(1);
  // Two streams, one for each side, before the lock and two after it make 4. A higher count would
  // mean that something besides the unlock, such as the expired tokens, had opened new ones.
  assert.equal(service.transcription.streams.length, 4);

  // From here on no acknowledgement arrives, so the take can't learn that its last audio was
  // received. The tokens expire in that state, and the meeting still has to reach its end.
  service.transcription.acknowledgementsToLose = Number.POSITIVE_INFINITY;
  await home.click("button", { text: "Stop" });
  await root.waitFor(`document.querySelector(".transcription").dataset.active === "false"`);
  // The last audio is still waiting for its acknowledgement.
  service.authority.expireAccessTokens();
  await waitForEnd();
  await home.waitFor(`document.body.innerText.includes("Ended")`);
  assert.deepEqual(
    await root.evaluate(`document.querySelectorAll(".workspace:not([hidden]) .tab").length`),
    0,
  );
});

test("a take that the computer's sleep has stopped goes on in a new meeting, and a quit saves its end", async () => {
  const { application, root, user, hear, waitForEnd, answerCard } = await start("darwin");
  const { automation, service } = application;
  await root.click(TRANSCRIBE);
  await hear(1);
  await automation.power.raise("suspend");
  await waitForEnd();
  await automation.power.raise("resume");
  await answerCard("Transcription stopped while your Mac was asleep", "Resume");
  const streams = await hear(1);

  // The quit isn't awaited here, because it can't finish until the question in the next line is
  // answered.
  const exit = application.quit();
  assert.equal(await user.answer("Stop and leave"), "Stop transcribing and leave?");
  assert.equal((await exit).code, 0);
  assert.deepEqual(
    streams.map(({ isDrained }) => isDrained),
    [true, true],
  );
  const [first, second] = service.meetings.list("larkspur").slice(-2);
  assert.deepEqual([first!.status, second!.status], ["ENDED", "ENDED"]);
});

test("a take that has failed goes on in its meeting, until the meeting ends on the service", async () => {
  const { application, root, hear, answerCard, waitForCard } = await start("win32");
  const { service, waitFor } = application;
  await root.click(TRANSCRIBE);
  await hear(1);
  const meeting = service.meetings.list("larkspur").at(-1)!;
  service.transcription.disconnect(1008, "KEY:REJECTED");
  await answerCard("Transcription Stopped", "Try again");
  await waitFor("the sound of the second try", () => {
    // The first two streams belong to the failed try. The length is compared as well, because
    // every is true for an empty list, which would end the wait before the second try has begun.
    const streams = service.transcription.streams.slice(2);
    return streams.length === 2 && streams.every(({ committedBytes }) => committedBytes > 0);
  });
  // Strict equality compares the objects themselves, so the second try must have gone on in the
  // same meeting. The empty steps show that the failure neither paused, left nor closed it.
  assert.equal(service.meetings.list("larkspur").at(-1), meeting);
  assert.deepEqual(meeting.steps, []);

  meeting.status = "ENDED";
  await waitForCard("Transcription ended");
  await root.waitFor(`document.querySelector(".transcription").dataset.active === "false"`);
});

test("signing out first ends the take, with all of its sound", async () => {
  const { application, root, user, hear, waitForEnd } = await start("darwin");
  await root.click(TRANSCRIBE);
  await hear(1);
  await pickFromTopBarMenu(application, `Disconnect ${MARA.email}`);
  await user.answer("Disconnect");
  await waitForEnd();
});

test("a denied microphone leads to the system's settings", async () => {
  const { application, root, user } = await start("darwin");
  // Access is denied before the first click, so the refusal is in force when the take is begun.
  await application.automation.preferences.setMediaAccess("microphone", "denied");
  await root.click(TRANSCRIBE);
  const { title, detail } = await user.waitForMessageBox();
  assert.deepEqual(
    [title, detail],
    ["Transcription Failed", "Allow microphone access for Zorbel in your system settings, then try again."],
  );
  await user.answer("Cancel");
  await root.waitFor(`document.querySelector(".transcription").dataset.active === "false"`);
});
