import { Refusal } from "../authority/refusal.ts";

export const FRAME_VERSION = 1;

const MAGIC = 0x5a4c5031;
const HEADER_BYTES = 24;
const MAX_KEPT_BYTES = 64 * 1024 * 1024;

/** A client identifies a stream by these on each of its connections. */
export interface StreamIdentity {
  readonly meetingHash: string;
  readonly sessionId: string;
  readonly startedAt: string;
  /** False for the user's microphone, true for the sound of the computer. */
  readonly isOtherSpeaker: boolean;
}

/** The audio of one source: one channel of signed 16-bit samples at 48 kHz. */
export class PcmStream {
  readonly identity: StreamIdentity;
  /** How many bytes the service has taken for good. */
  committedBytes = 0;
  /** True once the client has confirmed that nothing is missing at the end. */
  isDrained = false;
  #nextSequence = 0;
  #keptBytes = 0;
  readonly #parts: Buffer[] = [];

  constructor(identity: StreamIdentity) {
    this.identity = identity;
  }

  /** The received bytes. Of a long stream, only the last 64 MiB are kept. */
  get bytes(): Buffer {
    return Buffer.concat(this.#parts);
  }

  /** Takes a frame that continues the stream exactly. Returns its sequence number and its samples. */
  append(frame: Buffer, maxPcmBytes: number): { readonly sequence: number; readonly samples: Buffer } {
    const check = (isRight: boolean, problem: string) => {
      if (!isRight) throw new Refusal(400, "TRANSCRIPTION_INTEGRITY_FRAME", problem);
    };
    check(
      frame.length > HEADER_BYTES && frame.readUInt32BE(0) === MAGIC,
      "The frame has no header or no samples",
    );
    check(frame.readUInt32BE(4) === FRAME_VERSION << 24, "The version or a reserved field is wrong");
    const sequence = frame.readUInt32BE(8);
    const start = frame.readBigUInt64BE(12);
    const samples = frame.subarray(HEADER_BYTES);
    check(samples.length === frame.readUInt32BE(20), "The payload is not as long as its header says");
    check(samples.length % 2 === 0, "The last sample is cut in half");
    check(samples.length <= maxPcmBytes, `The payload exceeds ${maxPcmBytes} bytes`);
    check(
      start === BigInt(this.committedBytes),
      `The frame starts at ${start}, not at ${this.committedBytes}`,
    );
    check(sequence === this.#nextSequence, `The frame has number ${sequence}, not ${this.#nextSequence}`);

    this.#nextSequence += 1;
    this.committedBytes += samples.length;
    this.#parts.push(samples);
    this.#keptBytes += samples.length;
    while (this.#keptBytes > MAX_KEPT_BYTES) this.#keptBytes -= this.#parts.shift()!.length;
    return { sequence, samples };
  }
}
