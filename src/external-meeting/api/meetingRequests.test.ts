/*
 * Tests meeting creation, meeting start and lifecycle requests against a scripted fetch that
 * records what was sent. Answers are chosen by request or by its index, where 0 is the create or
 * the status lookup. Each test runs on a mock clock, and `runClock` advances it until the work
 * under test settles, so waits of up to 40 seconds take no real time and can be checked exactly.
 */
import assert from "node:assert/strict";
import { beforeEach, mock, type TestContext, test } from "node:test";
import { type Session, session } from "electron";
import { createTestFetch, flush, hang, type SentRequest } from "../../testing/testFetch.ts";
import { createExternalMeeting, MeetingCreateRejectedError } from "./meetingCreation.ts";
import {
  CLOSE_MEETING,
  LEAVE_MEETING,
  MeetingLifecycleHttpError,
  runMeetingLifecycleRequest,
  startExistingMeetingForTake,
} from "./meetingLifecycle.ts";
import type { WorkspaceApi } from "./workspaceRequests.ts";

const ORIGIN = "https://acme.palvix.test";
const CREATE_PATH = "/api/v1/meeting/external-transcription";
const MEETING = { meeting_hash: "m33t", meeting_id: 7 };

const ok = (data: unknown) => Response.json({ data, success: true });
const status = (code: number) => new Response(null, { status: code });

// Failed creates are logged as errors on purpose in these tests, so `console.error` is silenced.
mock.method(console, "error", () => {});

/**
 * The session has nothing but `fetch`, the one member that `requestWorkspaceJson` uses.
 * `listPaths` is a function because `requests` grows after this returns.
 */
function createApi(answer: (request: SentRequest, index: number) => Response | Promise<Response>) {
  const { fetchImpl, requests } = createTestFetch(answer);
  const api: WorkspaceApi = {
    session: { fetch: fetchImpl } as unknown as Session,
    accessToken: "t0ken",
    origin: ORIGIN,
  };
  return { api, requests, listPaths: () => requests.map(({ url }) => url.replace(ORIGIN, "")) };
}

/** Runs the timers of the mock clock, which also drives `performance.now`, until `work` has settled. */
async function runClock(test: TestContext, work: Promise<unknown>): Promise<number> {
  let isSettled = false;
  const settle = () => {
    isSettled = true;
  };
  // Handling both outcomes here also keeps a rejection from being reported as unhandled before the
  // test asserts on it.
  work.then(settle, settle);
  const start = Date.now();
  // The flush before each tick lets promise callbacks run and set their next timers. Results are
  // multiples of 500 ms, which is fine enough to measure the limit of 8500 ms exactly.
  for (await flush(); !isSettled; await flush()) test.mock.timers.tick(500);
  return Date.now() - start;
}

beforeEach((context) => {
  const { mock } = context as TestContext;
  mock.timers.enable({ apis: ["setTimeout", "Date"] });
  // The create deadline is read from `performance.now` while the waits use timers, so both must
  // follow the same clock or the search would not end on time.
  mock.method(performance, "now", () => Date.now());
});

test("creates a meeting with the account's credentials", async () => {
  const { api, requests } = createApi(() => ok(MEETING));
  assert.deepEqual(await createExternalMeeting(api, "Zoom call"), MEETING);
  const [{ url, init, headers, body }] = requests as [SentRequest];
  assert.deepEqual(
    [url, init.method, init.cache, init.credentials, init.redirect],
    [ORIGIN + CREATE_PATH, "POST", "no-store", "include", "error"],
  );
  assert.deepEqual(headers, {
    accept: "application/json",
    "content-type": "application/json",
    authorization: "Bearer t0ken",
  });
  const { name, client_request_id: id } = body.data as unknown as Record<string, string>;
  assert.equal(name, "Zoom call");
  // The request id must be present and shaped like a UUID, since a lookup after a lost response
  // depends on it.
  assert.match(id!, /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/);
});

test("does not look for a meeting that the service refused to create", async () => {
  const { api, requests } = createApi(() => status(409));
  await assert.rejects(createExternalMeeting(api, "Call"), {
    constructor: MeetingCreateRejectedError,
    message: "The server rejected transcription meeting creation (HTTP 409).",
  });
  // 409 is a final create status, so the one request is the create itself.
  assert.equal(requests.length, 1);
});

test("finds the meeting of a lost response with growing delays", async (t) => {
  const sentAt: number[] = [];
  // The first answer is for the create, the others for lookups. 404 and 429 allow another try, and
  // so does the fourth answer: its extra key fails the strict schema although its status is 200.
  const answers = [status(500), status(404), status(429), ok({ ...MEETING, extra: 1 }), ok(MEETING)];
  const { api, requests, listPaths } = createApi((_request, index) => {
    sentAt.push(Date.now());
    return answers[index]!;
  });
  const created = createExternalMeeting(api, "Call");
  await runClock(t, created);
  assert.deepEqual(await created, MEETING);
  const id = (requests[0]!.body.data as unknown as Record<string, string>).client_request_id;
  // Every lookup must name the id sent with the create, or it could not find that meeting.
  assert.deepEqual(listPaths(), [CREATE_PATH, ...new Array(4).fill(`${CREATE_PATH}/request/${id}`)]);
  // Measured from the first lookup, which follows the failed create at once. Delays of 1, 2 and 4
  // s put the others at 1, 3 and 7 s.
  assert.deepEqual(
    sentAt.slice(1).map((time) => time - sentAt[1]!),
    [0, 1000, 3000, 7000],
  );
});

/**
 * `error` is the message of the create's failure, not of the lookup's, and `ms` is the mock time
 * until the promise rejects.
 */
const UNRECOVERED: [
  name: string,
  create: () => Response,
  lookup: () => Response,
  error: string,
  ms: number,
][] = [
  ["a refused lookup", () => status(503), () => status(403), "Meeting creation failed (HTTP 503)", 0],
  [
    "the deadline",
    () => ok({ meeting_hash: "", meeting_id: 7 }),
    () => status(404),
    "meeting create returned an invalid meeting payload",
    40_000,
  ],
  [
    "the deadline, after a body that is too large",
    () => ok("x".repeat(65_536)),
    () => status(500),
    "Zorbel returned an oversized meeting response",
    40_000,
  ],
];

// A 403 ends the search at once. With 404 or 500 the lookups come at 0, 1, 3, 7 and 12 s, then
// every 5 s up to 37 s, and the last wait is cut to 3 s to end at 40 s. The large body exceeds the
// limit of 65,536 bytes because the JSON around the text adds to it.
for (const [name, create, lookup, message, ms] of UNRECOVERED) {
  test(`reports the first failure when ${name} ends the search for the meeting`, async (t) => {
    const { api } = createApi((_request, index) => (index === 0 ? create() : lookup()));
    const created = createExternalMeeting(api, "Call");
    assert.equal(await runClock(t, created), ms);
    await assert.rejects(created, { message });
  });
}

test("a create that hangs leaves half of the time for the search", async (t) => {
  const { api, requests } = createApi(hang);
  const created = createExternalMeeting(api, "Call");
  // The deadline is set before the create is sent. Lookups run at 20–25, 26–31 and 33–38 s, and
  // the last wait is cut from 4 s to the 2 s that are left.
  assert.equal(await runClock(t, created), 40_000);
  await assert.rejects(created, { name: "AbortError" });
  // 20 s for the create, then lookups of 5 s with 1, 2 and 4 s between them.
  assert.equal(requests.length, 4);
});

test("starts only a meeting that has not begun", async () => {
  // The string "true" does not count as started, although the start request was sent. "LIVE" and a
  // missing status stop after the lookup.
  const cases: [state: unknown, didStart: unknown, isStarted: boolean, requests: number][] = [
    ["DELAYED", true, true, 2],
    ["SCHEDULED", "true", false, 2],
    ["LIVE", true, false, 1],
    [undefined, true, false, 1],
  ];
  for (const [state, didStart, isStarted, count] of cases) {
    const { api, requests, listPaths } = createApi((_request, index) =>
      ok(index === 0 ? { meeting: { status: state } } : { did_start: didStart }),
    );
    assert.equal(await startExistingMeetingForTake(api, "a/b"), isStarted, String(state));
    const paths = ["/api/v1/meeting/a%2Fb/detail", "/api/v1/meeting/a%2Fb/start?include_start_outcome=true"];
    assert.deepEqual(listPaths(), paths.slice(0, count));
    assert.equal(requests.at(-1)!.init.method, count === 2 ? "POST" : "GET");
  }
  await assert.rejects(startExistingMeetingForTake(createApi(() => status(500)).api, "m"), {
    message: "Meeting lookup failed (HTTP 500)",
  });
});

test("sends lifecycle requests from the workspace's partition and reports their status", async (t) => {
  // Reassigned between the steps below; the fetch calls it through a closure, so each request gets
  // the current answer.
  let answer: (request: SentRequest) => Response | Promise<Response> = () => status(204);
  const { fetchImpl, requests } = createTestFetch((request) => answer(request));
  const partitions = t.mock.method(session, "fromPartition", () => ({ fetch: fetchImpl }) as never);
  const context = {
    accessToken: "t0ken",
    meetingHash: "m33t",
    workspaceOrigin: ORIGIN,
    workspaceIdentity: { serverId: "s", partition: "persist:acme", accountUserHash: "ada" },
  };
  await runMeetingLifecycleRequest(context, CLOSE_MEETING);
  assert.deepEqual(partitions.mock.calls[0]!.arguments, ["persist:acme"]);
  const { url, init, body } = requests[0]!;
  assert.deepEqual(
    [url, init.method, body],
    [`${ORIGIN}/api/v1/meeting/m33t/close`, "POST", { delayed: false }],
  );

  answer = () => status(401);
  await assert.rejects(runMeetingLifecycleRequest(context, LEAVE_MEETING), {
    constructor: MeetingLifecycleHttpError,
    message: "Leave meeting failed (HTTP 401)",
    status: 401,
  });
  // This promise ignores the abort signal, so the abort at 8000 ms has no effect and the outer
  // limit ends the wait at 8500 ms.
  answer = () => new Promise(() => {});
  const hanging = runMeetingLifecycleRequest(context, LEAVE_MEETING);
  assert.equal(await runClock(t, hanging), 8500);
  await assert.rejects(hanging, { message: "Leave meeting timed out" });
  await assert.rejects(
    runMeetingLifecycleRequest({ ...context, workspaceOrigin: "ftp://acme.palvix.test" }, LEAVE_MEETING),
    { message: "Leave meeting has an invalid workspace origin" },
  );
  // The close, the refused leave and the hanging leave. The invalid origin is rejected before
  // anything is sent.
  assert.equal(requests.length, 3);
});
