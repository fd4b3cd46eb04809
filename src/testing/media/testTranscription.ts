/*
 * Plays the service's end of a transcription connection in memory, so that a test decides when it
 * opens, answers and breaks. Text from the client is parsed into `messages`, and binary data goes
 * through `parseFrame` into `frames`. The test has to call `accept` before the client sends,
 * because `send` fails on a socket that is not open.
 */
import assert from "node:assert/strict";
import type { PcmSocket } from "../../external-meeting/capture/pcmTransport.shared.ts";

/* A fake of the transcription service's WebSocket, driven by the test. */

export interface ReceivedFrame {
  readonly sequence: number;
  readonly byteStart: number;
  readonly payload: Buffer;
}

export interface ClientMessage {
  readonly type: string;
  readonly data: Readonly<Record<string, unknown>>;
}

/** The client's end of a connection. `accept`, `receive` and `drop` do what the service would. */
export class TestSocket implements PcmSocket {
  static readonly CLOSED = 3;
  binaryType = "";
  readyState = 0;
  bufferedAmount = 0;
  onopen: PcmSocket["onopen"] = null;
  onmessage: PcmSocket["onmessage"] = null;
  onclose: PcmSocket["onclose"] = null;
  onerror: PcmSocket["onerror"] = null;
  readonly url: URL;
  readonly protocol: string;
  readonly messages: ClientMessage[] = [];
  readonly frames: ReceivedFrame[] = [];
  closedWith: readonly [code: number, reason: string] | undefined;
  /** Makes every `send` throw. */
  isBroken = false;

  constructor(url: string, protocol: string) {
    this.url = new URL(url);
    this.protocol = protocol;
  }

  send(data: string | Uint8Array): void {
    assert.equal(this.readyState, 1, "sent on a socket that is not open");
    if (this.isBroken) throw new Error("broken");
    if (typeof data === "string") this.messages.push(JSON.parse(data));
    else this.frames.push(parseFrame(data));
  }

  /**
   * Records the client's wish to close, but does not run `onclose`. The test calls `drop` for
   * that, at a time of its choice.
   */
  close(code: number, reason: string): void {
    this.readyState = TestSocket.CLOSED;
    this.closedWith = [code, reason];
  }

  accept(): void {
    this.readyState = 1;
    this.onopen?.();
  }

  receive(type: string, data: object = {}): void {
    this.onmessage?.({ data: JSON.stringify({ type, data }) });
  }

  drop(code = 1006, reason = ""): void {
    this.readyState = TestSocket.CLOSED;
    this.onclose?.({ code, reason });
  }
}

/**
 * Numbers in the 24-byte header are big-endian: the sequence at 8, the byte position at 12 and the
 * payload length at 20. A wrong header or length throws out of the client's `send`.
 */
function parseFrame(data: Uint8Array): ReceivedFrame {
  // Copies the bytes, so a recorded frame stays as sent even if the client reuses its buffer.
  const frame = Buffer.from(data);
  assert.equal(frame.toString("latin1", 0, 4), "ZLP1");
  assert.deepEqual([...frame.subarray(4, 8)], [1, 0, 0, 0]);
  const payload = frame.subarray(24);
  assert.equal(frame.readUInt32BE(20), payload.length);
  return {
    sequence: frame.readUInt32BE(8),
    byteStart: Number(frame.readBigUInt64BE(12)),
    payload,
  };
}
