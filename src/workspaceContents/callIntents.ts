import { randomUUID } from "node:crypto";
import type { Session, WebContents } from "electron";
import type { IncomingCallState } from "../ipc/contracts/callContracts.shared.ts";
import { MS_PER_MINUTE } from "../lang/time.shared.ts";
import { tryParseUrl } from "../lang/urls.shared.ts";
import { getMatchingServerUrl } from "../servers/workspaceUrls.shared.ts";
import { captureWorkspaceDocumentLifetime, getDocumentUrl } from "./documentLifetimes.ts";
import type { UserMediaType } from "./mediaOwnership.ts";
import { getServerReferenceByWebContentsId } from "./workspaceContents.ts";

/*
 * A call intent records that the user started or accepted a call. The call continues in a new tab, where
 * there has been no click, so the intent lets one tab open at the call's URL and use the call's media.
 */

const INTENT_LIFETIME_MS = MS_PER_MINUTE;
const MAX_PAGE_INTENTS = 32;

export type CallKind = NonNullable<IncomingCallState["call_kind"]>;

interface MediaIntent {
  readonly session: Session;
  readonly serverReference: string;
  /** Undefined for an invitation, which grants no media. */
  readonly callKind: CallKind | undefined;
  expiresAt: number;
  /** The live-call URL. For a page's intent, set when its tab is opened. */
  targetUrl?: string;
  /** The first page that used the intent for media. */
  target?: { readonly page: WebContents; readonly hasSameDocument: () => boolean };
}

interface CallIntent extends MediaIntent {
  readonly sourceHasSameDocument: () => boolean;
  /** Undefined for an outgoing call until it is bound. */
  meetingHash?: string;
  readonly outgoingIntentId?: string;
  readonly incomingCallId?: string | undefined;
  /** The call has moved out of the Home tab, so the intent no longer depends on its source. */
  homeHandedOff?: boolean;
}

type CallDetails = Pick<CallIntent, "callKind" | "meetingHash" | "outgoingIntentId" | "incomingCallId">;

/** Keyed by the page that started or accepted the call. */
const intents = new Map<WebContents, CallIntent>();
/** Calls accepted from a notification, which have no source page. Keyed by server reference. */
const notifierCallIntents = new Map<string, MediaIntent>();

const nextExpiry = () => Date.now() + INTENT_LIFETIME_MS;
const hasExpired = ({ expiresAt }: MediaIntent) => expiresAt <= Date.now();

function isInWorkspaceOf(page: WebContents, { serverReference }: MediaIntent): boolean {
  return !page.isDestroyed() && getServerReferenceByWebContentsId(page.id) === serverReference;
}

function isRetired(source: WebContents, intent: CallIntent): boolean {
  const { target, targetUrl, homeHandedOff } = intent;
  const isSourceValid =
    isInWorkspaceOf(source, intent) && (targetUrl !== undefined || intent.sourceHasSameDocument());
  const isTargetValid = !target || (isInWorkspaceOf(target.page, intent) && target.hasSameDocument());
  return !(isSourceValid || homeHandedOff) || !isTargetValid || hasExpired(intent);
}

function pruneIntents(): void {
  for (const [source, intent] of intents) {
    if (isRetired(source, intent)) intents.delete(source);
  }
}

function getLiveIntent(source: WebContents): CallIntent | undefined {
  pruneIntents();
  return intents.get(source);
}

function storeIntent(source: WebContents, details: CallDetails): boolean {
  pruneIntents();
  const serverReference = source.isDestroyed() ? undefined : getServerReferenceByWebContentsId(source.id);
  if (!serverReference) return false;
  intents.set(source, {
    ...details,
    session: source.session,
    serverReference,
    sourceHasSameDocument: captureWorkspaceDocumentLifetime(source),
    expiresAt: nextExpiry(),
  });
  if (intents.size > MAX_PAGE_INTENTS) intents.delete(intents.keys().next().value!);
  return true;
}

/** Returns the intent id, or null if `source` is not a hosted page. */
export function prepareOutgoingCall(source: WebContents, callKind: CallKind): string | null {
  const outgoingIntentId = randomUUID();
  return storeIntent(source, { callKind, outgoingIntentId }) ? outgoingIntentId : null;
}

export function bindOutgoingCall(source: WebContents, intentId: string, meetingHash: string): boolean {
  const intent = getLiveIntent(source);
  if (intent?.outgoingIntentId !== intentId || intent.meetingHash !== undefined) return false;
  intent.meetingHash = meetingHash;
  intent.expiresAt = nextExpiry();
  return true;
}

/** `id` is the intent id or the meeting hash that it was bound to. */
export function cancelOutgoingCallIntent(source: WebContents, id: string): void {
  const { outgoingIntentId, meetingHash } = intents.get(source) ?? {};
  if (outgoingIntentId && (id === outgoingIntentId || id === meetingHash)) intents.delete(source);
}

export function prepareIncomingCall(source: WebContents, ring: IncomingCallState): boolean {
  return storeIntent(source, {
    meetingHash: ring.meeting_hash,
    incomingCallId: ring.call_id,
    callKind: ring.kind === "call" ? (ring.call_kind ?? "voice") : undefined,
  });
}

/** True if the call was accepted in `source` and its tab has not been opened yet. */
export function hasPreparedIncomingCall(source: WebContents, meetingHash: string, callId?: string): boolean {
  const intent = getLiveIntent(source);
  return (
    intent?.meetingHash === meetingHash &&
    intent.outgoingIntentId === undefined &&
    intent.incomingCallId === callId &&
    intent.targetUrl === undefined
  );
}

function isLiveCallUrl(url: URL, sourceUrl: string, { meetingHash, callKind }: CallIntent): boolean {
  return (
    meetingHash !== undefined &&
    url.origin === tryParseUrl(sourceUrl)?.origin &&
    !url.username &&
    !url.password &&
    url.pathname.replace(/\/$/, "") === `/meetings/${encodeURIComponent(meetingHash)}/live` &&
    url.searchParams.get("prejoin") === "skip" &&
    url.searchParams.get("call") === (callKind ?? null)
  );
}

/** Returns true, once per intent, if `rawUrl` is the live-call URL of the call that `source` prepared. */
export function consumeIncomingCallTabOpen(source: WebContents, rawUrl: string): boolean {
  const intent = getLiveIntent(source);
  const url = tryParseUrl(rawUrl);
  if (!intent || intent.targetUrl !== undefined || !url) return false;
  if (!isLiveCallUrl(url, getDocumentUrl(source), intent)) return false;
  intent.targetUrl = url.href;
  intent.expiresAt = nextExpiry();
  return true;
}

/** Keeps the intent alive while the Home tab is restored and the new tab joins the call. */
export function preserveIncomingCallHomeHandoff(source: WebContents, targetUrl: string): void {
  const intent = getLiveIntent(source);
  if (intent?.targetUrl === targetUrl && intent.target?.page !== source) intent.homeHandedOff = true;
}

/** Drops the intents that `page` has not handed to a tab yet, and those whose media it was using. */
export function forgetIncomingCallIntent(page: WebContents): void {
  for (const [source, { targetUrl, target }] of intents) {
    if ((source === page && targetUrl === undefined) || target?.page === page) intents.delete(source);
  }
}

export function prepareNotifierIncomingCall(call: {
  readonly serverReference: string;
  readonly session: Session;
  readonly callKind: CallKind;
  readonly targetUrl: string;
}): void {
  for (const [serverReference, intent] of notifierCallIntents) {
    if (hasExpired(intent)) notifierCallIntents.delete(serverReference);
  }
  notifierCallIntents.set(call.serverReference, { ...call, expiresAt: nextExpiry() });
}

/** The tab opens on the workspace's own host, which may redirect it to the regional one that the call is on. */
function isSamePageOnAnyHost(rawUrl: string, targetUrl: string | undefined): boolean {
  const [url, target] = [tryParseUrl(rawUrl), tryParseUrl(targetUrl ?? "")];
  if (!url || !target || getMatchingServerUrl(url.href, [target.origin]) === undefined) return false;
  return url.href.slice(url.origin.length) === target.href.slice(target.origin.length);
}

/** True for a minute after the user has started or accepted a call. */
export function isCallStarting(): boolean {
  return [...notifierCallIntents.values(), ...intents.values()].some((intent) => !hasExpired(intent));
}

/** True if an intent lets `page` use these types. The first page to ask claims the intent for itself. */
export function hasIncomingCallMediaIntent(page: WebContents, types: readonly UserMediaType[]): boolean {
  if (types.length === 0) return false;
  pruneIntents();
  const intent = [...notifierCallIntents.values(), ...intents.values()].find(
    (candidate) =>
      !hasExpired(candidate) &&
      isInWorkspaceOf(page, candidate) &&
      candidate.session === page.session &&
      isSamePageOnAnyHost(getDocumentUrl(page), candidate.targetUrl) &&
      (types.includes("video") ? candidate.callKind === "video" : candidate.callKind !== undefined) &&
      (candidate.target?.hasSameDocument() ?? true),
  );
  if (!intent) return false;
  intent.target ??= { page, hasSameDocument: captureWorkspaceDocumentLifetime(page) };
  return intent.target.page === page;
}
