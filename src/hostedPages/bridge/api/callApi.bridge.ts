import {
  CALL_REFERENCE_PATTERN,
  type IncomingCallState,
} from "../../../ipc/contracts/callContracts.shared.ts";
import { subscribeToMain } from "../../../ipc/mainMessages.bridge.ts";
import { type FirstArgument, invokeValidated, wasAccepted } from "../../../ipc/workspaceCalls.bridge.ts";

const MAX_CALLER_NAME_LENGTH = 200;
const DESKTOP_CALL_COMMANDS = ["toggle-mic", "toggle-camera", "leave"] as const;

const ifGiven = (callId: string | undefined): [] | [string] => (callId === undefined ? [] : [callId]);

/** A long name must not keep the call from ringing, as it would by breaking the contract. */
function shortenCallerName(call: IncomingCallState | null): IncomingCallState | null {
  if (typeof call?.caller_name !== "string") return call;
  return { ...call, caller_name: call.caller_name.slice(0, MAX_CALLER_NAME_LENGTH) };
}

function isOptionalCallId(value: unknown): value is string | undefined {
  return value === undefined || (typeof value === "string" && CALL_REFERENCE_PATTERN.test(value));
}

export const callMembers = {
  setIncomingCall: (call: IncomingCallState | null, callId?: string) =>
    wasAccepted(invokeValidated("incoming-call/set", shortenCallerName(call), ...ifGiven(callId))),
  supportsIncomingCallIdentity: true,
  prepareIncomingCall: async (meetingHash: string, callId?: string) =>
    (await invokeValidated("incoming-call/prepare-accept", meetingHash, ...ifGiven(callId))).accepted,
  prepareOutgoingCall: async (kind: FirstArgument<"outgoing-call/prepare">) =>
    (await invokeValidated("outgoing-call/prepare", kind)).intentId,
  bindOutgoingCall: async (intentId: string, meetingHash: string) =>
    (await invokeValidated("outgoing-call/bind", intentId, meetingHash)).accepted,
  cancelOutgoingCall: (id: string) => invokeValidated("outgoing-call/cancel", id),
  isWorkspaceForeground: () => invokeValidated("server-view/is-workspace-foreground"),
  onIncomingCallAction: (
    callback: (action: "accept" | "decline", meetingHash: string, callId?: string) => void,
  ) =>
    subscribeToMain("incoming-call/action", (action, meetingHash, callId) => {
      if (action !== "accept" && action !== "decline") return;
      if (typeof meetingHash === "string" && isOptionalCallId(callId)) callback(action, meetingHash, callId);
    }),
};

export const callIslandMembers = {
  setActiveCall(call: FirstArgument<"call-island/set-call">): void {
    if (process.platform !== "linux") invokeValidated("call-island/set-call", call).catch(() => {});
  },
  onCallCommand: (callback: (command: (typeof DESKTOP_CALL_COMMANDS)[number]) => void) =>
    subscribeToMain("call-island/page-command", (received) => {
      const command = DESKTOP_CALL_COMMANDS.find((known) => known === received);
      if (command) callback(command);
    }),
};
