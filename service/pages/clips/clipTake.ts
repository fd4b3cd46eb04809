import type { ClipMeta } from "../desktopApi.ts";

const CHUNK_MS = 1000;
const BITS_PER_SECOND = 2_500_000;

/** A recording from its first moment to the finished video. */
export interface Take {
  readonly id: string;
  readonly elapsedMs: number;
  readonly isPaused: boolean;
  /** True until the first chunk, which can take longer than a second. */
  readonly isEmpty: boolean;
  /** False once the desktop application has refused a chunk. */
  readonly isProtected: boolean;
  pause(): void;
  resume(): void;
  stop(): void;
  /** Resolves to the video once the recording has ended, for whatever reason. */
  readonly finished: Promise<Blob>;
  /** Deletes the desktop application's copy. */
  release(): void;
}

/**
 * Records a stream. Each chunk goes to the desktop application too, which keeps the clip on disk until it is
 * released.
 */
export function startTake(stream: MediaStream, source: string): Take {
  const id = crypto.randomUUID();
  const desktop = window.Zorbel;
  const recorder = new MediaRecorder(stream, {
    mimeType: "video/webm",
    videoBitsPerSecond: BITS_PER_SECOND,
  });
  const chunks: Blob[] = [];
  let lastChunkKept: Promise<void> = Promise.resolve();
  let isProtected = true;
  let pausedAfterMs = 0;
  let resumedAt: number | undefined = performance.now();

  const getElapsedMs = () => pausedAfterMs + (resumedAt === undefined ? 0 : performance.now() - resumedAt);

  function halt(): void {
    pausedAfterMs = getElapsedMs();
    resumedAt = undefined;
  }

  async function keep(chunk: Blob, index: number, meta: ClipMeta): Promise<void> {
    const bytes = new Uint8Array(await chunk.arrayBuffer());
    if (desktop && !(await desktop.appendClipSpoolChunk(id, index, bytes, meta))) isProtected = false;
  }

  recorder.addEventListener("dataavailable", ({ data }) => {
    if (data.size === 0) return;
    const index = chunks.push(data) - 1;
    const meta = { mimeType: recorder.mimeType, durationMs: getElapsedMs(), source };
    lastChunkKept = lastChunkKept.then(() => keep(data, index, meta));
  });
  const finished = new Promise<Blob>((resolve) => {
    recorder.addEventListener("stop", () => {
      halt();
      resolve(new Blob(chunks, { type: recorder.mimeType }));
    });
  });
  recorder.start(CHUNK_MS);

  return {
    id,
    get elapsedMs() {
      return getElapsedMs();
    },
    get isPaused() {
      return recorder.state === "paused";
    },
    get isEmpty() {
      return chunks.length === 0;
    },
    get isProtected() {
      return isProtected;
    },
    pause() {
      if (recorder.state !== "recording") return;
      recorder.pause();
      halt();
    },
    resume() {
      if (recorder.state !== "paused") return;
      recorder.resume();
      resumedAt = performance.now();
    },
    stop() {
      if (recorder.state !== "inactive") recorder.stop();
    },
    finished,
    // A chunk that arrived after the release would start a new copy.
    release: () => void lastChunkKept.then(() => desktop?.releaseClipSpool(id)),
  };
}
