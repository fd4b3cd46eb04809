/*
 * Answers requests about the meetings and calendar of a member's workspace. `endpoint` wraps each
 * route: it identifies the member, checks the headers, parses the query and body, and only then
 * calls the route's own function, which can rely on all of that. Routes that change a meeting
 * alter the stored object in place and then send the member a frame built from it.
 */
import * as z from "zod/mini";
import type { Authority, Endpoint } from "../authority/authority.ts";
import {
  createSuccess,
  parseInput,
  parseJsonBody,
  parseQuery,
  Refusal,
  readBearerToken,
} from "../authority/refusal.ts";
import type { ServedHost } from "../environments.ts";
import type { Member } from "../notifier/member.ts";
import { createMeetingFrame, type Meeting } from "./meetings.ts";

/*
 * What the desktop application asks about a meeting that it transcribes. The requests carry the account's token.
 * They come from the workspace's session, so they may carry its cookies too.
 */

async function identifyMember(authority: Authority, request: Request, host: ServedHost): Promise<Member> {
  // The token decides who is asking. Cookies are optional: without a session the request goes on,
  // but a session of another account stops it.
  const { user } = await authority.nativeSessions.identify(host.root, readBearerToken(request));
  const session = await authority.browserSessions.identify(host.root, request);
  // Compares the user objects themselves, so both lookups must return the same object for one
  // account. An equal copy would count as a mismatch.
  if (session && session.user !== user)
    throw new Refusal(403, "SESSION_MISMATCH", "The token and the cookies belong to different accounts");
  const member = authority.members.find(user.userHash, host);
  if (!member) throw new Refusal(403, "FORBIDDEN", "The account is no member of this workspace");
  return member;
}

/**
 * A transcript request with a higher `limit` is lowered to this, not refused.
 */
const PAGE_SIZE_LIMIT = 50;

/**
 * Strict, so a parameter that the route does not name is refused rather than ignored.
 */
const noFields = z.strictObject({});
const noBody = z.undefined();
/**
 * Accepts "1" and "50", but not "0", "-1" or "05". Pages therefore count from 1, and the start of
 * a transcript page cannot be negative.
 */
const digits = z.string().check(z.regex(/^[1-9]\d*$/));
/**
 * Stays text after parsing. The string "false" is truthy, so routes must compare it with a
 * literal.
 */
const flag = z.enum(["true", "false"]);
/**
 * By default zod accepts UTC times with a final "Z" here, and no offsets such as "+02:00".
 */
const time = z.iso.datetime();

/**
 * What `endpoint` hands to a route. `parameters` holds the values of the path's placeholders, such
 * as `meeting` for ":meeting".
 */
interface Context {
  readonly authority: Authority;
  readonly member: Member;
  readonly parameters: Readonly<Record<string, string>>;
}

const JSON_TYPE = "application/json";
/** The headers that the client sends with each kind of request, whether it has a body or not. */
const MEETING_HEADERS = { accept: JSON_TYPE, "content-type": JSON_TYPE };
/**
 * Without `accept`, so pausing, leaving and closing work whatever the client accepts.
 */
const LIFECYCLE_HEADERS = { "content-type": JSON_TYPE };
const CALENDAR_HEADERS = { accept: JSON_TYPE };

/** Answers a request that has the headers, and whose query and body fit the schemas. */
const endpoint =
  <Query, Body>(
    headers: Readonly<Record<string, string>>,
    query: z.ZodMiniType<Query>,
    body: z.ZodMiniType<Body>,
    answer: (context: Context, input: { query: Query; body: Body }) => object,
  ): Endpoint =>
  async (authority, request, host, parameters) => {
    const member = await identifyMember(authority, request, host);
    // The match is exact: "application/json; charset=utf-8" would be refused. Identification comes
    // earlier, so a request that fails both gets the account's error.
    for (const [name, value] of Object.entries(headers))
      if (request.headers.get(name) !== value)
        throw new Refusal(400, "INVALID_REQUEST", `The ${name} header must be ${value}`);
    // A missing body is parsed as undefined, which `noBody` accepts and a route that needs a body
    // refuses.
    const input = {
      query: parseQuery(query, new URL(request.url)),
      body: request.body ? await parseJsonBody(body, request) : parseInput(body, undefined),
    };
    return createSuccess(answer({ authority, member, parameters }, input));
  };

function findMeeting({ authority, member, parameters }: Context): Meeting {
  // The label comes from the identified member and not from the path, so the path cannot choose
  // another workspace.
  const meeting = authority.meetings.find(member.workspace.label, parameters.meeting ?? "");
  if (!meeting) throw new Refusal(404, "MEETING_NOT_FOUND", "The workspace has no such meeting");
  return meeting;
}

/**
 * Picks the fields by name, which keeps the meeting's steps and lines out of the answer.
 */
const toReference = ({ meeting_hash, meeting_id }: Meeting) => ({ meeting_hash, meeting_id });

/** Records a step of the meeting's life. A repeated request is answered in the same way. */
function step(context: Context, name: string, status?: Meeting["status"]): object {
  // Comes first, so that an unknown meeting is refused before anything is recorded or sent.
  const meeting = findMeeting(context);
  // Repeats are recorded too: closing twice leaves "close" in the list twice, while the status
  // stays "ENDED".
  meeting.steps.push(name);
  if (status) meeting.status = status;
  // Must follow the change of status, or the frame would be built from the old one.
  context.member.send(createMeetingFrame(meeting));
  return {};
}

const CREATE_PATH = "/api/v1/meeting/external-transcription";
const MEETING_PATH = "/api/v1/meeting/:meeting";

export const MEETING_API: Readonly<Record<string, Endpoint>> = {
  [`POST ${CREATE_PATH}`]: endpoint(
    MEETING_HEADERS,
    noFields,
    z.strictObject({ data: z.strictObject({ name: z.string(), client_request_id: z.uuidv4() }) }),
    ({ authority: { meetings }, member }, { body: { data } }) => {
      const { name, client_request_id: clientRequestId } = data;
      // A request id that this workspace has already used leads back to its meeting, so a client
      // that lost the answer can repeat the request without creating a second one. The name in the
      // repeat is then ignored.
      const { label } = member.workspace;
      const meeting =
        meetings.findRequested(label, clientRequestId) ?? meetings.add(label, { name, clientRequestId });
      member.send(createMeetingFrame(meeting));
      return toReference(meeting);
    },
  ),
  [`GET ${CREATE_PATH}/request/:id`]: endpoint(
    MEETING_HEADERS,
    noFields,
    noBody,
    ({ authority, member, parameters }) => {
      // Unlike the POST, this creates nothing, so a client can ask whether its earlier request
      // went through.
      const meeting = authority.meetings.findRequested(member.workspace.label, parameters.id!);
      if (!meeting) throw new Refusal(404, "MEETING_NOT_FOUND", "No meeting was created by that request");
      return toReference(meeting);
    },
  ),
  [`GET ${MEETING_PATH}/detail`]: endpoint(MEETING_HEADERS, noFields, noBody, (context) => {
    const { name, status } = findMeeting(context);
    return { meeting: { name, status } };
  }),
  [`POST ${MEETING_PATH}/start`]: endpoint(
    MEETING_HEADERS,
    z.strictObject({ include_start_outcome: z.literal("true") }),
    noBody,
    (context) => {
      const { status } = findMeeting(context);
      // Worked out before `step` sets "LIVE", so the answer tells whether this very request
      // started the meeting. In any other status nothing is recorded or sent.
      const did_start = status === "SCHEDULED" || status === "DELAYED";
      if (did_start) step(context, "start", "LIVE");
      return { did_start };
    },
  ),
  [`GET ${MEETING_PATH}/transcription`]: endpoint(
    MEETING_HEADERS,
    z.strictObject({ page: digits, limit: digits }),
    noBody,
    (context, { query }) => {
      const { lines } = findMeeting(context);
      const limit = Math.min(Number(query.limit), PAGE_SIZE_LIMIT);
      // Uses the lowered limit, so pages stay adjacent: with limit=80, page 2 starts at 50, right
      // after the 50 lines of page 1.
      const start = (Number(query.page) - 1) * limit;
      // A page beyond the end gives an empty list, not an error. `total` counts the whole
      // transcript, which tells the client when to stop.
      return { transcriptions: lines.slice(start, start + limit), total: lines.length };
    },
  ),
  [`PATCH ${MEETING_PATH}/control`]: endpoint(
    LIFECYCLE_HEADERS,
    noFields,
    z.strictObject({ action: z.literal("pause") }),
    (context) => step(context, "pause"),
  ),
  [`PATCH ${MEETING_PATH}/left`]: endpoint(LIFECYCLE_HEADERS, noFields, noBody, (context) =>
    step(context, "left"),
  ),
  [`POST ${MEETING_PATH}/close`]: endpoint(
    LIFECYCLE_HEADERS,
    noFields,
    z.strictObject({ delayed: z.literal(false) }),
    (context) => step(context, "close", "ENDED"),
  ),
  "GET /api/v1/workspace/calendar": endpoint(
    CALENDAR_HEADERS,
    z.strictObject({
      start: time,
      end: time,
      meetingLinkOnly: flag,
      includeZorbelMeetings: flag,
      limit: digits,
    }),
    noBody,
    ({ authority, member }, { query }) => ({
      result: authority.meetings
        .listCalendar(member.workspace.label)
        .filter(({ times }) => times.some(({ start, end }) => end >= query.start && start <= query.end))
        .filter(({ location }) => location || query.meetingLinkOnly === "false")
        .filter(
          ({ integration_type }) => integration_type !== "zorbel" || query.includeZorbelMeetings === "true",
        )
        .slice(0, Number(query.limit)),
    }),
  ),
};
