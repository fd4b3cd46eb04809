import { randomUUID } from "node:crypto";
import { createSecret, createSessionId } from "../authority/secrets.ts";
import { createPerson, type Frame } from "./frames.ts";

export interface Call {
  readonly meeting_hash: string;
  /** Absent, like the order, if the call is of the protocol's first version. */
  readonly call_id?: string;
  readonly call_order?: number;
  readonly call_kind: "voice" | "video";
  /** The caller. */
  readonly user: { readonly first_name: string; readonly last_name: string };
  readonly started_at: number;
  readonly expires_at: number;
  outcome?: "cancelled" | "accepted" | "declined";
  /** The device that accepted the call. */
  answerDevice?: string;
  /** Which client may play the ring tone, and until when. */
  lease?: { readonly owner: string; readonly expiresAt: number };
}

export interface NewCall {
  readonly kind?: Call["call_kind"];
  readonly caller?: string;
  readonly ringsForMs?: number;
  /** Makes a call of the protocol's first version. */
  readonly hasIdentity?: boolean;
}

const RINGS_FOR_MS = 45_000;
const LEASE_MS = 5000;
const MAX_TERMINALS = 20;

/** The calls and invitations of one member. Only the newest call can ring. */
export class Calls {
  readonly all: Call[] = [];
  readonly #workspaceId: number;
  readonly #userId: number;
  readonly #send: (frame: Frame) => void;
  #generation = createSecret();
  #revision = 0;

  constructor(workspaceId: number, userId: number, send: (frame: Frame) => void) {
    this.#workspaceId = workspaceId;
    this.#userId = userId;
    this.#send = send;
  }

  /** Returns the call if it rings. Without a hash, returns whichever rings. */
  findRinging(meetingHash?: string): Call | undefined {
    const call = this.all.at(-1);
    const isRinging = call && !call.outcome && Date.now() < call.expires_at;
    return isRinging && (meetingHash ?? call.meeting_hash) === call.meeting_hash ? call : undefined;
  }

  /** The ringing call and the latest ended ones, for a client that may have missed a frame. */
  get snapshot() {
    const ringing = this.findRinging();
    const identify = ({ meeting_hash, call_id, call_order }: Call) => ({ meeting_hash, call_id, call_order });
    return {
      workspace_id: this.#workspaceId,
      call_identity_version: 1,
      generation: this.#generation,
      revision: this.#revision,
      incoming: ringing ? { ...identify(ringing), call_kind: ringing.call_kind, caller: ringing.user } : null,
      terminals: this.all
        .filter((call) => call !== ringing)
        .slice(-MAX_TERMINALS)
        .map(identify),
    };
  }

  /** The ring's own frame, for a page that loads while the call rings. */
  get ringingFrame(): Frame | undefined {
    const ringing = this.findRinging();
    return ringing && this.#createFrame("meeting:ring", ringing);
  }

  /** Calls the member. Another call that still rings is cancelled first. */
  ring({
    kind = "voice",
    caller = "Ines Okafor",
    ringsForMs = RINGS_FOR_MS,
    hasIdentity = true,
  }: NewCall = {}): Call {
    this.cancel();
    const { first_name, last_name } = createPerson(caller);
    const started_at = Date.now();
    const call: Call = {
      meeting_hash: createSessionId(),
      ...(hasIdentity && { call_id: randomUUID(), call_order: this.all.length + 1 }),
      call_kind: kind,
      user: { first_name, last_name },
      started_at,
      expires_at: started_at + ringsForMs,
    };
    this.all.push(call);
    this.#announce("meeting:ring", call);
    return call;
  }

  /** Ends the call that rings, if there is one. */
  cancel(): void {
    const call = this.findRinging();
    if (call) this.#end(call, "cancelled");
  }

  /** Answers a call, and returns true unless another device was faster or the call has ended. */
  answer(call: Call, outcome: "accepted" | "declined", device?: string): boolean {
    if (call === this.findRinging()) {
      call.answerDevice = device;
      this.#end(call, outcome);
    }
    return call.outcome === outcome && call.answerDevice === device;
  }

  /** Invites the member to a meeting. An invitation is in no snapshot, and clients do not answer it. */
  invite(caller = "Ines Okafor"): { readonly meeting_hash: string; cancel(): void } {
    const { first_name, last_name } = createPerson(caller);
    const meeting_hash = createSessionId();
    const started_at = Date.now();
    const invitation = {
      workspace_id: this.#workspaceId,
      meeting_hash,
      started_at,
      expires_at: started_at + RINGS_FOR_MS,
    };
    this.#send({ type: "meeting:ring", data: { ...invitation, user: { first_name, last_name } } });
    return {
      meeting_hash,
      cancel: () => this.#send({ type: "meeting:ring:cancelled", data: invitation }),
    };
  }

  /** Starts counting revisions anew, as after a restart of the real service. */
  restart(): void {
    this.#generation = createSecret();
    this.#revision = 0;
  }

  /** Grants or renews the ring-tone lease, and returns how long it lasts. One client at a time holds it. */
  takeLease(call: Call, owner: string): number {
    const isTaken = call.lease && call.lease.owner !== owner && Date.now() < call.lease.expiresAt;
    if (isTaken || call !== this.findRinging()) return 0;
    call.lease = { owner, expiresAt: Date.now() + LEASE_MS };
    return LEASE_MS;
  }

  releaseLease(call: Call, owner: string): void {
    if (call.lease?.owner === owner) call.lease = undefined;
  }

  #end(call: Call, outcome: NonNullable<Call["outcome"]>): void {
    call.outcome = outcome;
    this.#announce(`meeting:ring:${outcome}`, call);
  }

  #announce(type: string, call: Call): void {
    this.#revision += 1;
    this.#send(this.#createFrame(type, call));
  }

  #createFrame(type: string, call: Call): Frame {
    const { outcome: _, answerDevice: __, lease: ___, ...fields } = call;
    const ordering = { generation: this.#generation, revision: this.#revision };
    const callee_user_id = type === "meeting:ring" ? undefined : this.#userId;
    return { type, data: { workspace_id: this.#workspaceId, ...ordering, ...fields, callee_user_id } };
  }
}
