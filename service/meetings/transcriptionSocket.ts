/*
 * Receives audio over WebSockets and keeps each stream across the connections that carry it.
 * `accept` validates the handshake and finds or creates the stream's `Reception`, and `serve` then
 * runs one connection on it. A connection must authenticate before it can send audio or drain, and
 * a failure on the way ends in `refuse`, which closes it. What must survive a cut, such as the
 * committed position and the unfinished line, lives in the reception, while the state and the
 * accepted token belong to the connection. The returned controls act on all connections at once.
 */
import { isDeepStrictEqual } from "node:util";
import type { WebSocket } from "ws";
import * as z from "zod/mini";
import { type Authority, recordRefusal } from "../authority/authority.ts";
import { parseInput, parseJson, parseQuery, Refusal } from "../authority/refusal.ts";
import type { ServedHost } from "../environments.ts";
import type { SocketEndpoint } from "../webSockets.ts";
import type { Meeting } from "./meetings.ts";
import { FRAME_VERSION, PcmStream, type StreamIdentity } from "./pcmStream.ts";
import { createDescriber } from "./soundDescription.ts";

export interface TranscriptionControls {
  /** Every stream received so far, in the order of their first connections. */
  readonly streams: readonly PcmStream[];
  /** The frame limit that clients are told when they next authenticate. */
  maxPcmBytes: number;
  /** How many of the next acknowledgements are lost, although the service has taken the audio. */
  acknowledgementsToLose: number;
  /** While true, the service answers the end of a stream with an error, because it could not save the audio. */
  cannotSave: boolean;
  /** Closes every connection. Without a close code, cuts them off. */
  disconnect(closeCode?: number, reason?: string): void;
}

/**
 * Unknown parameters are refused. The pattern admits digits only, because `Number` would otherwise
 * turn an empty `resume_from` into 0.
 */
const querySchema = z.strictObject({
  other_speaker: z.enum(["0", "1"]),
  session_started_at: z.iso.datetime({ precision: 3 }),
  session_id: z.uuidv4(),
  resume_from: z.string().check(z.regex(/^\d+$/)),
});

const messageSchema = z.discriminatedUnion("type", [
  z.strictObject({
    type: z.literal("authenticate"),
    data: z.strictObject({ token: z.string(), user_id: z.int() }),
  }),
  z.strictObject({
    type: z.literal("transcribe:drain"),
    data: z.strictObject({ session_id: z.string(), final_byte_end: z.int() }),
  }),
]);

/** A stream with what outlasts its connections. */
interface Reception {
  readonly stream: PcmStream;
  /** Ends the stream's connection, which a newer one replaces. */
  release?(): void;
  /**
   * Made at the first successful authentication and then kept, so a line begun on one connection
   * is continued on the next.
   */
  describer?: ReturnType<typeof createDescriber>;
}

export function createTranscriptionSocket(authority: Authority) {
  const { members, meetings, nativeSessions } = authority;
  const receptions: Reception[] = [];
  const sockets = new Set<WebSocket>();

  const controls: TranscriptionControls = {
    get streams() {
      return receptions.map(({ stream }) => stream);
    },
    maxPcmBytes: 65_536,
    acknowledgementsToLose: 0,
    cannotSave: false,
    disconnect(closeCode, reason) {
      for (const socket of sockets) {
        if (closeCode === undefined) socket.terminate();
        else socket.close(closeCode, reason);
      }
    },
  };

  // Finds the stream by session and source, so the microphone and the computer's sound of one
  // session are two streams. Creates it on first contact.
  function findReception(identity: StreamIdentity, resumeFrom: number): Reception {
    const { sessionId, isOtherSpeaker } = identity;
    let reception = receptions.find(
      ({ stream }) =>
        stream.identity.sessionId === sessionId && stream.identity.isOtherSpeaker === isOtherSpeaker,
    );
    if (!reception) {
      reception = { stream: new PcmStream(identity) };
      receptions.push(reception);
    }
    const { stream } = reception;
    // The search compared only session and source. This also requires the same meeting and start
    // time.
    if (!isDeepStrictEqual(stream.identity, identity))
      throw new Refusal(
        409,
        "TRANSCRIPTION_INTEGRITY_SESSION",
        "The session belongs to another meeting or time",
      );
    // A lower offset is fine, since the client learns the true position when it is ready. With 6
    // bytes committed, resuming from 2 passes, but 8 would leave bytes 6 and 7 missing for good.
    if (resumeFrom > stream.committedBytes)
      throw new Refusal(
        409,
        "TRANSCRIPTION_INTEGRITY_OFFSET",
        "The client has dropped audio that was not taken",
      );
    return reception;
  }

  function findMeeting(host: ServedHost, hash: string): Meeting {
    const meeting = meetings.find(host.label!, hash);
    if (!meeting) throw new Refusal(404, "MEETING_NOT_FOUND", "The workspace has no such meeting");
    if (meeting.status === "ENDED") throw new Refusal(409, "MEETING_ENDED", "The meeting has ended");
    return meeting;
  }

  function serve(socket: WebSocket, request: Request, host: ServedHost, reception: Reception): void {
    const { stream } = reception;
    const { meetingHash, sessionId, isOtherSpeaker } = stream.identity;
    // Goes from "new" over "verifying" to "ready", and back to "verifying" if the client
    // authenticates again. "over" is final: later messages and errors are ignored.
    let state: "new" | "verifying" | "ready" | "over" = "new";
    let accepted = { token: "", expiresAt: 0, maxPcmBytes: 0 };

    const send = (type: string, data: object = {}) => {
      // Every message carries the committed position, errors included, so the client knows from
      // where to resume.
      const position = { session_id: sessionId, committed_byte_end: stream.committedBytes };
      socket.send(JSON.stringify({ type, data: { ...position, ...data } }));
    };

    /** Clients learn from the close reason that their token is refused, and from an error message all else. */
    function refuse(error: unknown): void {
      if (state === "over") return;
      // Set before anything is sent, so that of several failures only the first is recorded and
      // answered.
      state = "over";
      const { status, key } = recordRefusal(authority, request.url, error);
      if (status === 401) {
        socket.close(1008, key === "ACCESS_TOKEN_EXPIRED" ? "KEY:EXPIRED" : "KEY:REJECTED");
      } else {
        send("error", { error: { key: key === "INVALID_REQUEST" ? "BAD_REQUEST" : key } });
        socket.close(1000, key);
      }
    }

    async function authenticate(token: string, userId: number): Promise<void> {
      state = "verifying";
      // Read once, so the limit that the client is told is the one its frames are held to, even if
      // the control changes later.
      const { maxPcmBytes } = controls;
      const { user, expiresAt } = await nativeSessions.identify(host.root, token);
      const member = members.find(user.userHash, host);
      if (!member || user.userId !== userId)
        throw new Refusal(403, "FORBIDDEN", "The token's user is no member, or has another id");
      const meeting = findMeeting(host, meetingHash);
      // The socket may have closed or been replaced while the token was checked. Going on would
      // bring a finished connection back to "ready".
      if (state !== "verifying") return;
      reception.describer ??= createDescriber((text) =>
        meetings.addLine(meeting, member, isOtherSpeaker, text),
      );
      accepted = { token, expiresAt, maxPcmBytes };
      state = "ready";
      send("transcribe:ready", { frame_version: FRAME_VERSION, max_pcm_bytes: maxPcmBytes });
    }

    function takeAudio(frame: Buffer): void {
      // Looked up for each frame, because the meeting can end while the stream runs. Its audio is
      // then refused before any is taken.
      findMeeting(host, meetingHash);
      const { sequence, samples } = stream.append(frame, accepted.maxPcmBytes);
      reception.describer?.add(samples);
      // The position has already advanced, so the next message that does get through covers the
      // lost one.
      if (controls.acknowledgementsToLose > 0) controls.acknowledgementsToLose -= 1;
      else send("transcribe:ack", { sequence });
    }

    function drain(session: string, finalByteEnd: number): void {
      if (session !== sessionId || finalByteEnd !== stream.committedBytes)
        throw new Refusal(400, "TRANSCRIPTION_INTEGRITY_DRAIN", "The stream does not end there");
      // Thrown before the stream is marked, so it stays undrained with its position intact, and a
      // client can connect again and repeat the drain.
      if (controls.cannotSave)
        throw new Refusal(500, "TRANSCRIPTION_PERSISTENCE_FAILED", "The audio could not be saved");
      stream.isDrained = true;
      // Writes down the rest that is shorter than a full line. After a repeated drain nothing is
      // left, and an empty rest counts as silence.
      reception.describer?.flush();
      send("transcribe:drained");
    }

    async function receive(data: Buffer, isBinary: boolean): Promise<void> {
      if (state === "over") return;
      const message = isBinary ? undefined : parseInput(messageSchema, parseJson(data.toString()));
      // Also allowed when ready, which lets a client replace its token before the expiry check
      // below. During verification, a second attempt falls through and is refused like any other
      // message.
      if (message?.type === "authenticate" && state !== "verifying")
        return authenticate(message.data.token, message.data.user_id);
      if (state !== "ready")
        throw new Refusal(400, "BAD_REQUEST", "The service has not accepted a token yet");
      // Checked on each message, and a token counts as expired at the very moment of `expiresAt`.
      if (authority.now() >= accepted.expiresAt)
        throw new Refusal(401, "ACCESS_TOKEN_EXPIRED", "The token has expired");
      if (message?.type === "transcribe:drain") drain(message.data.session_id, message.data.final_byte_end);
      else takeAudio(data);
    }

    // Ends the previous connection before this one takes its place, so that two never append to
    // the same stream.
    reception.release?.();
    reception.release = () => {
      state = "over";
      socket.terminate();
    };
    // Checks the accepted token again whenever the sessions change, so an idle connection is
    // closed too. Before "ready" there is no accepted token to check.
    const unsubscribe = nativeSessions.subscribe(() => {
      if (state === "ready") nativeSessions.identify(host.root, accepted.token).catch(refuse);
    });
    sockets.add(socket);
    // Once ready, a frame is handled without waiting for anything, so frames are appended in the
    // order of their arrival.
    socket.on("message", (data: Buffer, isBinary) => void receive(data, isBinary).catch(refuse));
    socket.on("close", () => {
      state = "over";
      sockets.delete(socket);
      unsubscribe();
    });
  }

  const endpoint: SocketEndpoint = {
    protocol: "transcribe-ws-v1",
    // Whatever is thrown here refuses the handshake. The meeting's existence is not checked until
    // the client authenticates.
    accept(request, host, { meeting }) {
      const query = parseQuery(querySchema, new URL(request.url));
      const identity = {
        meetingHash: meeting!,
        sessionId: query.session_id,
        startedAt: query.session_started_at,
        isOtherSpeaker: query.other_speaker === "1",
      };
      const reception = findReception(identity, Number(query.resume_from));
      return (socket) => serve(socket, request, host, reception);
    },
  };

  return { endpoint, controls };
}
