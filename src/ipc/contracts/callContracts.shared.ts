import * as z from "zod/mini";
import { contract } from "../contract.shared.ts";
import {
  acceptedResult,
  noArgs,
  once,
  openRecord,
  PIP_AUTHORIZE_WINDOW_OPEN_CHANNEL,
  PIP_VISIBILITY_CHANNEL,
  positiveInteger,
  positiveNumber,
  strictRecord,
  successResult,
  text,
  textLike,
  trimmedText,
} from "../schemas.shared.ts";

/** A meeting hash, a call epoch, or the intent id of an outgoing call. */
export const CALL_REFERENCE_PATTERN = /^[A-Za-z0-9_-]{1,64}$/;
const callReference = once(() => textLike(CALL_REFERENCE_PATTERN));
const callId = once(() => textLike(/^[0-9a-f]{8}-(?:[0-9a-f]{4}-){3}[0-9a-f]{12}$/i));
const callKind = once(() => z.enum(["voice", "video"]));

/** An incoming call, as reported by a hosted page. */
const incomingCallState = once(() =>
  strictRecord({
    meeting_hash: callReference(),
    call_id: z.optional(callId()),
    call_epoch: z.optional(callReference()),
    call_order: z.optional(positiveInteger()),
    kind: z.enum(["call", "invite"]),
    call_kind: z.optional(callKind()),
    caller_name: trimmedText(0, 200),
    expires_at: positiveNumber(),
  }),
);
export type IncomingCallState = z.output<ReturnType<typeof incomingCallState>>;

const pipLayout = once(() => z.enum(["horizontal", "vertical"]));
const pipLayoutResult = once(() => strictRecord({ success: z.boolean(), layout: pipLayout() }));

export const callContracts = () => ({
  "outgoing-call/prepare": contract([callKind], () => strictRecord({ intentId: z.nullable(text(0, 64)) })),
  /** Arguments: the intent id from "outgoing-call/prepare" and the meeting hash to bind it to. */
  "outgoing-call/bind": contract([callReference, callReference], acceptedResult),
  "outgoing-call/cancel": contract([callReference]),
  "incoming-call/prepare-accept": contract([callReference, () => z.optional(callId())], acceptedResult),
  /** Null means that the call has stopped ringing. */
  "incoming-call/set": contract(
    [() => z.nullable(incomingCallState()), () => z.optional(callId())],
    acceptedResult,
  ),
  /** The call island validates the fields itself. */
  "call-island/set-call": contract([() => z.nullable(openRecord({}))], acceptedResult),

  [PIP_AUTHORIZE_WINDOW_OPEN_CHANNEL]: contract(noArgs, z.boolean),
  "pip/get-state": contract(noArgs, pipLayoutResult),
  "pip/minimize": contract(noArgs, successResult),
  "pip/toggle-layout": contract(noArgs, pipLayoutResult),
  "pip/set-layout": contract([pipLayout], pipLayoutResult),
  "pip/expand": contract(noArgs, successResult),
  "pip/window-drag": contract([() => z.enum(["start", "move", "end"])]),
  /** One-way. */
  "pip/press": contract(noArgs),
  /** From the main process to the page that opened the picture-in-picture window. */
  [PIP_VISIBILITY_CHANNEL]: contract([() => z.enum(["visible", "hidden"])]),
});
