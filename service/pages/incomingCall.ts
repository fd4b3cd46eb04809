import type { Frame } from "../notifier/frames.ts";
import { avatar, element } from "./element.ts";
import { post } from "./serviceApi.ts";

interface Ring {
  readonly meeting_hash: string;
  readonly call_id?: string;
  readonly call_order?: number;
  readonly generation?: string;
  /** Absent if the member is invited to a meeting and not called. */
  readonly call_kind?: "voice" | "video";
  readonly expires_at: number;
  readonly user: { readonly first_name: string; readonly last_name: string };
}

let ring: Ring | undefined;
let expiry: number | undefined;
let isReporting = false;

/** Says who is calling. Stays in the document while views come and go. */
export const callBanner = element("aside", { class: "ringing", hidden: true });

async function accept({ meeting_hash, call_kind }: Ring): Promise<void> {
  if (call_kind) await post("answer", { meeting_hash, outcome: "accepted" });
  else setRing(undefined);
  const query = new URLSearchParams({
    ...(call_kind && { autojoin: "true", call: call_kind }),
    prejoin: "skip",
  });
  const url = `${location.origin}/meetings/${meeting_hash}/live?${query}`;
  await window.Zorbel?.openUrlInNewTab(url);
}

function decline({ meeting_hash, call_kind }: Ring): void {
  if (call_kind) void post("answer", { meeting_hash, outcome: "declined" });
  else setRing(undefined);
}

const getCallerName = ({ user }: Ring) => `${user.first_name} ${user.last_name}`;

function renderBanner(current: Ring): void {
  const { meeting_hash, call_id, call_kind } = current;
  const name = getCallerName(current);
  const acceptByClick = async () => {
    // The desktop application prepares a call only for a page that has reported it.
    if (!isReporting) reportRing(current);
    // If this fails, the call's tab still opens by the click, and asks for the microphone.
    await window.Zorbel?.prepareIncomingCall(meeting_hash, call_id).catch(() => false);
    await accept(current);
  };
  callBanner.replaceChildren(
    avatar(name),
    element(
      "span",
      {},
      element("b", {}, name),
      element("small", {}, call_kind ? `Incoming ${call_kind} call` : "Invites you to a meeting"),
    ),
    element("button", { onclick: () => decline(current) }, call_kind ? "Decline" : "Dismiss"),
    element(
      "button",
      { class: "primary", onclick: () => void acceptByClick() },
      call_kind ? "Accept" : "Join",
    ),
  );
}

function setRing(next: Ring | undefined): void {
  clearTimeout(expiry);
  ring = next;
  callBanner.hidden = !ring;
  if (!ring) return void window.Zorbel?.setIncomingCall(null);
  renderBanner(ring);
  if (isReporting) reportRing(ring);
  expiry = setTimeout(setRing, ring.expires_at - Date.now());
}

/** Tells the desktop application who is calling. It shows a card unless this page is in view. */
function reportRing(current: Ring): void {
  const { meeting_hash, call_id, call_order, generation, call_kind, expires_at } = current;
  void window.Zorbel?.setIncomingCall({
    meeting_hash,
    ...(call_id && { call_id, call_order, call_epoch: generation }),
    ...(call_kind ? { kind: "call", call_kind } : { kind: "invite" }),
    caller_name: getCallerName(current),
    expires_at,
  });
}

/** Must be called in only one tab of a workspace, or the desktop application would show several cards. */
export function startReportingRings(): void {
  isReporting = true;
  if (ring) reportRing(ring);
}

export function handleCallFrame({ type, data }: Frame): void {
  const event = data as Ring;
  if (type === "meeting:ring") setRing(event);
  else if (event.meeting_hash === ring?.meeting_hash) setRing(undefined);
}

/** Carries out what the user chose on the desktop application's own card. */
export function followCallCard(): void {
  window.Zorbel?.onIncomingCallAction((action, meetingHash) => {
    if (ring?.meeting_hash !== meetingHash) return;
    if (action === "accept") void accept(ring);
    else decline(ring);
  });
}
