/*
 * Exercises screen sharing from the page's `getDisplayMedia` call to the session's handler and
 * back. The application hook is replaced by one that draws a plain green 80 by 60 picture for a
 * single source id, so the tests can check the captured pixels. Each test uses a partition of its
 * own, which keeps the handlers of one from answering the other.
 */
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import type { Streams } from "electron";
import { connectApplication } from "../applicationHooks.ts";
import { stopBrowsers } from "../browser/browser.ts";
import { openPage, serve, type TestServer } from "../fixture.ts";
import type { Page } from "../pages/chromiumPage.ts";
import { pageControl, type WebContents } from "../pages/webContents.ts";
import { type Session, session } from "../session/session.ts";

const SOURCE = { id: "screen:0:0", name: "Screen 1" };

let server: TestServer;

before(async () => {
  server = await serve({ "/": "<title>Shares</title>" });
  // Null for any other id stands for a source that has gone, which the second test relies on.
  connectApplication({
    drawCaptureSource: async (id) =>
      id === SOURCE.id
        ? { width: 80, height: 60, layers: [{ x: 0, y: 0, width: 80, height: 60, color: "rgb(0 128 0)" }] }
        : null,
  });
});

after(async () => {
  server.close();
  await stopBrowsers();
});

async function openSharingPage(partition: string): Promise<{ own: Session; page: WebContents }> {
  const own = session.fromPartition(partition);
  const page = openPage({ session: own as never });
  await page.loadURL(`${server.origin}/`);
  return { own, page };
}

/**
 * Gives the kinds of the tracks, such as "audio,video", or the name of the error. The stream stays
 * in a global for the scripts that follow.
 */
const CAPTURE = `navigator.mediaDevices.getDisplayMedia({ video: true, audio: true })
  .then((stream) => (globalThis.stream = stream).getTracks().map(({ kind }) => kind).join(), ({ name }) => name)`;

test("the stream shows the picked source, plays a tone, and ends with its source", async () => {
  const { own, page } = await openSharingPage("sharing");
  const requests: object[] = [];
  own.setDisplayMediaRequestHandler(({ frame, ...request }, answer) => {
    // The frame is compared by identity and left out of the recorded request, which can then be
    // compared as plain data.
    requests.push({ ...request, isMainFrame: frame === (page.mainFrame as unknown) });
    answer({ video: SOURCE, audio: "loopback" });
  });
  // The second argument runs the script as a user gesture, which the request reports as
  // `userGesture: true`.
  assert.equal(await page.executeJavaScript(CAPTURE, true), "audio,video");
  assert.deepEqual(requests, [
    {
      securityOrigin: `${server.origin}/`,
      audioRequested: true,
      videoRequested: true,
      userGesture: true,
      isMainFrame: true,
    },
  ]);

  const color = await page.executeJavaScript(`(async () => {
    const video = Object.assign(document.createElement("video"), { srcObject: stream, muted: true });
    await video.play();
    const context = new OffscreenCanvas(80, 60).getContext("2d");
    context.drawImage(video, 0, 0);
    return [video.videoWidth, video.videoHeight, ...context.getImageData(40, 30, 1, 1).data];
  })()`);
  const [width, height, red, green, blue] = color as number[];
  assert.deepEqual([width, height], [80, 60]);
  // The pixel is read from the middle of the picture, with some tolerance because video does not
  // carry colours exactly.
  assert.ok(red! < 20 && Math.abs(green! - 128) < 20 && blue! < 20, `${color}`);

  // Polls until the loudest frequency bin exceeds -40 dB, since the first readings may precede the
  // tone. A bin is `sampleRate / 8192` wide: at 48,000 Hz that is about 5.9 Hz, so the nearest bin
  // to 523 Hz lies well within the tolerance of 10.
  const pitch = await page.executeJavaScript(`(async () => {
    const context = new AudioContext();
    const analyser = new AnalyserNode(context, { fftSize: 8192 });
    context.createMediaStreamSource(stream).connect(analyser);
    const levels = new Float32Array(analyser.frequencyBinCount);
    for (;;) {
      await new Promise((resolve) => setTimeout(resolve, 50));
      analyser.getFloatFrequencyData(levels);
      const loudest = levels.indexOf(Math.max(...levels));
      if (levels[loudest] > -40) return loudest * context.sampleRate / analyser.fftSize;
    }
  })()`);
  assert.ok(Math.abs((pitch as number) - 523) < 10, `${pitch} Hz`);

  // The closing `0` is the script's result; without it the call would wait for the promise, which
  // only settles after the dispatch below. The cloned video track makes three tracks in all, and
  // each must end with its source.
  await page.executeJavaScript(`globalThis.ended = Promise.all(
    [...stream.getTracks(), stream.getVideoTracks()[0].clone()].map((track) => new Promise((resolve) =>
      track.addEventListener("ended", ({ isTrusted }) => resolve(isTrusted && track.readyState))))); 0`);
  const { frames, reports, worlds } = pageControl(page) as Page;
  for (const kind of ["audio", "video"]) reports.dispatch(frames.main, worlds.settings.changeCapture, kind);
  assert.deepEqual(await page.executeJavaScript("ended"), ["ended", "ended", "ended"]);
  page.close();
});

test("a refused request rejects, and the callback throws unless it gets a video or null", async () => {
  const { own, page } = await openSharingPage("refusing");
  // No handler has been set on this session yet.
  assert.equal(await page.executeJavaScript(CAPTURE, true), "NotSupportedError");

  const errors: unknown[] = [];
  const answerWith = (streams: Streams | null) =>
    own.setDisplayMediaRequestHandler((_request, answer) => {
      // The exception is thrown into the handler, not into the page, so it has to be caught here
      // to be compared.
      try {
        answer(streams as Streams);
      } catch (error) {
        errors.push((error as Error).message);
      }
    });
  answerWith(null);
  assert.equal(await page.executeJavaScript(CAPTURE, true), "AbortError");
  // Null is a proper refusal: the page gets the same error as for an empty object, but the
  // callback does not throw.
  assert.deepEqual(errors, []);
  answerWith({});
  assert.equal(await page.executeJavaScript(CAPTURE, true), "AbortError");
  assert.deepEqual(errors, ["Video was requested, but no video stream was provided"]);
  answerWith({ video: { id: "window:9:0", name: "Closed" } });
  assert.equal(await page.executeJavaScript(CAPTURE, true), "NotReadableError");

  // The handler set next offers a valid source, so the error can only come from the permission,
  // which is asked first.
  own.setPermissionRequestHandler((_contents, _permission, answer) => answer(false));
  answerWith({ video: SOURCE });
  assert.equal(await page.executeJavaScript(CAPTURE, true), "NotAllowedError");
  page.close();
});
