/*
 * Exercises the transcription socket through a test client, from handshake to drained stream, and
 * compares the replies with what the service itself recorded. Most steps open a connection with
 * `connect`, send binary frames from `createFrame`, and wait for each reply before they go on. The
 * tests share one service, one signed-in account and the service's controls, so a test that lowers
 * a limit or invalidates the token has to restore it for those that follow.
 */
import assert from "node:assert/strict";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { test } from "node:test";
import { startTestClient } from "../testClient.ts";
import { MARA } from "../users.ts";
import { SAMPLE_MEETING_HASH } from "./meetings.ts";

const { service, openSocket, refresh } = await startTestClient();
const { transcription, meetings } = service;
let account = await service.signIn(MARA.userHash);

const PROTOCOL = "transcribe-ws-v1";
/**
 * Part of a stream's identity, so it stays fixed. A second connection with the same session but
 * another time would be refused.
 */
const STARTED_AT = new Date().toISOString();

interface StreamOptions {
  readonly session?: string;
  readonly meeting?: string;
  readonly resumeFrom?: number;
  readonly source?: "0" | "1";
}

const streamUrl = ({
  session = randomUUID(),
  meeting = SAMPLE_MEETING_HASH,
  resumeFrom = 0,
  source = "0",
}: StreamOptions = {}) =>
  `wss://larkspur.palvix.test/ws/transcribe/${meeting}?${new URLSearchParams({
    other_speaker: source,
    session_started_at: STARTED_AT,
    session_id: session,
    resume_from: String(resumeFrom),
  })}`;

/**
 * Reads `account` at each call, so a token that a test replaces is used from the next connection
 * on.
 */
const authentication = () => ({
  type: "authenticate",
  data: { token: account.accessToken, user_id: MARA.userId },
});

/**
 * Opens a connection and authenticates. `ready` is whatever the service answers first, which is an
 * error message if it refuses the meeting.
 */
async function connect(options?: StreamOptions) {
  const client = openSocket(streamUrl(options), PROTOCOL);
  await once(client.socket, "open");
  client.send(authentication());
  return { ...client, ready: await client.receive() };
}

function createFrame(
  sequence: number,
  start: number,
  samples: Buffer,
  change?: [offset: number, byte: number],
): Buffer {
  // Big-endian layout: magic in bytes 0 to 3, version in 4, zeros in 5 to 7, sequence at 8, start
  // offset at 12, payload length at 20. `change` overwrites one byte last, so it can spoil any of
  // these fields.
  const header = Buffer.alloc(24);
  header.write("ZLP1\x01");
  header.writeUInt32BE(sequence, 8);
  header.writeBigUInt64BE(BigInt(start), 12);
  header.writeUInt32BE(samples.length, 20);
  if (change) header.writeUInt8(change[1], change[0]);
  return Buffer.concat([header, samples]);
}

/** Returns a sine wave of 48 kHz samples. */
function createTone(hertz: number, seconds: number, amplitude = 16_384): Buffer {
  const samples = Int16Array.from({ length: 48_000 * seconds }, (_, index) =>
    Math.round(amplitude * Math.sin((2 * Math.PI * hertz * index) / 48_000)),
  );
  return Buffer.from(samples.buffer);
}

test("takes each byte once, over cut connections, lost acknowledgements and a lower frame limit", async () => {
  const session = randomUUID();
  const first = await connect({ session });
  assert.deepEqual(first.ready, {
    type: "transcribe:ready",
    data: { session_id: session, committed_byte_end: 0, frame_version: 1, max_pcm_bytes: 65_536 },
  });
  // The frames hold 2 and 4 bytes. The answer to the first is dropped, so the first
  // acknowledgement to arrive is that of sequence 1, and its position of 6 covers both.
  transcription.acknowledgementsToLose = 1;
  for (const [index, text] of ["ab", "cdef"].entries())
    first.socket.send(createFrame(index, index * 2, Buffer.from(text)));
  const { data: acknowledgement } = await first.receive();
  assert.deepEqual([acknowledgement.committed_byte_end, acknowledgement.sequence], [6, 1]);
  transcription.disconnect();
  assert.equal(await first.receive(), "1006");

  // The limit is fixed for a connection when it authenticates, so it can be reset as soon as
  // `connect` returns. Resuming from 2 is allowed although 6 bytes were taken, and the answer
  // tells the client to go on at 6.
  transcription.maxPcmBytes = 2;
  const second = await connect({ session, resumeFrom: 2 });
  transcription.maxPcmBytes = 65_536;
  assert.deepEqual([second.ready.data.committed_byte_end, second.ready.data.max_pcm_bytes], [6, 2]);
  second.socket.send(createFrame(2, 6, Buffer.from("gh")));
  await second.receive();
  second.send({ type: "transcribe:drain", data: { session_id: session, final_byte_end: 8 } });
  assert.equal((await second.receive()).type, "transcribe:drained");
  const stream = transcription.streams.at(-1)!;
  assert.deepEqual([stream.bytes.toString(), stream.isDrained], ["abcdefgh", true]);
});

test("refuses audio that does not continue the stream", async () => {
  const samples = Buffer.from("abcd");
  // Each case breaks one rule and leaves the checks before it satisfied. For example, setting byte
  // 23 to 2 announces two bytes where four follow, and 65,538 bytes are an even number just above
  // the limit of 65,536.
  const cases: [Buffer, string][] = [
    [createFrame(0, 0, samples, [0, 0]), "header"],
    [createFrame(0, 0, samples, [4, 2]), "version"],
    [createFrame(0, 0, samples, [6, 1]), "reserved"],
    [createFrame(0, 0, samples, [23, 2]), "payload"],
    [createFrame(0, 0, Buffer.from("abc")), "half"],
    [createFrame(0, 0, Buffer.alloc(65_538)), "exceeds"],
    [createFrame(0, 2, samples), "starts at 2"],
    [createFrame(1, 0, samples), "number 1"],
  ];
  for (const [frame, reason] of cases) {
    // A new session for each case, so the service expects sequence 0 at offset 0.
    const client = await connect();
    client.socket.send(frame);
    assert.equal((await client.receive()).data.error.key, "TRANSCRIPTION_INTEGRITY_FRAME", reason);
    // The client gets the same key in all cases. Only the recorded message shows which check
    // failed.
    assert.ok(service.authority.refusals.at(-1)?.message.includes(reason), reason);
  }
});

test("says why a session, a meeting, a message or a token is refused", async () => {
  const session = randomUUID();
  await connect({ session });
  // These fail before the socket opens, so `receive` yields a number instead of a message. The
  // first reuses a known session for another meeting, and the second claims 2 bytes of a stream
  // that has none.
  const handshakes: [string, string, string][] = [
    [streamUrl({ session, meeting: "other" }), PROTOCOL, "TRANSCRIPTION_INTEGRITY_SESSION"],
    [streamUrl({ resumeFrom: 2 }), PROTOCOL, "TRANSCRIPTION_INTEGRITY_OFFSET"],
    [streamUrl({ session: "1" }), PROTOCOL, "INVALID_REQUEST"],
    [streamUrl(), "transcribe-ws-v2", "SUBPROTOCOL_INVALID"],
  ];
  for (const [url, protocol, key] of handshakes) {
    assert.equal(typeof (await openSocket(url, protocol).receive()), "number");
    assert.equal(service.authority.refusals.at(-1)?.key, key);
  }
  // The meeting is looked up only after the token, so here the socket opens and the refusal comes
  // as an error message.
  const ended = meetings.add("larkspur", { status: "ENDED" }).meeting_hash;
  assert.equal((await connect({ meeting: ended })).ready.data.error.key, "MEETING_ENDED");
  assert.equal((await connect({ meeting: "unknown" })).ready.data.error.key, "MEETING_NOT_FOUND");

  const early = openSocket(streamUrl(), PROTOCOL);
  await once(early.socket, "open");
  early.socket.send(createFrame(0, 0, Buffer.from("ab")));
  assert.equal((await early.receive()).data.error.key, "BAD_REQUEST");

  const client = await connect();
  // The client sends nothing after this, so the close must come from the service's own check of
  // the accepted token.
  service.authority.expireAccessTokens();
  assert.equal(await client.receive(), "1008 KEY:EXPIRED");
  account = { ...account, accessToken: (await refresh(account)).data.access_token! };
  assert.equal((await connect()).ready.type, "transcribe:ready");
  service.authority.revoke(MARA.userHash);
  // Revoking invalidated the account's token, and the next test needs a valid one.
  account = await service.signIn(MARA.userHash);
});

test("writes down the pitch, level and length of what each source heard, but no silence", async () => {
  // A new meeting has no lines yet, whereas draining a stream in the sample meeting has already
  // left one there.
  const meeting = meetings.add("larkspur");
  // The quiet part of the first sound peaks at 1638, far below half of 16,384, so its waves count
  // only because the threshold is set anew for each twentieth of a second. The last sound is all
  // zeros.
  const sources: [source: "0" | "1", sound: Buffer][] = [
    ["0", Buffer.concat([createTone(445, 0.2), createTone(445, 0.4, 1638)])],
    ["1", createTone(1000, 0.25, 1638)],
    ["0", createTone(0, 0.5)],
  ];
  for (const [source, sound] of sources) {
    const session = randomUUID();
    const client = await connect({ session, source, meeting: meeting.meeting_hash });
    // Even the longest sound, 0.6 s or 57,600 bytes, fits into one frame and is shorter than a
    // four-second line, so nothing is written until the drain.
    client.socket.send(createFrame(0, 0, sound));
    await client.receive();
    client.send({ type: "transcribe:drain", data: { session_id: session, final_byte_end: sound.length } });
    await client.receive();
  }
  assert.deepEqual(
    meeting.lines.map(({ speaker_name, text }) => `${speaker_name}: ${text}`),
    ["Mara Lindqvist: 445 Hz at -14 dB for 0.6 s", "OTHER_SPEAKER: 1000 Hz at -29 dB for 0.3 s"],
  );
});
