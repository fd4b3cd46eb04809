/*
 * Maps method and path to the handlers that answer the desktop application over HTTP. A request
 * first passes identifyMember, which checks its headers and token and finds the member for the
 * host, and then a strict schema for its query or body. read wraps the plain queries, and act
 * wraps the POST requests that concern one call. The handlers keep no state of their own: they
 * read and change the Member and its Calls.
 */
import * as z from "zod/mini";
import type { Authority, Endpoint } from "../authority/authority.ts";
import {
  createSuccess,
  parseInput,
  parseJsonBody,
  parseQuery,
  Refusal,
  refuseCookies,
} from "../authority/refusal.ts";
import type { ServedHost } from "../environments.ts";
import type { Call } from "./calls.ts";
import type { Member } from "./member.ts";

/**
 * Caps the page without refusing a larger limit: limit=500 and offset=10 give the rooms from 10 up
 * to, but not including, 210.
 */
const MAX_ROOMS_PER_PAGE = 200;

/*
 * The endpoints with which the desktop application serves a workspace while it shows no page of it. Requests
 * carry the account's token and no cookies, and name a content type only if they have a body.
 */

async function identifyMember(authority: Authority, request: Request, host: ServedHost): Promise<Member> {
  refuseCookies(request);
  // The comparison is exact, so a list of types or an added parameter is refused as well.
  if (request.headers.get("accept") !== "application/json")
    throw new Refusal(406, "NOT_ACCEPTABLE", "The accept header must be application/json");
  if (request.body === null && request.headers.has("content-type"))
    throw new Refusal(400, "INVALID_REQUEST", "A request without a body has no content type");
  const { user } = await authority.nativeSessions.authenticate(host.root, request);
  const member = authority.members.find(user.userHash, host);
  // The token is valid at this point, but none of the user's memberships in the workspaces of this
  // authority has the host's label.
  if (!member) throw new Refusal(403, "FORBIDDEN_ACCESS", "The account is no member of this workspace");
  return member;
}

/**
 * Builds a GET endpoint. The member is identified before the query is parsed, so a request that
 * fails both checks gets the refusal for its identity.
 */
const read =
  <Query>(schema: z.ZodMiniType<Query>, answer: (member: Member, query: Query) => object): Endpoint =>
  async (authority, request, host) => {
    const member = await identifyMember(authority, request, host);
    return createSuccess(answer(member, parseQuery(schema, new URL(request.url))));
  };

type CallAction<Body> = (member: Member, call: Call, body: Body) => object;

/** Handles a POST about one of the member's calls. `noBody` is the schema of a request without a body. */
const act =
  <Body>(schema: z.ZodMiniType<Body>, action: CallAction<Body>): Endpoint =>
  async (authority, request, host, { meeting }) => {
    const member = await identifyMember(authority, request, host);
    parseQuery(noQuery, new URL(request.url));
    // Without a body the schema is run on undefined, which noBody accepts and the object schemas
    // refuse. With a body, noBody refuses whatever JSON it holds.
    const body = request.body ? await parseJsonBody(schema, request) : parseInput(schema, undefined);
    // Searches this member's calls alone, so another member's meeting is answered like an unknown
    // one.
    const call = member.calls.all.find(({ meeting_hash }) => meeting_hash === meeting);
    if (!call) throw new Refusal(404, "NOT_FOUND", "The member has no such call");
    return createSuccess(action(member, call, body));
  };

/** Answers a call. A call that has an id must be named by it, and only such a call. */
function answer(
  { calls }: Member,
  call: Call,
  outcome: "accepted" | "declined",
  body?: { readonly call_id: string; readonly answer_device?: string },
) {
  // Without a body the right side is undefined, which equals the call_id of a call that has none.
  // An id sent for such a call, or none sent for a call that has one, ends in the 409.
  if (call.call_id !== body?.call_id)
    throw new Refusal(409, "CALL_IDENTITY_MISMATCH", "The call has another id");
  return { applied: calls.answer(call, outcome, body?.answer_device) };
}

/**
 * act reads this when a request arrives, so it may stand below act. The table at the end uses the
 * schemas while the module loads, so they must stay above it.
 */
const noQuery = z.strictObject({});
const noBody = z.undefined();
/**
 * Lets through "0" and "25" but not "", "-1" or "1.5", so Number never yields NaN or a negative
 * index for slice.
 */
const digits = z.string().check(z.regex(/^\d+$/));
const owner = z.uuid();
const call_id = z.uuid();
const answer_device = z.string().check(z.regex(/^[\da-f]{32}$/));

const roomsQuery = z.strictObject({ limit: digits, offset: digits });
const settingQuery = z.strictObject({ expand: z.literal("keywords") });
/**
 * The page is fixed at 1, so a client reaches the newest items up to its limit and no further.
 */
const itemsQuery = z.strictObject({
  pagination: z.literal("true"),
  limit: digits,
  page: z.literal("1"),
  type: z.literal("unseen"),
  delivery: z.literal("alerted"),
});
/**
 * The strict variants allow an owner alone or with release set to true. A release of false matches
 * neither and is refused.
 */
const leaseBody = z.union([z.strictObject({ owner }), z.strictObject({ owner, release: z.literal(true) })]);

/**
 * The ":meeting" part of a path reaches act as the meeting parameter, which it compares with each
 * call's meeting_hash.
 */
export const NOTIFIER_API: Readonly<Record<string, Endpoint>> = {
  "GET /api/v1/user/workspace-unseen-counts": async (authority, request, host) => {
    // Written without read because it needs more than one member: the host selects whose authority
    // counts, and the result has a row for each of the user's workspaces there.
    const { user } = await identifyMember(authority, request, host);
    return createSuccess({ result: authority.members.list(user.userHash, host).map(({ counts }) => counts) });
  },
  "GET /api/v1/task/decisions": read(noQuery, ({ openDecisions }) => ({ result: openDecisions })),
  "GET /api/v1/messenger/rooms": read(roomsQuery, ({ rooms }, { limit, offset }) => ({
    rooms: rooms.slice(Number(offset), Number(offset) + Math.min(Number(limit), MAX_ROOMS_PER_PAGE)),
  })),
  "GET /api/v1/user/settings/notifications": read(settingQuery, ({ setting: { mode, keywords } }) => ({
    result: { mode, keywords: keywords.map((keyword) => ({ keyword })) },
  })),
  "GET /api/v1/user/notification": read(itemsQuery, ({ items }, { limit }) => ({
    result: items
      .filter((item) => !item.is_seen && !item.is_silent && item.desktop_notification)
      .toReversed()
      .slice(0, Number(limit)),
  })),
  "GET /api/v1/meeting/call/active": read(
    z.strictObject({ call_identity: z.literal("1") }),
    ({ calls }) => calls.snapshot,
  ),
  "POST /api/v1/meeting/:meeting/call/ringtone": act(leaseBody, ({ calls }, call, lease) => {
    // A release reports 0 ms, the same number that a client gets when another one holds the tone.
    if ("release" in lease) calls.releaseLease(call, lease.owner);
    return { lease_ms: "release" in lease ? 0 : calls.takeLease(call, lease.owner) };
  }),
  "POST /api/v1/meeting/:meeting/call/v2/accept": act(
    z.strictObject({ call_id, answer_device }),
    (member, call, body) => answer(member, call, "accepted", body),
  ),
  "POST /api/v1/meeting/:meeting/call/accept": act(noBody, (member, call) =>
    answer(member, call, "accepted"),
  ),
  "POST /api/v1/meeting/:meeting/call/v2/decline": act(z.strictObject({ call_id }), (member, call, body) =>
    answer(member, call, "declined", body),
  ),
  "POST /api/v1/meeting/:meeting/call/decline": act(noBody, (member, call) =>
    answer(member, call, "declined"),
  ),
};
