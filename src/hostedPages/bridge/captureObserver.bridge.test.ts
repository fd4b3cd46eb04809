/*
 * Checks how captures are counted and reported, with the tracking code running in a fake page.
 * `startPage` builds the media classes and loads the bridge, which wraps them. A test then
 * captures with `shareScreen` or `useDevice`, ends tracks as a page, a device or the main process
 * would, and reads the outcome with `takeReports`. Some reports wait for a timer, and timers are
 * mocked, so these appear when `takeReports` moves the clock.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { loadWorkspaceBridge } from "../../testing/testBridge.ts";

/** Starts the bridge in a page with fake media classes. Each page has its own, as their prototypes get patched. */
function startPage(t: TestContext, { canShareScreen = true } = {}) {
  t.mock.timers.enable({ apis: ["setTimeout"] });

  class MediaStreamTrack extends EventTarget {
    readonly #kind: string;
    #readyState = "live";
    constructor(kind: string) {
      super();
      this.#kind = kind;
    }
    /**
     * The tracking code looks up this getter and that of `readyState` along the prototype chain,
     * and refuses to install itself without them, so plain fields would not do.
     */
    get kind() {
      return this.#kind;
    }
    get readyState() {
      return this.#readyState;
    }
    /**
     * Emits no 'ended', as in browsers, so a page's own stop is noticed through the wrapper alone.
     */
    stop() {
      this.#readyState = "ended";
    }
    clone() {
      return new MediaStreamTrack(this.#kind);
    }
    /**
     * The state changes first, because the tracking code ignores 'ended' from a track that is
     * still live. A script's event is untrusted, so `isTrusted` gets an own getter, which is where
     * the tracking code reads it.
     */
    unplug({ isTrusted = true } = {}) {
      this.#readyState = "ended";
      this.dispatchEvent(Object.defineProperty(new Event("ended"), "isTrusted", { get: () => isTrusted }));
    }
  }

  class MediaStream {
    readonly tracks: MediaStreamTrack[];
    constructor(...kinds: string[]) {
      this.tracks = kinds.map((kind) => new MediaStreamTrack(kind));
    }
    getTracks() {
      return this.tracks;
    }
    getVideoTracks() {
      return this.tracks.filter(({ kind }) => kind === "video");
    }
    /** Chromium does not promise to keep the order. */
    clone() {
      // Video, audio comes back as audio, video. The positions no longer match, so the tracking
      // code has to go by kind.
      return new MediaStream(...this.tracks.map(({ kind }) => kind).sort());
    }
  }

  let outcome: () => unknown = () => new MediaStream("video");
  /** Returns a promise of the page's own realm, as Chromium does. */
  const capture = (_constraints: object): Promise<MediaStream> => bridge.window.window.Promise.try(outcome);
  const mediaDevices = { getUserMedia: capture, getDisplayMedia: canShareScreen ? capture : undefined };
  const bridge = loadWorkspaceBridge({
    globals: { navigator: { mediaDevices }, MediaStream, MediaStreamTrack, EventTarget, Event, DOMException },
  });

  return {
    ...bridge,
    MediaStream,
    MediaStreamTrack,
    shareScreen(result: () => unknown = () => new MediaStream("video", "audio")) {
      outcome = result;
      return mediaDevices.getDisplayMedia!({});
    },
    getUserMedia: (constraints: object) => mediaDevices.getUserMedia(constraints),
    useDevice(kind: string, result: () => unknown = () => new MediaStream(kind)) {
      outcome = result;
      return mediaDevices.getUserMedia({ [kind]: true });
    },
    /** Lets the current task end, and returns what was reported since the last call. */
    takeReports(): string[] {
      // The idle check has a delay of 0 ms, so one tick is enough. `{ mediaType: "audio", state:
      // "active" }` then reads "audio active", while a report on the screen is its state alone.
      t.mock.timers.tick(1);
      return bridge.takeMessages().map(([, report]) => Object.values(report as object).join(" "));
    },
  };
}

/**
 * Returns a function, so that the rejected promise is created when the capture is requested and
 * its rejection gets handled.
 */
const refuse =
  (name: string, message = "No") =>
  () =>
    Promise.reject(new DOMException(message, name));

test("reports that it is ready only if it could install itself", async (t) => {
  for (const canShareScreen of [true, false]) {
    await t.test(canShareScreen ? "with getDisplayMedia" : "without", (t) => {
      // Without `getDisplayMedia` the outcome is "not-applicable", which is neither reported as
      // ready nor logged as an error.
      const { startUpMessages, logs } = startPage(t, { canShareScreen });
      assert.deepEqual(
        [JSON.stringify(startUpMessages).includes("observer-ready"), logs],
        [canShareScreen, []],
      );
    });
  }
});

test("a screen capture lasts until its last track and its last clone have ended", async (t) => {
  const { shareScreen, takeReports, MediaStreamTrack } = startPage(t);
  const stream = await shareScreen();
  assert.deepEqual(takeReports(), ["active"]);
  // Five tracks: two originals, one copied track and two from a cloned stream. Four stops report
  // nothing. The fifth goes through the prototype's method, which is wrapped as well.
  const tracks = [...stream.tracks, stream.tracks[0]!.clone(), ...stream.clone().tracks];
  const last = tracks.pop()!;
  for (const track of tracks) track.stop();
  assert.deepEqual(takeReports(), []);
  MediaStreamTrack.prototype.stop.call(last);
  assert.deepEqual(takeReports(), ["tracked-stop"]);
});

test("errors reach the page, and only a source that does not start counts as a failed capture", async (t) => {
  const { shareScreen, takeReports, MediaStream } = startPage(t);
  await assert.rejects(shareScreen(refuse("NotAllowedError")), { name: "NotAllowedError" });
  await assert.rejects(shareScreen(refuse("AbortError", "Error starting capture")), { name: "AbortError" });
  await assert.rejects(
    shareScreen(() => Promise.reject(new TypeError("No"))),
    TypeError,
  );
  // A stream without video is handed over untracked, so its end goes unreported.
  (await shareScreen(() => new MediaStream("audio"))).tracks[0]!.stop();
  assert.deepEqual(takeReports(), []);
  await assert.rejects(shareScreen(refuse("NotReadableError")), { name: "NotReadableError" });
  assert.deepEqual(takeReports(), ["capture-failed"]);
  // The name is that of the earlier "Error starting capture", so the message alone makes this one
  // count as a failed capture.
  const timeOut = refuse("AbortError", "Timeout starting video source");
  await assert.rejects(shareScreen(timeOut), { name: "AbortError" });
  assert.deepEqual(takeReports(), ["capture-failed"]);
});

test("refuses to capture the screen as a device, which would bypass the picker", async (t) => {
  const { getUserMedia } = startPage(t);
  const screen = { mandatory: { chromeMediaSource: "desktop" } };
  for (const constraints of [{ video: screen }, { audio: screen, video: true }]) {
    await assert.rejects(getUserMedia(constraints), { name: "NotAllowedError" });
  }
});

test("the main process can stop a capture, even after the page has replaced the APIs", async (t) => {
  const { shareScreen, useDevice, takeReports, push, window, MediaStreamTrack } = startPage(t);
  push("screen-sharing/stop");
  assert.deepEqual(takeReports(), []);
  const { tracks } = await shareScreen();
  const microphone = (await useDevice("audio")).tracks[0]!;
  // Calling `stop` from the listener schedules an idle check in the middle of the main process's
  // stop. Unless that check is cancelled, "tracked-stop" is reported twice.
  const onEnded = t.mock.fn(({ target }) => target.stop());
  for (const track of tracks) track.addEventListener("ended", onEnded);
  takeReports();

  MediaStreamTrack.prototype.stop = () => {};
  Object.assign(window, { Event: undefined, setTimeout: undefined });
  push("screen-sharing/stop");
  assert.deepEqual(
    [...tracks, microphone].map(({ readyState }) => readyState),
    ["ended", "ended", "live"],
  );
  assert.equal(onEnded.mock.callCount(), 2);
  assert.deepEqual(takeReports(), ["tracked-stop"]);
});

test("a stop also ends what the page copied in a `then` of its own", async (t) => {
  const { window, shareScreen, push } = startPage(t);
  const { prototype } = window.window.Promise;
  const { then } = prototype;
  const copies: { readonly readyState: string }[] = [];
  // `await` uses a promise directly only if its `constructor` is the realm's `Promise`. With
  // `Object` it would call the page's `then`, whose copy would be made before tracking starts and
  // stay live. The tracking code therefore sets an own `constructor`, and the page's `then` first
  // sees the stream once it is tracked.
  prototype.constructor = Object;
  t.mock.method(prototype, "then", function (this: unknown, onFulfilled: (stream: unknown) => unknown) {
    return then.call(this, (stream: { readonly tracks: { clone(): (typeof copies)[0] }[] }) => {
      copies.push(stream.tracks[0]!.clone());
      return onFulfilled(stream);
    });
  });
  await shareScreen();
  push("screen-sharing/stop");
  assert.deepEqual(
    copies.map(({ readyState }) => readyState),
    ["ended"],
  );
});

test("a stop also ends a capture whose source the user was still choosing", async (t) => {
  const { shareScreen, takeReports, push, MediaStream } = startPage(t);
  const stream = new MediaStream("video");
  // Not awaited, so the stop arrives while no track is counted. The tracking code sees that its
  // count of stops has changed since the request, and ends the new tracks itself.
  const request = shareScreen(() => stream);
  push("screen-sharing/stop");
  await assert.rejects(request, { name: "AbortError", message: "Screen capture was stopped" });
  assert.deepEqual([stream.tracks[0]!.readyState, takeReports()], ["ended", ["active", "tracked-stop"]]);
});

test("reports each kind of device as it comes into use and goes out of use", async (t) => {
  const { useDevice, takeReports, MediaStream } = startPage(t);
  const [microphone, camera] = [await useDevice("audio"), await useDevice("video")];
  assert.deepEqual(takeReports(), ["audio active", "video active"]);

  // The microphone is still live, so this refusal must not report audio as inactive.
  await assert.rejects(useDevice("audio", refuse("NotAllowedError")));
  camera.tracks[0]!.unplug();
  assert.deepEqual(takeReports(), ["video inactive-source-ended"]);

  // Switching to another microphone leaves no gap in which the page would lose its permission.
  const choice = Promise.withResolvers();
  // The stop schedules an idle check, which the next request cancels. The count still goes from 0
  // to 1 with the new track, so "audio active" is reported again without an "inactive" before it.
  microphone.tracks[0]!.stop();
  const request = useDevice("audio", () => choice.promise);
  assert.deepEqual(takeReports(), []);
  choice.resolve(new MediaStream("audio"));
  (await request).tracks[0]!.stop();
  assert.deepEqual(takeReports(), ["audio active", "audio inactive"]);

  await assert.rejects(useDevice("video", refuse("NotAllowedError")));
  assert.deepEqual(takeReports(), ["video inactive"]);
});

test("a lost device is reported as such even if the page finds no other one at once", async (t) => {
  const { useDevice, takeReports } = startPage(t);
  const { tracks } = await useDevice("audio");
  const copy = tracks[0]!.clone();
  let retry: Promise<unknown> | undefined;
  // The tracking code's own listener was added earlier and has noted the loss. Stopping the copy
  // brings the count to 0, the retry holds the report back, and its failure lets it out, still
  // marked as a lost source.
  tracks[0]!.addEventListener("ended", () => {
    copy.stop();
    retry = useDevice("audio", refuse("NotFoundError"));
  });
  tracks[0]!.unplug();
  await assert.rejects(retry!, { name: "NotFoundError" });
  assert.deepEqual(takeReports(), ["audio active", "audio inactive-source-ended"]);

  const [lost, other] = [await useDevice("audio"), await useDevice("audio")];
  // The other microphone keeps audio in use, and the check forgets the loss, so the later stop
  // reads plain "inactive".
  lost.tracks[0]!.unplug();
  assert.deepEqual(takeReports(), ["audio active"]);
  other.tracks[0]!.stop();
  assert.deepEqual(takeReports(), ["audio inactive"]);
});

test("the page's scripts can forge neither a report nor an unplugged device", async (t) => {
  const { window, useDevice, shareScreen, takeReports } = startPage(t);
  const [camera, screen] = [await useDevice("video"), await shareScreen()];
  takeReports();
  window.__zorbelScreenSharingObserver.reportState("guess", "tracked-stop");
  window.__zorbelScreenSharingObserver.reportUserMediaState("guess", "active", "audio");
  // The property is not enumerable, hence `getOwnPropertyNames`. The random part of its name
  // differs from the report token, so the call returns false and the screen stays live.
  const control = Object.getOwnPropertyNames(window).find((name) => name.includes("SharingControl"))!;
  assert.equal(window[control](control.split("_").at(-1)), false);
  camera.tracks[0]!.unplug({ isTrusted: false });
  assert.deepEqual([takeReports(), screen.tracks[0]!.readyState], [[], "live"]);
});

test("the page's scripts cannot read the token while the main process stops a capture", async (t) => {
  const { window, shareScreen, push } = startPage(t);
  const control = Object.getOwnPropertyNames(window).find((name) => name.includes("SharingControl"))!;
  const stolen = Promise.withResolvers();
  // Reads `arguments` while the control function is still running. An arrow function has no such
  // property to give, so the access throws, and `Promise.try` turns that into the expected
  // rejection.
  (await shareScreen()).tracks[0]!.addEventListener("ended", () =>
    stolen.resolve(Promise.try(() => window[control].arguments[0])),
  );
  push("screen-sharing/stop");
  await assert.rejects(stolen.promise, { name: "TypeError" });
});
