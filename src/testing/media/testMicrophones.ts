/* Fakes of the media interfaces that a page captures sound with. The test plays the sound. */

export class TestTrack extends EventTarget {
  readonly kind: "audio" | "video";
  /** The device's id, or "system" for what the computer plays. */
  readonly source: string;
  readonly label: string;
  readyState = "live";
  readonly readable: ReadableStream;
  #chunks!: ReadableStreamDefaultController;
  #isCancelled = false;

  constructor(kind: TestTrack["kind"], source: string, label = "") {
    super();
    this.source = source;
    this.kind = kind;
    this.label = label;
    this.readable = new ReadableStream({
      start: (controller) => {
        this.#chunks = controller;
      },
      cancel: () => {
        this.#isCancelled = true;
      },
    });
  }

  /** Delivers samples at 48 kHz, of which all have the same value. */
  play(length: number, value = 0.5): void {
    const samples = new Float32Array(length).fill(value);
    this.#chunks.enqueue({
      format: "f32-planar",
      numberOfChannels: 1,
      numberOfFrames: length,
      sampleRate: 48_000,
      allocationSize: () => samples.byteLength,
      copyTo: (destination: ArrayBuffer) => new Float32Array(destination).set(samples),
      close() {},
    });
  }

  stop(): void {
    if (this.readyState === "live" && !this.#isCancelled) this.#chunks.close();
    this.readyState = "ended";
  }

  /** Ends the track as Chromium does when its device is gone. */
  unplug(): void {
    this.stop();
    this.dispatchEvent(new Event("ended"));
  }
}

export class TestStream {
  #tracks: TestTrack[];

  constructor(...tracks: TestTrack[]) {
    this.#tracks = tracks;
  }

  getTracks = () => [...this.#tracks];
  getAudioTracks = () => this.#tracks.filter(({ kind }) => kind === "audio");
  getVideoTracks = () => this.#tracks.filter(({ kind }) => kind === "video");
  removeTrack(track: TestTrack): void {
    this.#tracks = this.#tracks.filter((other) => other !== track);
  }
}

export class TestTrackProcessor {
  readonly readable: ReadableStream;

  constructor({ track }: { track: TestTrack }) {
    this.readable = track.readable;
  }
}

export interface TestMicrophone {
  readonly deviceId: string;
  readonly label: string;
  readonly groupId?: string;
}

/** A `MediaDevices` that records what it has opened. Set `refuse` to make the next openings fail. */
export class TestMediaDevices extends EventTarget {
  /** The device that plays the system's sound. */
  output: string | undefined = "speakers";
  microphones: TestMicrophone[] = [{ deviceId: "default", label: "Default - Built-in" }];
  readonly opened: TestTrack[] = [];
  refuse: (source: string) => Error | undefined = () => undefined;

  enumerateDevices = async () => [
    ...this.microphones.map((device) => ({ ...device, kind: "audioinput" })),
    { kind: "audiooutput", deviceId: "default", label: "", groupId: this.output },
  ];

  getUserMedia = async ({ audio }: { audio: true | { deviceId?: { exact: string } } }) => {
    const id = (audio !== true && audio.deviceId?.exact) || "default";
    const device = this.microphones.find(({ deviceId }) => deviceId === id);
    return this.#open(id, new TestTrack("audio", id, device?.label));
  };

  getDisplayMedia = async () =>
    this.#open("system", new TestTrack("audio", "system"), new TestTrack("video", "system"));

  #open(source: string, ...tracks: TestTrack[]): TestStream {
    const error = this.refuse(source);
    if (error) throw error;
    this.opened.push(...tracks);
    return new TestStream(...tracks);
  }
}
