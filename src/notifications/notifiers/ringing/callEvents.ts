import * as z from "zod/mini";
import {
  CALL_REFERENCE_PATTERN,
  type IncomingCallState,
} from "../../../ipc/contracts/callContracts.shared.ts";
import { textLike } from "../../../ipc/schemas.shared.ts";
import { truncateByCodePoint } from "../../../lang/text.shared.ts";
import { lenient, lenientList } from "../lenientFields.ts";
import type { CallOrdering } from "./callOrdering.ts";

const CALL_ID_PATTERN = /^[0-9a-f]{8}-(?:[0-9a-f]{4}-){3}[0-9a-f]{12}$/i;
const MAX_CALLER_NAME_LENGTH = 200;

const identityFields = { call_id: z.optional(z.unknown()), call_order: z.optional(z.unknown()) };
/** Becomes part of URLs. */
const meetingHash = () => textLike(CALL_REFERENCE_PATTERN);
const callKind = () => lenient(z.enum(["voice", "video"]));
const person = () => lenient(z.object({ first_name: lenient(z.string()), last_name: lenient(z.string()) }));
const orderingFields = { generation: lenient(z.string()), revision: lenient(z.number()) };

/** The data of a "meeting:ring…" frame. */
export const callFrameSchema = z.object({
  ...identityFields,
  ...orderingFields,
  workspace_id: lenient(z.number()),
  meeting_hash: lenient(meetingHash()),
  call_kind: callKind(),
  started_at: lenient(z.number()),
  expires_at: lenient(z.number()),
  /** The caller. */
  user: person(),
  callee_user_id: lenient(z.number()),
});
export type CallFrame = z.output<typeof callFrameSchema>;

const incomingCallSchema = z.object({
  ...identityFields,
  meeting_hash: meetingHash(),
  call_kind: callKind(),
  caller: person(),
});
export type IncomingCall = z.output<typeof incomingCallSchema>;

/** The call that rings for the user now, as the service answers it. */
export const callSnapshotSchema = z.object({
  ...orderingFields,
  workspace_id: z.number(),
  call_identity_version: z.optional(z.unknown()),
  incoming: z.nullable(incomingCallSchema),
  /** Calls that have ended recently. */
  terminals: lenientList(z.object({ ...identityFields, meeting_hash: meetingHash() })),
});
export type CallSnapshot = z.output<typeof callSnapshotSchema>;

/** Tells calls in one meeting apart. `call_order` is higher for a later call of the same epoch. */
export interface CallIdentity {
  readonly call_id: string;
  readonly call_order?: number;
  readonly call_epoch: string;
}

interface IdentityRecord {
  readonly call_id?: unknown;
  readonly call_order?: unknown;
}

const isCallOrder = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) > 0;

/** Returns undefined if the record has no identity, or one that is incomplete or malformed. */
export function readIdentity(
  { call_id, call_order }: IdentityRecord,
  generation: string | undefined,
): CallIdentity | undefined {
  if (typeof call_id !== "string" || !CALL_ID_PATTERN.test(call_id)) return undefined;
  if (generation === undefined || !CALL_REFERENCE_PATTERN.test(generation)) return undefined;
  const call_epoch = generation;
  if (call_order === undefined || call_order === null) return { call_id, call_epoch };
  return isCallOrder(call_order) ? { call_id, call_order, call_epoch } : undefined;
}

/** True if the record has an identity that cannot be used. Such a record must not be trusted. */
export function hasPartialIdentity(
  { call_id, call_order }: IdentityRecord,
  identity: CallIdentity | undefined,
): boolean {
  return !identity && (call_id ?? call_order ?? undefined) !== undefined;
}

/** Without an ordering, an event is only an invitation to a meeting. */
export function isDurableCallRing({ generation, revision }: CallOrdering): boolean {
  return generation !== undefined && revision !== undefined;
}

export function formatCaller(caller: CallFrame["user"]): string {
  const name = `${caller?.first_name ?? ""} ${caller?.last_name ?? ""}`.trim();
  return truncateByCodePoint(name, MAX_CALLER_NAME_LENGTH);
}

/** True if both are the same call ringing. Without call ids, a call is recognised by its expiry. */
export function sameRing(left: IncomingCallState, right: IncomingCallState): boolean {
  if (left.meeting_hash !== right.meeting_hash) return false;
  return left.call_id || right.call_id
    ? left.call_id === right.call_id
    : left.expires_at === right.expires_at;
}
