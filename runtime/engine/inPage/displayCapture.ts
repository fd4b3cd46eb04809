import { requestFromMain } from "./mainRequests.ts";
import { type CaptureAnswer, type SourcePicture, settings } from "./worldSettings.ts";

/** Chromium's writable tracks, which have no standard type. */
declare class MediaStreamTrackGenerator extends MediaStreamTrack {
  constructor(options: { kind: "audio" | "video" });
  readonly writable: WritableStream;
}
declare class MediaStreamTrackProcessor {
  constructor(options: { track: MediaStreamTrack; maxBufferSize: number });
  readonly readable: ReadableStream;
}

/** The pitch of the "system audio", which differs from that of Chromium's fake microphones. */
const LOOPBACK_PITCH = 523;
const FRAME_INTERVAL_MS = 100;
const PICTURE_INTERVAL_MS = 500;

/**
 * Replaces `getDisplayMedia`, which never settles in a headless Chromium, by one that asks the session's
 * handler. The video is made of pictures of the source, and the loopback audio is a tone. Unlike Chromium's,
 * the tracks have random labels and no `displaySurface`.
 */
export function provideDisplayMedia(): void {
  if (!globalThis.MediaDevices) return;
  MediaDevices.prototype.getDisplayMedia = async ({ video = true, audio = false } = {}) => {
    if (!video) throw new TypeError("video must be requested");
    const answer = await requestFromMain<CaptureAnswer>({
      type: "displayMedia",
      audio: Boolean(audio),
      userGesture: navigator.userActivation.isActive,
    });
    if ("error" in answer) throw new DOMException(answer.message, answer.error);
    const tracks: MediaStreamTrack[] = [await createVideoTrack(answer.source)];
    if (answer.hasAudio) tracks.push(createLoopbackTrack(answer.isSilent));
    return new MediaStream(tracks);
  };
}

/** Calls `listener` when the automation API makes this change to the page's captures. */
function watchForChange(change: "audio" | "video" | "silence", listener: () => void): void {
  document.addEventListener(settings.changeCapture, (event) => {
    if ((event as CustomEvent<string>).detail === change) listener();
  });
}

async function createVideoTrack(source: string): Promise<MediaStreamTrack> {
  const first = await requestFromMain<SourcePicture | null>({ type: "sourcePicture", source });
  if (!first) throw new DOMException("Could not start video source", "NotReadableError");
  const canvas = new OffscreenCanvas(first.width, first.height);
  await draw(canvas, first);

  const track = new MediaStreamTrackGenerator({ kind: "video" });
  const writer = track.writable.getWriter();
  let isLive = true;
  // Ending the source ends the track and its clones, with the same event as in Chromium.
  const end = () => {
    isLive = false;
    writer.close().catch(() => {});
  };
  const writeFrames = async () => {
    while (isLive) {
      const frame = new VideoFrame(canvas, { timestamp: Math.round(performance.now() * 1000) });
      // Rejects once the page has stopped the track and all its clones.
      await writer.write(frame).catch(() => {
        isLive = false;
      });
      frame.close();
      await pause(FRAME_INTERVAL_MS);
    }
  };
  const followSource = async () => {
    while (isLive) {
      await pause(PICTURE_INTERVAL_MS);
      const picture = await requestFromMain<SourcePicture | null>({ type: "sourcePicture", source });
      if (picture) await draw(canvas, picture);
      else end();
    }
  };
  watchForChange("video", end);
  void writeFrames();
  void followSource();
  return track;
}

const pause = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));

async function draw(canvas: OffscreenCanvas, { layers }: SourcePicture): Promise<void> {
  const pictures = await Promise.all(
    layers.map(({ picture }) => picture && createImageBitmap(new Blob([Uint8Array.fromBase64(picture)]))),
  );
  const context = canvas.getContext("2d")!;
  for (const [index, { x, y, width, height, color, clip = [] }] of layers.entries()) {
    const picture = pictures[index];
    const visible = new Path2D();
    for (const part of clip.length > 0 ? clip : [{ x, y, width, height }]) {
      visible.rect(part.x, part.y, part.width, part.height);
    }
    context.save();
    context.clip(visible);
    context.fillStyle = color ?? "transparent";
    context.fillRect(x, y, width, height);
    if (picture) context.drawImage(picture, x, y, width, height);
    context.restore();
  }
}

function createLoopbackTrack(isSilent: boolean): MediaStreamTrack {
  const context = new AudioContext();
  const tone = new OscillatorNode(context, { frequency: LOOPBACK_PITCH });
  const output = new MediaStreamAudioDestinationNode(context);
  const volume = new GainNode(context, { gain: isSilent ? 0 : 0.25 });
  tone.connect(volume).connect(output);
  tone.start();

  const track = new MediaStreamTrackGenerator({ kind: "audio" });
  // Chromium's own loopback track loses nothing while the page is busy.
  const { readable } = new MediaStreamTrackProcessor({
    track: output.stream.getAudioTracks()[0]!,
    maxBufferSize: 1000,
  });
  const ending = new AbortController();
  watchForChange("audio", () => ending.abort());
  watchForChange("silence", () => {
    volume.gain.value = 0;
  });
  const close = () => void context.close();
  readable.pipeTo(track.writable, { signal: ending.signal }).then(close, close);
  return track;
}
