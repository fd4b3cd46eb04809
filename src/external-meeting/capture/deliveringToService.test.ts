/*
 * Runs a hundred transports at once against a test service, cutting the connection after each
 * piece of audio, and compares what the service holds with what was appended. Each stream waits
 * until it is connected, appends, lets the event loop turn a few times and terminates its socket.
 * The streams share the current access token and the count of cuts, which decides when that token
 * is replaced.
 */
import assert from "node:assert/strict";
import { randomUUID } from "node:crypto";
import { test } from "node:test";
import type { WebSocket } from "ws";
import { startTestClient } from "../../../service/testClient.ts";
import { MARA } from "../../../service/users.ts";
import { createRandom } from "../../../tests/support/random.ts";
import { type PcmSocket, PcmTransport } from "./pcmTransport.shared.ts";

const STREAMS = 100;
const ROUNDS = 10;

const { service, openSocket, refresh } = await startTestClient();
const { transcription } = service;
const meeting = service.meetings.add("larkspur");
const account = await service.signIn(MARA.userHash);
const random = createRandom(11);
// Cuts each piece of audio into several frames.
transcription.maxPcmBytes = 4096;
let accessToken = Promise.resolve(account.accessToken);
let cuts = 0;

function replaceToken(): void {
  service.authority.expireAccessTokens();
  // Swapped at once for a promise, so a stream whose token is refused from now on waits for the
  // new one.
  accessToken = refresh(account).then(({ data }) => data.access_token!);
}

/** Streams audio over connections that keep breaking, and returns what was appended. */
async function streamUnderFaults(sessionId: string): Promise<Buffer> {
  const appended: Buffer[] = [];
  const failure = Promise.withResolvers<never>();
  let socket: WebSocket | undefined;
  let connected = Promise.withResolvers<void>();

  const transport = new PcmTransport({
    url: `wss://larkspur.palvix.test/ws/transcribe/${meeting.meeting_hash}?other_speaker=0`,
    label: "mic",
    accessToken: await accessToken,
    userId: MARA.userId,
    sessionId,
    sessionStartedAt: new Date().toISOString(),
    openSocket(url, protocol) {
      ({ socket } = openSocket(url, protocol));
      return socket as unknown as PcmSocket;
    },
    onStatus(status) {
      if (status === "connected") connected.resolve();
    },
    onAuthExpired: () => void accessToken.then((token) => transport.reauthenticate(token)),
    onFatal: failure.reject,
  });

  async function stream(): Promise<Buffer> {
    void transport.start();
    for (let round = 0; round < ROUNDS; round += 1) {
      await connected.promise;
      // An even number of bytes, from 0 to 39,998, as a sample takes two. The round number fills
      // them, so audio from different rounds can be told apart.
      const audio = Buffer.alloc(2 * random.below(20_000), round);
      transport.append(audio);
      appended.push(audio);
      transcription.acknowledgementsToLose += random.below(3);
      // Let some of the audio, but rarely all of it, reach the service.
      for (let turns = random.below(20); turns > 0; turns -= 1) await new Promise(setImmediate);
      // Has to be renewed for each round. The settled promise would let the next one append
      // without waiting for a new connection.
      connected = Promise.withResolvers();
      socket?.terminate();
      cuts += 1;
      // True once, at cut 500 of 1000, when the access tokens expire.
      if (cuts === (STREAMS * ROUNDS) / 2) replaceToken();
    }
    await transport.stop();
    return Buffer.concat(appended);
  }
  // A fatal error has to end the wait, since `connected` might then never resolve.
  return Promise.race([stream(), failure.promise]);
}

test("the service receives exactly the appended audio over a thousand cut connections", async () => {
  const sessions = Array.from({ length: STREAMS }, () => randomUUID());
  const appended = await Promise.all(sessions.map(streamUnderFaults));
  for (const [index, sessionId] of sessions.entries()) {
    const { bytes, isDrained } = transcription.streams.find(
      ({ identity }) => identity.sessionId === sessionId,
    )!;
    assert.ok(bytes.equals(appended[index]!) && isDrained);
  }
  assert.equal(cuts, STREAMS * ROUNDS);
  const reasons = new Set(service.authority.refusals.map(({ key }) => key));
  assert.deepEqual([...reasons], ["ACCESS_TOKEN_EXPIRED"]);
});
