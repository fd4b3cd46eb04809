const PCM_FRAME_MAGIC = 0x5a4c5031;
export const PCM_FRAME_VERSION = 1;
const PCM_FRAME_HEADER_BYTES = 24;
export const MAX_PCM_FRAME_BYTES = 65_536;
const MEBIBYTE = 1_048_576;
const MAX_BUFFERED_PCM_BYTES = 4 * MEBIBYTE;
const MAX_BUFFERED_PCM_FRAMES = 16_384;
const MAX_REMEMBERED_ACKS = 256;
const MAX_SEQUENCE = 0xffff_ffff;

/** Audio that the service has not committed yet. */
interface PendingPcmFrame {
  readonly sequence: number;
  readonly byteStart: number;
  readonly byteEnd: number;
  readonly payload: Uint8Array;
  /** When the audio was appended, by the clock of the queue's owner. */
  readonly createdAt: number;
  sentAt: number;
  /** The connection on which the frame was last sent, or 0. */
  sentGeneration: number;
}

export function isValidOffset(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0 && Number(value) % 2 === 0;
}

export function isValidSequence(value: unknown): value is number {
  return Number.isInteger(value) && Number(value) >= 0 && Number(value) <= MAX_SEQUENCE;
}

/**
 * One source's audio as a stream of numbered frames, from the first byte that the service has not committed.
 * The methods throw if the stream could get a gap or a duplicate, or outgrow its limits. The stream cannot be
 * continued after that.
 */
export class PcmFrameQueue {
  #frames: PendingPcmFrame[] = [];
  #queuedBytes = 0;
  #committedByteEnd = 0;
  #nextByteStart = 0;
  #nextSequence = 0;
  /** The end of the audio that was ever sent, on any connection. */
  #sentByteEnd = 0;
  #maxPcmBytes = MAX_PCM_FRAME_BYTES;
  /** Sequence numbers of committed frames by their end, oldest first. */
  readonly #acknowledgedSequences = new Map<number, number>();

  /** The service has committed the stream up to here. */
  get committedByteEnd(): number {
    return this.#committedByteEnd;
  }

  /** The end of the appended audio. */
  get byteEnd(): number {
    return this.#nextByteStart;
  }

  get isEmpty(): boolean {
    return this.#frames.length === 0;
  }

  get oldest(): Readonly<PendingPcmFrame> | undefined {
    return this.#frames[0];
  }

  append(pcm: Uint8Array, createdAt: number): void {
    if (pcm.byteLength % 2 !== 0) throw new Error("PCM payload length must be even");
    const pieces = Math.ceil(pcm.byteLength / this.#maxPcmBytes);
    if (
      this.#queuedBytes + pcm.byteLength > MAX_BUFFERED_PCM_BYTES ||
      this.#frames.length + pieces > MAX_BUFFERED_PCM_FRAMES
    ) {
      const limit = MAX_BUFFERED_PCM_BYTES / MEBIBYTE;
      throw new Error(`transcription reconnect buffer reached its ${limit} MiB integrity limit`);
    }
    // Copied, because the caller may reuse its buffer while the frames wait.
    const payload = pcm.slice();
    for (let start = 0; start < payload.byteLength; start += this.#maxPcmBytes) {
      this.#push(payload.subarray(start, start + this.#maxPcmBytes), this.#nextByteStart, createdAt);
    }
    this.#queuedBytes += payload.byteLength;
  }

  #push(payload: Uint8Array, byteStart: number, createdAt: number): void {
    const byteEnd = byteStart + payload.byteLength;
    if (this.#nextSequence > MAX_SEQUENCE) throw new Error("transcription frame sequence exhausted");
    if (byteEnd > Number.MAX_SAFE_INTEGER) throw new Error("transcription byte offset exhausted");
    const sequence = this.#nextSequence;
    this.#frames.push({ sequence, byteStart, byteEnd, payload, createdAt, sentAt: 0, sentGeneration: 0 });
    this.#nextSequence += 1;
    this.#nextByteStart = byteEnd;
  }

  /** Drops the frames that end at or before `byteEnd`, which the service names when a connection is ready. */
  reconcileCommittedOffset(byteEnd: number): void {
    if (byteEnd < this.#committedByteEnd || byteEnd > this.#sentByteEnd) {
      throw new Error("invalid committed PCM watermark");
    }
    if (byteEnd === this.#committedByteEnd) return;
    const count = this.#frames.findIndex((frame) => frame.byteEnd === byteEnd) + 1;
    if (count === 0) throw new Error("committed PCM watermark split a frame");
    for (const frame of this.#frames.splice(0, count)) {
      this.#acknowledgedSequences.set(frame.byteEnd, frame.sequence);
      this.#queuedBytes -= frame.payload.byteLength;
    }
    for (const oldest of this.#acknowledgedSequences.keys()) {
      if (this.#acknowledgedSequences.size <= MAX_REMEMBERED_ACKS) break;
      this.#acknowledgedSequences.delete(oldest);
    }
    this.#committedByteEnd = byteEnd;
  }

  /** Returns false for a repeated acknowledgement, which changes nothing. */
  acknowledge(byteEnd: number, sequence: number): boolean {
    if (byteEnd <= this.#committedByteEnd) {
      const known = this.#acknowledgedSequences.get(byteEnd);
      if (known !== undefined && known !== sequence) throw new Error("stale PCM ACK sequence mismatch");
      return false;
    }
    const isSentFrame =
      byteEnd <= this.#sentByteEnd &&
      this.#frames.some((frame) => frame.byteEnd === byteEnd && frame.sequence === sequence);
    if (!isSentFrame) throw new Error("non-contiguous PCM ACK");
    this.reconcileCommittedOffset(byteEnd);
    return true;
  }

  /**
   * Sets the largest payload that the service accepts, and cuts waiting frames that exceed it. `generation` is
   * the current connection, on which such a frame must not have been sent yet.
   */
  reframePendingPcm(maxPcmBytes: number, generation: number): void {
    const first = this.#frames.findIndex(({ payload }) => payload.byteLength > maxPcmBytes);
    this.#maxPcmBytes = maxPcmBytes;
    if (first === -1) return;
    const tail = this.#frames.slice(first);
    if (tail.some(({ sentGeneration }) => sentGeneration === generation)) {
      throw new Error("server PCM frame limit changed while audio was in flight");
    }
    const countPieces = (total: number, { payload }: PendingPcmFrame) =>
      total + Math.ceil(payload.byteLength / maxPcmBytes);
    if (tail.reduce(countPieces, first) > MAX_BUFFERED_PCM_FRAMES) {
      throw new Error("negotiated PCM frame limit exceeds the bounded reconnect buffer");
    }
    this.#frames.length = first;
    this.#nextSequence = tail[0]!.sequence;
    for (const { payload, byteStart, createdAt } of tail) {
      for (let start = 0; start < payload.byteLength; start += maxPcmBytes) {
        this.#push(payload.subarray(start, start + maxPcmBytes), byteStart + start, createdAt);
      }
    }
  }

  /** Yields the frames that have not been sent on the connection `generation`. Pass each to `markSent`. */
  *getUnsent(generation: number): Generator<PendingPcmFrame> {
    let byteStart = this.#committedByteEnd;
    for (const frame of this.#frames) {
      const { byteLength } = frame.payload;
      const isContinuous = frame.byteStart === byteStart && frame.byteEnd === byteStart + byteLength;
      if (!isContinuous || byteLength % 2 !== 0) throw new Error("local PCM frame continuity failed");
      byteStart = frame.byteEnd;
      if (frame.sentGeneration === generation) continue;
      if (byteLength > this.#maxPcmBytes) throw new Error("server PCM frame limit regressed");
      yield frame;
    }
  }

  markSent(frame: PendingPcmFrame, generation: number, sentAt: number): void {
    frame.sentGeneration = generation;
    frame.sentAt = sentAt;
    this.#sentByteEnd = Math.max(this.#sentByteEnd, frame.byteEnd);
  }

  /** Releases the audio. */
  clear(): void {
    this.#frames = [];
    this.#queuedBytes = 0;
  }
}

/** The header is big-endian, the samples in the payload are little-endian. */
export function encodePcmFrame({ sequence, byteStart, payload }: PendingPcmFrame): Uint8Array {
  const encoded = new Uint8Array(PCM_FRAME_HEADER_BYTES + payload.byteLength);
  const header = new DataView(encoded.buffer);
  header.setUint32(0, PCM_FRAME_MAGIC);
  header.setUint8(4, PCM_FRAME_VERSION);
  header.setUint32(8, sequence);
  header.setBigUint64(12, BigInt(byteStart));
  header.setUint32(20, payload.byteLength);
  encoded.set(payload, PCM_FRAME_HEADER_BYTES);
  return encoded;
}
