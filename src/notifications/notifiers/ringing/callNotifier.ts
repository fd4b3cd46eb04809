import { randomUUID } from "node:crypto";
import type { IncomingCallState } from "../../../ipc/contracts/callContracts.shared.ts";
import { BackgroundTimer } from "../../../lang/backgroundTimer.ts";
import { getErrorMessage } from "../../../lang/errors.shared.ts";
import { MS_PER_MINUTE } from "../../../lang/time.shared.ts";
import { isRecord } from "../../../lang/values.shared.ts";
import { getPalvixApiErrorStatus } from "../../../palvix/api/apiErrors.shared.ts";
import { type NotifierLog, type NotifierRequestOptions, requestNotifierData } from "../notifierRequests.ts";
import type { NotifierTarget, TokenSource } from "../notifierTarget.ts";
import { AudibleRinger, type RingerOptions } from "./audibleRinger.ts";
import {
  type CallFrame,
  type CallIdentity,
  type CallSnapshot,
  callFrameSchema,
  callSnapshotSchema,
  formatCaller,
  hasPartialIdentity,
  type IncomingCall,
  isDurableCallRing,
  readIdentity,
  sameRing,
} from "./callEvents.ts";
import { CallOrderingTracker } from "./callOrdering.ts";

const DEFAULT_RING_MS = MS_PER_MINUTE;
const MAX_RING_MS = 5 * MS_PER_MINUTE;
const CALL_IDENTITY_VERSION = 1;
/** Names this device to the service when it answers a call. */
const ANSWER_DEVICE = randomUUID().replaceAll("-", "");

/**
 * "ended": the call can no longer be joined. "superseded": the ring has stopped, or another call is ringing.
 */
export type AcceptOutcome = "answered" | "ended" | "superseded" | "failed";

export interface CallNotifierHooks {
  readonly onRingChange: (ring: IncomingCallState | undefined) => void;
  /** Call `refreshRinger` when the answer changes. */
  readonly canRingAudibly: () => boolean;
  readonly ringTone: RingerOptions["ringTone"];
}

/** Returns the URL of the page that joins the call at once. `callKind` is undefined for an invitation. */
export function buildLiveCallUrl(
  serverUrl: string,
  meetingHash: string,
  callKind: IncomingCallState["call_kind"],
): string {
  const url = new URL(`/meetings/${encodeURIComponent(meetingHash)}/live`, serverUrl);
  if (callKind) {
    url.searchParams.set("autojoin", "true");
    url.searchParams.set("call", callKind);
  }
  url.searchParams.set("prejoin", "skip");
  return url.href;
}

/** Compares durations only, because the service's clock may differ from the local one. */
function toLocalExpiry({ started_at, expires_at }: CallFrame): number {
  const duration =
    started_at === undefined || expires_at === undefined ? DEFAULT_RING_MS : expires_at - started_at;
  return Date.now() + Math.min(Math.max(duration, 0), MAX_RING_MS);
}

/** Knows which call rings in a workspace that has no page, plays its tone and answers it. */
export class CallNotifier {
  readonly #target: NotifierTarget;
  readonly #getToken: TokenSource;
  readonly #hooks: CallNotifierHooks;
  readonly #log: NotifierLog;
  readonly #stopping = new AbortController();
  readonly #expiry = new BackgroundTimer(this.#stopping.signal);
  readonly #ordering = new CallOrderingTracker();
  #ring: IncomingCallState | undefined;
  /** Counts the calls that have rung. */
  #ringEpoch = 0;
  #userId: number | undefined;
  #ringer: AudibleRinger | undefined;
  #quietRing: IncomingCallState | undefined;
  #snapshotInFlight: Promise<boolean> | undefined;
  #isSnapshotWanted = false;

  constructor(target: NotifierTarget, getToken: TokenSource, hooks: CallNotifierHooks, log: NotifierLog) {
    this.#target = target;
    this.#getToken = getToken;
    this.#hooks = hooks;
    this.#log = log;
  }

  get currentRing(): IncomingCallState | undefined {
    return this.#ring;
  }

  setUserId(userId: number): void {
    this.#userId = userId;
  }

  stop(): void {
    this.#stopping.abort();
    this.#setRing(undefined);
    this.#ordering.reset();
  }

  refreshRinger(): void {
    this.#ringer?.stop();
    this.#ringer = undefined;
    const ring = this.#ring;
    const isSilent = ring?.kind !== "call" || (this.#quietRing && sameRing(ring, this.#quietRing));
    if (isSilent || !this.#hooks.canRingAudibly()) return;
    const { canRingAudibly, ringTone } = this.#hooks;
    const requestLease = (body: object) => this.#post(ring, "ringtone", { ...body });
    this.#ringer = new AudibleRinger({ ring, ringTone, canRingAudibly, requestLease });
    this.#ringer.start();
  }

  /** Stops the tone, and leaves the call ringing. */
  silence(ring: IncomingCallState): void {
    if (!this.#isCurrent(ring)) return;
    this.#quietRing = ring;
    this.refreshRinger();
  }

  /** Returns true if the ring was current. */
  clear(ring: IncomingCallState): boolean {
    if (!this.#isCurrent(ring)) return false;
    this.#setRing(undefined);
    return true;
  }

  async accept(ring: IncomingCallState): Promise<AcceptOutcome> {
    if (this.#isStopped || !this.#isCurrent(ring)) return "superseded";
    const epoch = this.#ringEpoch;
    this.silence(ring);
    try {
      const data = await this.#postAccept(ring);
      if (this.#ringEpoch !== epoch) return "superseded";
      this.clear(ring);
      return isRecord(data) && data.applied === true ? "answered" : "ended";
    } catch (error) {
      this.#log.warn("Workspace notifier call accept failed", { error: getErrorMessage(error) });
      if (this.#isStopped || this.#ringEpoch !== epoch || !this.#isCurrent(ring)) return "superseded";
      this.#quietRing = undefined;
      this.refreshRinger();
      // The card was closed when the user accepted.
      this.#hooks.onRingChange(this.#ring);
      return "failed";
    }
  }

  async decline(ring: IncomingCallState): Promise<void> {
    if (this.#isStopped || !this.clear(ring)) return;
    try {
      await this.#postAnswer(ring, "decline");
    } catch (error) {
      this.#log.warn("Workspace notifier call decline failed", { error: getErrorMessage(error) });
    }
  }

  /** Handles a frame whose type starts with "meeting:ring". */
  handleFrame(type: string, data: unknown): void {
    const frame = callFrameSchema.safeParse(data).data;
    const { workspaceId } = this.#target;
    if (this.#isStopped || !frame || (frame.workspace_id ?? workspaceId) !== workspaceId) return;

    const identity = readIdentity(frame, frame.generation);
    if (this.#frameNeedsReconciliation(frame, identity)) {
      void this.reconcile();
      return;
    }
    const { apply, reset } = this.#ordering.advance(frame);
    if (!apply) return;
    if (reset) this.#setRing(undefined);
    if (frame.meeting_hash === undefined) return;

    switch (type) {
      case "meeting:ring":
        this.#startRing(frame, frame.meeting_hash, identity);
        break;
      case "meeting:ring:cancelled":
      case "meeting:ring:canceled":
        this.#endRing(frame.meeting_hash, identity);
        break;
      case "meeting:ring:accepted":
      case "meeting:ring:declined":
        // Answered on another device, unless it was another callee.
        if (this.#userId !== undefined && frame.callee_user_id === this.#userId) {
          this.#endRing(frame.meeting_hash, identity);
        }
        break;
    }
  }

  /**
   * Reads which call rings now. Resolves to false if that could not be found out. A call during a read causes
   * another one, and both callers get its result.
   */
  reconcile(): Promise<boolean> {
    this.#isSnapshotWanted = true;
    this.#snapshotInFlight ??= this.#readSnapshots().finally(() => {
      this.#snapshotInFlight = undefined;
    });
    return this.#snapshotInFlight;
  }

  get #isStopped(): boolean {
    return this.#stopping.signal.aborted;
  }

  #isCurrent(ring: IncomingCallState): boolean {
    return this.#ring !== undefined && sameRing(this.#ring, ring);
  }

  #post(ring: IncomingCallState, action: string, body?: NotifierRequestOptions["body"]): Promise<unknown> {
    const path = `/meeting/${encodeURIComponent(ring.meeting_hash)}/call/${action}`;
    return requestNotifierData(this.#target, this.#getToken, path, { method: "POST", body });
  }

  #postAnswer(ring: IncomingCallState, answer: "accept" | "decline", device?: object): Promise<unknown> {
    const { call_id } = ring;
    return call_id ? this.#post(ring, `v2/${answer}`, { call_id, ...device }) : this.#post(ring, answer);
  }

  /**
   * Sends the answer once more if the connection breaks, because the service may have carried it out and only the
   * response was lost. "meeting:ring:accepted" does not say which device took the call, but the service compares
   * `answer_device`. Without a call id, the second answer could reach the next call.
   */
  async #postAccept(ring: IncomingCallState): Promise<unknown> {
    const epoch = this.#ringEpoch;
    const send = () => this.#postAnswer(ring, "accept", { answer_device: ANSWER_DEVICE });
    try {
      return await send();
    } catch (error) {
      // A refusal and a timeout have a status.
      const isConnectionBroken = getPalvixApiErrorStatus(error) === undefined;
      if (!isConnectionBroken || !ring.call_id || this.#isStopped || this.#ringEpoch !== epoch) throw error;
      return send();
    }
  }

  #setRing(next: IncomingCallState | undefined): void {
    const previous = this.#ring;
    this.#ring = next;
    const isSame = previous && next && sameRing(previous, next);
    if (isSame ? previous.expires_at === next.expires_at : previous === next) return;
    if (next && !isSame) this.#ringEpoch += 1;
    if (!next || (this.#quietRing && !sameRing(next, this.#quietRing))) this.#quietRing = undefined;
    this.#expiry.cancel();
    if (next) {
      const delayMs = Math.max(next.expires_at - Date.now(), 0);
      this.#expiry.arm(delayMs, () => this.clear(next));
    }
    this.refreshRinger();
    this.#hooks.onRingChange(next);
  }

  /** True if the frame cannot be combined with what is known, so that the service has to be asked. */
  #frameNeedsReconciliation(frame: CallFrame, identity: CallIdentity | undefined): boolean {
    if (hasPartialIdentity(frame, identity)) return true;
    if (identity && identity.call_order === undefined) return true;
    const ring = this.#ring;
    if (!ring) return false;
    if (!ring.call_id) return identity !== undefined;
    if (!identity) return isDurableCallRing(frame);
    if (ring.call_epoch !== identity.call_epoch) return true;
    return ring.call_id === identity.call_id
      ? ring.call_order !== undefined && ring.call_order !== identity.call_order
      : ring.call_order === undefined;
  }

  #startRing(frame: CallFrame, meetingHash: string, identity: CallIdentity | undefined): void {
    const ring = this.#ring;
    if (ring && !this.#isLaterCall(identity, ring)) return;
    this.#setRing({
      meeting_hash: meetingHash,
      ...identity,
      kind: isDurableCallRing(frame) ? "call" : "invite",
      call_kind: frame.call_kind,
      caller_name: formatCaller(frame.user),
      expires_at: toLocalExpiry(frame),
    });
  }

  #isLaterCall(identity: CallIdentity | undefined, ring: IncomingCallState): boolean {
    return (
      ring.call_id !== undefined &&
      identity?.call_order !== undefined &&
      ring.call_order !== undefined &&
      identity.call_epoch === ring.call_epoch &&
      identity.call_order > ring.call_order
    );
  }

  #endRing(meetingHash: string, identity: CallIdentity | undefined): void {
    const ring = this.#ring;
    if (ring?.meeting_hash === meetingHash && ring.call_id === identity?.call_id) this.#setRing(undefined);
  }

  async #readSnapshots(): Promise<boolean> {
    let isApplied = false;
    while (this.#isSnapshotWanted && !this.#isStopped) {
      this.#isSnapshotWanted = false;
      isApplied = await this.#readSnapshot();
    }
    return isApplied && !this.#isStopped;
  }

  async #readSnapshot(): Promise<boolean> {
    try {
      const path = "/meeting/call/active?call_identity=1";
      const data = await requestNotifierData(this.#target, this.#getToken, path);
      const snapshot = callSnapshotSchema.safeParse(data).data;
      const isUsable = snapshot?.workspace_id === this.#target.workspaceId;
      if (this.#isStopped || this.#isSnapshotWanted || !isUsable) return false;
      return this.#applySnapshot(snapshot);
    } catch (error) {
      if (!this.#isStopped) {
        this.#log.warn("Workspace notifier call snapshot failed", { error: getErrorMessage(error) });
      }
      return false;
    }
  }

  /** Returns false if the snapshot cannot be trusted. */
  #applySnapshot(snapshot: CallSnapshot): boolean {
    const { incoming, terminals, generation, call_identity_version: version } = snapshot;
    if (this.#ring?.call_id && version !== CALL_IDENTITY_VERSION) return false;
    // An older snapshot changes nothing, but it shows that the service can be read.
    if (!this.#ordering.advance(snapshot, true).apply) return true;
    if (incoming) {
      if (!this.#applyIncomingSnapshot(incoming, snapshot)) return false;
    } else if (this.#ring?.kind === "call") {
      this.#setRing(undefined);
    }
    for (const terminal of terminals) {
      const identity = readIdentity(terminal, generation);
      const isTrusted = !hasPartialIdentity(terminal, identity) && !(identity && !identity.call_order);
      if (isTrusted) this.#endRing(terminal.meeting_hash, identity);
    }
    return true;
  }

  #applyIncomingSnapshot(
    incoming: IncomingCall,
    { generation, call_identity_version }: CallSnapshot,
  ): boolean {
    const identity = readIdentity(incoming, generation);
    const ring = this.#ring;
    if (identity && call_identity_version !== CALL_IDENTITY_VERSION) return false;
    if (hasPartialIdentity(incoming, identity) || (ring?.call_id && !identity)) return false;
    if (ring && identity && this.#isOlderSnapshotRing(identity, ring)) return true;

    const isKnown = ring?.meeting_hash === incoming.meeting_hash && ring.call_id === identity?.call_id;
    const known = isKnown ? ring : undefined;
    const keptOrder = known?.call_epoch === identity?.call_epoch ? known?.call_order : undefined;
    this.#setRing({
      meeting_hash: incoming.meeting_hash,
      ...identity,
      ...(identity && { call_order: identity.call_order ?? keptOrder }),
      kind: "call",
      call_kind: incoming.call_kind,
      caller_name: formatCaller(incoming.caller),
      expires_at: known?.expires_at ?? Date.now() + DEFAULT_RING_MS,
    });
    return true;
  }

  /** True if the call that rings here was started after the one in the snapshot. */
  #isOlderSnapshotRing(identity: CallIdentity, ring: IncomingCallState): boolean {
    return (
      ring.call_id !== undefined &&
      ring.call_id !== identity.call_id &&
      ring.call_epoch === identity.call_epoch &&
      ring.call_order !== undefined &&
      identity.call_order !== undefined &&
      identity.call_order <= ring.call_order
    );
  }
}
