/*
 * Drives the meeting and calendar routes through one shared service, as one account whose bearer
 * token `request` attaches by default. Changes stay in that service from test to test, so the
 * tests work on separate meetings or can live with what an earlier one did. Results are checked
 * through the API and, for recorded steps, on the service's own objects.
 */
import assert from "node:assert/strict";
import { randomUUID } from "node:crypto";
import { test } from "node:test";
import { startTestClient } from "../testClient.ts";
import { JONAH, MARA } from "../users.ts";
import type { CalendarItem } from "./calendar.ts";
import type { Meeting, TranscriptLine } from "./meetings.ts";

const { service, openBrowserSession } = await startTestClient();
const mara = await service.signIn(MARA.userHash);
const JSON_TYPE = "application/json";

/** Sends a request as the application does, and returns the status or the error key, and the data. */
async function request<Data>(route: string, body?: object, headers: Record<string, string> = {}) {
  // A route such as "GET /workspace/calendar" splits at its space into method and path.
  const [method, path = ""] = route.split(" ");
  // `headers` comes last, so a case can replace or blank a single default. Calendar requests go
  // out without a content type, since their route demands only `accept`.
  const response = await service.handle(
    new Request(`https://larkspur.palvix.test/api/v1${path}`, {
      method,
      headers: {
        accept: JSON_TYPE,
        authorization: `Bearer ${mara.accessToken}`,
        ...(path.includes("calendar") ? {} : { "content-type": JSON_TYPE }),
        ...headers,
      },
      body: body && JSON.stringify(body),
    }),
  );
  const { data, errors } = (await response.json()) as { data: Data; errors?: { key: string }[] };
  // A refusal yields its first key, such as "MEETING_NOT_FOUND", and a success its status, such as
  // 200, so one comparison covers both.
  return { outcome: errors?.[0]?.key ?? response.status, data };
}

const createBody = (client_request_id: string = randomUUID(), name = "Zoom call") => ({
  data: { name, client_request_id },
});

test("creates one meeting per request id, and finds it again", async () => {
  const id = randomUUID();
  const path = "/meeting/external-transcription";
  // Asked before the creation, to show that looking up a request id does not create a meeting.
  assert.equal((await request(`GET ${path}/request/${id}`)).outcome, "MEETING_NOT_FOUND");
  const { data: created } = await request<Meeting>(`POST ${path}`, createBody(id));
  // Comparing the keys as an array also fixes their order, and shows that no other field of the
  // meeting is returned.
  assert.deepEqual(Object.keys(created), ["meeting_hash", "meeting_id"]);
  assert.deepEqual((await request(`POST ${path}`, createBody(id))).data, created);
  assert.deepEqual((await request(`GET ${path}/request/${id}`)).data, created);
  // "7" is a string but not a version 4 UUID, so the body's schema refuses it.
  assert.equal((await request(`POST ${path}`, createBody("7"))).outcome, "INVALID_REQUEST");

  const readStatus = async () =>
    (await request<{ meeting: Meeting }>(`GET /meeting/${created.meeting_hash}/detail`)).data.meeting.status;
  assert.equal(await readStatus(), "LIVE");
  // Pausing and leaving add a step but keep the status; closing is what turns "LIVE" into "ENDED".
  await request(`PATCH /meeting/${created.meeting_hash}/control`, { action: "pause" });
  await request(`PATCH /meeting/${created.meeting_hash}/left`);
  await request(`POST /meeting/${created.meeting_hash}/close`, { delayed: false });
  assert.equal(await readStatus(), "ENDED");
  // Steps are kept in the order of the requests, and creating the meeting adds none.
  assert.deepEqual(service.meetings.find("larkspur", created.meeting_hash)?.steps, [
    "pause",
    "left",
    "close",
  ]);
});

test("starts a scheduled meeting once", async () => {
  const start = () => request("POST /meeting/weekly-round/start?include_start_outcome=true");
  // Array elements are evaluated in order, so the second start is sent after the first was
  // answered, and finds the meeting already live.
  assert.deepEqual([(await start()).data, (await start()).data], [{ did_start: true }, { did_start: false }]);
});

test("pages a transcript from the oldest line", async () => {
  const meeting = service.meetings.add("larkspur");
  // Odd lines pass false and are attributed to the member; even lines pass true and come out as
  // "OTHER_SPEAKER".
  for (let line = 1; line <= 18; line += 1)
    service.meetings.addLine(meeting, service.member("larkspur"), line % 2 === 0, `Line ${line}`);
  const route = `GET /meeting/${meeting.meeting_hash}/transcription?page=2&limit=16`;
  const { data } = await request<{ transcriptions: TranscriptLine[]; total: number }>(route);
  assert.equal(data.total, 18);
  assert.deepEqual(
    data.transcriptions.map(({ text, speaker_name }) => [text, speaker_name]),
    [
      ["Line 17", MARA.name],
      ["Line 18", "OTHER_SPEAKER"],
    ],
  );
});

test("lists the calendar's entries in a period, by default those with a link", async () => {
  // Read once, so that the entries and the period agree: two entries start inside the two-second
  // window, and the third starts an hour later, outside it.
  const now = Date.now();
  service.meetings.schedule("larkspur", now, { name: "Call" });
  service.meetings.schedule("larkspur", now, { name: "Lunch", location: null });
  service.meetings.schedule("larkspur", now + 3_600_000, { name: "Later" });
  const list = async (meetingLinkOnly: string) => {
    const query = new URLSearchParams({
      start: new Date(now - 1000).toISOString(),
      end: new Date(now + 1000).toISOString(),
      meetingLinkOnly,
      includeZorbelMeetings: "true",
      limit: "50",
    });
    const { data } = await request<{ result: CalendarItem[] }>(`GET /workspace/calendar?${query}`);
    return data.result.map(({ name }) => name);
  };
  // "Lunch" has no location, so it appears only when the link filter is off. "Later" is in neither
  // list.
  assert.deepEqual([await list("true"), await list("false")], [["Call"], ["Call", "Lunch"]]);
});

test("refuses another account's cookies, missing headers, and accounts outside the workspace", async () => {
  const jonah = await service.signIn(JONAH.userHash);
  // This session belongs to a member of the same workspace, so what is wrong with it is only that
  // the token names another account.
  const jonahsSession = await openBrowserSession(jonah, service.member("larkspur", JONAH.userHash));
  const marasSession = await openBrowserSession(mara, service.member("larkspur"));
  // An expected number is a status and a string is an error key. The last two cases are refused
  // because they leave out required query parameters.
  const cases: [string, Record<string, string>, string | number][] = [
    ["GET /meeting/weekly-round/detail", marasSession, 200],
    ["GET /meeting/weekly-round/detail", jonahsSession, "SESSION_MISMATCH"],
    ["GET /meeting/weekly-round/detail", { accept: "*/*" }, "INVALID_REQUEST"],
    ["GET /meeting/weekly-round/detail", { authorization: "" }, "ACCESS_TOKEN_NOT_DEFINED"],
    ["GET /meeting/unknown/detail", {}, "MEETING_NOT_FOUND"],
    ["POST /meeting/weekly-round/start", {}, "INVALID_REQUEST"],
    ["GET /workspace/calendar", {}, "INVALID_REQUEST"],
  ];
  // The route serves as the assertion's message, so that a failure names its case.
  for (const [route, headers, outcome] of cases)
    assert.equal((await request(route, undefined, headers)).outcome, outcome, route);
});
