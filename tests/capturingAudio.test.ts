/*
 * Records calls with fake sound sources and checks the audio that reaches the transcription
 * service. A fixture inside the application offers the capture's methods over HTTP, so the tests
 * need no user interface. The microphone and the system audio play tones of different pitch, which
 * tells the two streams apart and shows that they arrive undistorted. The service is shared, while
 * each start has its own application and meeting.
 */
import assert from "node:assert/strict";
import { after, test } from "node:test";
import { startService } from "../service/service.ts";
import { MARA } from "../service/users.ts";
import { type StartOptions, startApplication } from "./support/application.ts";
import { createToneFile, measurePitch } from "./support/media/sound.ts";

const MICROPHONE_PITCH = 700;
/** The stand-in plays a tone of this pitch as the system audio. */
const SYSTEM_PITCH = 523;
/**
 * Turns committed bytes into seconds of sound: 48,000 bytes are half a second.
 */
const BYTES_PER_SECOND = 96_000;
/**
 * Without an id and a label, no particular microphone is chosen.
 */
const DEFAULT_MICROPHONE = { micDeviceId: null, micLabel: null };

const service = await startService();
after(() => service.stop());

/**
 * The events that come with an answer are added to those already collected, whether the call
 * succeeded or failed.
 */
interface Answer {
  readonly result?: unknown;
  readonly error?: string;
  readonly events: (string | number)[][];
}

/** Starts an application whose audio capture can be driven without its user interface. */
async function start(platform: StartOptions["platform"]) {
  const { accessToken } = await service.signIn(MARA.userHash);
  const { meeting_hash: meetingHash } = service.meetings.add("larkspur");
  const application = await startApplication({
    platform,
    network: service.network,
    microphone: createToneFile(MICROPHONE_PITCH),
    fixtures: ["controlAudioCapture"],
  });
  const { waitFor } = application;
  // The fixture prints the address at which it listens, so no method can be called before this
  // line has appeared.
  const [, url] = await application.waitForOutput(/Audio capture: (\S+)/);
  const events: string[] = [];

  async function call(method: string, ...args: unknown[]): Promise<unknown> {
    const response = await fetch(url + method, { method: "POST", body: JSON.stringify(args) });
    const answer = (await response.json()) as Answer;
    // Events are kept before an error is thrown, so that a failing call does not lose them. A name
    // and its values become one text, such as "system level 0", for patterns to match.
    events.push(...answer.events.map((event) => event.join(" ")));
    if (answer.error !== undefined) throw new Error(answer.error);
    return answer.result;
  }

  // Filters by this start's meeting, because the service also keeps the streams of earlier tests.
  const findStreams = () =>
    service.transcription.streams.filter(({ identity }) => identity.meetingHash === meetingHash);
  return {
    application,
    call,
    findStreams,
    begin: (microphone: object = DEFAULT_MICROPHONE) =>
      call("start", {
        wsBaseUrl: "wss://larkspur.palvix.test",
        meetingHash,
        accessToken,
        userId: String(MARA.userId),
        ...microphone,
      }),
    // Events arrive only with answers, so each attempt makes a call to fetch them. The search
    // covers the whole list from its start, so an event that came before this wait is found as
    // well.
    async waitForEvent(pattern: RegExp): Promise<string> {
      return waitFor(`the event ${pattern}`, async () => {
        await call("readEvents");
        return events.find((event) => pattern.test(event));
      });
    },
    /** Waits until the service has received this much more of every source. */
    async hear(seconds: number): Promise<void> {
      // Counts from what has already arrived, stream by stream. Call it after `begin`, because a
      // stream that opens later has no starting count to compare with.
      const before = findStreams().map(({ committedBytes }) => committedBytes);
      await waitFor(`${seconds} s of audio`, () =>
        findStreams().every(
          ({ committedBytes }, index) => committedBytes - before[index]! >= seconds * BYTES_PER_SECOND,
        ),
      );
    },
  };
}

for (const platform of ["darwin", "win32"] as const) {
  test(`on ${platform}, the microphone and the system audio reach the service as they sound`, async () => {
    const { application, call, begin, findStreams, hear, waitForEvent } = await start(platform);
    await using _ = application;
    // On Windows, the microphone for calls is preferred.
    const label = platform === "win32" ? "Fake Audio Input 1" : "Fake Default Audio Input";
    assert.deepEqual(await call("prepare", DEFAULT_MICROPHONE), { label, fallback: null });
    const opened = await application.automation.audio.readOpenedMicrophones();
    assert.ok(!opened.includes("communications"));
    // Taken before the capture starts, this gives the longest time that the recording can have
    // lasted; the time after the first second of sound gives the shortest.
    const startedAt = performance.now();
    await begin();
    await hear(1);
    // On a busy machine, a capture can take seconds to start.
    const heardAt = performance.now();
    // The service refuses the old token from now on.
    service.authority.expireAccessTokens();
    await waitForEvent(/^auth-expired$/);
    const { accessToken } = await service.signIn(MARA.userHash);
    // The capture goes on with the new token, and the further second of sound below proves that
    // audio flows again.
    await call("reauthenticate", accessToken);
    await hear(1);
    await call("stop");
    // If sound was heard 3 s after the start and the capture stopped after 5 s, these are 5 and 2,
    // and a stream may hold between 1.4 and 5.5 s.
    const [longest, shortest] = [startedAt, heardAt].map((time) => (performance.now() - time) / 1000);

    // The microphone's stream comes first and the system's second. The service attributes the
    // latter to another speaker.
    const [microphone, system] = findStreams();
    assert.deepEqual([microphone?.identity.isOtherSpeaker, system?.identity.isOtherSpeaker], [false, true]);
    for (const [stream, pitch] of [
      [microphone!, MICROPHONE_PITCH],
      [system!, SYSTEM_PITCH],
    ] as const) {
      assert.ok(stream.isDrained);
      // Measures the whole stream, so sound lost or repeated around the change of token could show
      // in the pitch, not only in the length.
      const measured = measurePitch(stream.bytes);
      assert.ok(Math.abs(measured - pitch) <= 5, `${measured} Hz in place of ${pitch} Hz`);
      const seconds = stream.committedBytes / BYTES_PER_SECOND;
      assert.ok(seconds > 0.7 * shortest! && seconds < longest! + 0.5, `${seconds} s in ${longest} s`);
    }
    // Stopping must also close the hidden page that captured the sound.
    const pages = await application.automation.pages.list();
    assert.deepEqual(
      pages.filter(({ url }) => url.includes("audio-capture")),
      [],
    );
  });
}

test("on Windows, the system audio follows the user to another output", async () => {
  const { application, call, begin, findStreams, hear } = await start("win32");
  await using _ = application;
  await begin();
  await hear(1);
  await application.automation.audio.setDefaultOutput();
  await hear(2);
  // The pitch is measured over everything received so far, including the change of output, so it
  // may take a while to settle on the tone.
  await application.waitFor("the tone", () => {
    const pitch = measurePitch(findStreams()[1]!.bytes);
    return Math.abs(pitch - SYSTEM_PITCH) <= 5;
  });
  await call("stop");
});

test("goes on with the default microphone when the chosen one is unplugged, and notices silence", async () => {
  // This version can capture the system's sound only along with a screen.
  const { application, call, begin, findStreams, hear, waitForEvent } = await start({
    name: "darwin",
    version: "14.0",
  });
  await using _ = application;
  const { audio } = application.automation;
  await audio.setSystemSilent(true);
  // On a busy machine, the page that lists them can take longer than it may.
  const microphone = await application.waitFor("the microphones", async () => {
    const microphones = (await call("listMicrophones")) as { deviceId: string; label: string }[];
    // Undefined until at least two microphones are listed, which keeps the wait going. The second
    // is chosen so that the default one is left to fall back on.
    return microphones[1];
  });
  const choice = { micDeviceId: microphone.deviceId, micLabel: microphone.label };
  await begin(choice);
  await hear(1);
  await audio.unplugMicrophone(microphone.label);
  // Every stream must grow by another second, so this fails if the microphone's stream stops with
  // the unplugged device.
  await hear(1);
  assert.equal(await waitForEvent(/^system level/), "system level 0");
  await call("stop");
  assert.deepEqual(
    findStreams().map(({ isDrained }) => isDrained),
    [true, true],
  );

  // Preparing again with the same choice must name the default in its place and say why the chosen
  // one is not used.
  assert.deepEqual(await call("prepare", choice), {
    label: "Fake Default Audio Input",
    fallback: { chosenLabel: microphone.label, reason: "missing" },
  });
  await call("stop");
});

test("goes on when the only microphone comes back", async () => {
  const { application, call, begin, hear } = await start("darwin");
  await using _ = application;
  const { audio } = application.automation;
  const microphones = ["Fake Default Audio Input", "Fake Audio Input 1", "Fake Audio Input 2"];
  await begin();
  await hear(1);
  // With all three unplugged there is nothing to fall back on, so the capture can only keep
  // trying.
  await audio.unplugMicrophone(...microphones);
  const countAttempts = async () => (await audio.readOpenedMicrophones()).length;
  const attempts = await countAttempts();
  // Asks for at least two further openings, so that a single late attempt does not pass for
  // repeated ones.
  await application.waitFor("another attempt", async () => (await countAttempts()) > attempts + 1);
  await audio.plugInMicrophone(microphones[0]!);
  await hear(1);
  await call("stop");
});

test("without permission or a page, a capture fails with the reason", async () => {
  const { application, call, begin, hear, waitForEvent } = await start("darwin");
  await using _ = application;
  const { pages, preferences } = application.automation;
  await preferences.setMediaAccess("microphone", "denied");
  assert.deepEqual(await call("listMicrophones"), []);
  // Listing without permission gives an empty list, while preparing fails with a reason that can
  // be shown.
  await assert.rejects(call("prepare", DEFAULT_MICROPHONE), { message: "Microphone permission denied" });

  await preferences.setMediaAccess("microphone", "granted");
  await begin();
  await hear(0.5);
  const page = (await pages.list()).find(({ url }) => url.includes("audio-capture"));
  // A crash in the middle of a recording loses sound not yet sent, so it has to be reported at
  // once and again by `stop`.
  await pages.crash(page!.id);
  await waitForEvent(
    /^error Audio capture process exited unexpectedly \(.+\); transcription integrity stopped\.$/,
  );
  await assert.rejects(call("stop"), /exited unexpectedly \(.+\) before its PCM tail was sent\.$/);
  await assert.rejects(call("setPaused", true), { message: "Audio capture window is not running" });

  // Not awaited yet, because the start must still be under way when it is stopped. The expectation
  // is attached right away, so the rejection does not go unhandled.
  const starting = assert.rejects(begin(), { message: "Audio capture startup was cancelled" });
  await application.page("audio-capture");
  await call("stop");
  await starting;
  // Neither the crash nor the cancelled start may keep a new capture from starting.
  await begin();
  await call("stop");
});
