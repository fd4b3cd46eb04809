/*
 * Runs the notifier's HTTP endpoints against a started service, signed in as Mara. The tests
 * change state directly through the service's member object, then read it back over HTTP, so both
 * sides must agree on the same record. The tests share that member and run in order, and the first
 * one's expected counts rest on the sample content. Later steps build on the changes of earlier
 * ones.
 */
import assert from "node:assert/strict";
import { randomUUID } from "node:crypto";
import { test } from "node:test";
import { authorize, startTestClient } from "../testClient.ts";
import { JONAH, MARA } from "../users.ts";
import { createPerson, type Frame } from "./frames.ts";
import type { CenterItem, ChatRoom } from "./member.ts";

const { service, call } = await startTestClient();
const mara = await service.signIn(MARA.userHash);
const larkspur = service.member("larkspur");

/** Sends a request as the application does. */
const request = <Data>(path: string, body?: object | null, headers = {}, label = "larkspur") =>
  call<Data>(`https://${label}.palvix.test/api/v1${path}`, body, {
    accept: "application/json",
    ...authorize(mara),
    ...headers,
  });

test("serves the member's counts, rooms, setting and alerts", async () => {
  // Joins each row's values in the order in which Member.counts lists them: workspace user id,
  // unseen items, unseen decisions, unread messages.
  const readCounts = async () => {
    const { data } = await request<{ result: object[] }>("/user/workspace-unseen-counts");
    return data.result.map((row) => Object.values(row).join());
  };
  assert.deepEqual(await readCounts(), ["51001,3,0,2", "51002,1,0,0", "51003,0,0,0"]);

  const chat_room_hash = "studio";
  // The unread messages go from 2 to 3 here. The two notifications below raise the unseen items
  // from 3 to 5, one of them a decision, which gives "51001,5,1,3".
  larkspur.receiveMessage("Cake at four", { chat_room_hash });
  const decision = larkspur.notify("Which colour?", { template: "task_decision" });
  larkspur.notify("Backup finished", { is_silent: true });
  assert.equal((await readCounts())[0], "51001,5,1,3");
  // The query must match the endpoint's schema exactly. Sample items and "Backup finished" are
  // silent, so the decision is the one item left to list.
  const itemsPath = "/user/notification?pagination=true&limit=50&page=1&type=unseen&delivery=alerted";
  const items = async () => (await request<{ result: CenterItem[] }>(itemsPath)).data.result;
  assert.deepEqual(await items(), [decision]);
  assert.deepEqual((await request<{ result: unknown }>("/task/decisions")).data.result, [decision]);

  larkspur.readItem(decision.notification_id);
  assert.deepEqual(await items(), []);
  // A message by the member clears the room's unread count. Studio held one unread message, so the
  // total falls from 3 to 2, while reading the decision took the unseen items from 5 to 4.
  larkspur.receiveMessage("On my way", { chat_room_hash, author: createPerson(MARA.name) });
  assert.equal((await readCounts())[0], "51001,4,0,2");

  larkspur.putRoom({ chat_room_hash, caller_notification_mode: "mentions" });
  // An offset of 1 skips the first room. Studio is still second because putRoom changes an
  // existing room in place.
  const { data } = await request<{ rooms: ChatRoom[] }>("/messenger/rooms?limit=1&offset=1");
  assert.deepEqual(
    data.rooms.map((room) => [room.name, room.caller_notification_mode]),
    [["Studio", "mentions"]],
  );
  larkspur.setting = { mode: 2, keywords: ["tide"] };
  assert.deepEqual(
    (await request<{ result: unknown }>("/user/settings/notifications?expand=keywords")).data.result,
    {
      mode: 2,
      keywords: [{ keyword: "tide" }],
    },
  );
});

test("rings until the member answers on one device, and lets one client at a time play the tone", async () => {
  const frames: Frame[] = [];
  const unsubscribe = larkspur.subscribe((frame) => frames.push(frame));
  const readSnapshot = async () =>
    (await request<typeof larkspur.calls.snapshot>("/meeting/call/active?call_identity=1")).data;
  // Revisions are compared relative to this one, so the test does not depend on the number at
  // which the service starts.
  const { revision } = await readSnapshot();

  const first = larkspur.calls.ring();
  // A second ring ends the first call. That takes three revisions: the first ring, its
  // cancellation and the new ring, hence revision + 3 below.
  const { meeting_hash, call_id } = larkspur.calls.ring({ kind: "video", caller: "Priya Raman" });
  const ringing = await readSnapshot();
  assert.equal(ringing.revision, revision + 3);
  assert.equal(ringing.incoming?.call_id, call_id);
  assert.deepEqual(
    ringing.terminals.map((terminal) => terminal.call_id),
    [first.call_id],
  );

  const act = (action: string, body: object | null) =>
    request<{ lease_ms: number; applied: boolean }>(`/meeting/${meeting_hash}/call/${action}`, body);
  const [owner, other] = [randomUUID(), randomUUID()];
  // A lease of 0 means that another client holds the tone. The holder may ask again and gets the
  // full 5000 ms, and the other client gets it once the holder releases it.
  const lease = async (body: object) => (await act("ringtone", body)).data.lease_ms;
  assert.deepEqual(
    [await lease({ owner }), await lease({ owner: other }), await lease({ owner })],
    [5000, 0, 5000],
  );
  await lease({ owner, release: true });
  assert.equal(await lease({ owner: other }), 5000);

  const device = (digit: string) => ({ call_id, answer_device: digit.repeat(32) });
  // This call has an id, so the endpoint that takes no body cannot answer it.
  assert.equal((await act("accept", null)).outcome, "409 CALL_IDENTITY_MISMATCH");
  const applied = [];
  // The first device wins and the second gets false. The first device asking again still gets
  // true, so a client can repeat a request whose answer it lost.
  for (const digit of ["a", "b", "a"]) applied.push((await act("v2/accept", device(digit))).data.applied);
  assert.deepEqual(applied, [true, false, true]);
  assert.equal(await lease({ owner: other }), 0);
  // Answering clears the incoming call but keeps the generation, which changes on the restart
  // further down.
  const { incoming, generation } = await readSnapshot();
  assert.deepEqual([incoming, generation], [null, ringing.generation]);

  // A call without an id is declined through the endpoint without a body, where both ids are
  // undefined and therefore match.
  const unidentified = larkspur.calls.ring({ hasIdentity: false });
  await request(`/meeting/${unidentified.meeting_hash}/call/decline`, null);
  larkspur.calls.invite().cancel();
  // Unsubscribing before the restart keeps the list of frames limited to the calls above.
  unsubscribe();
  larkspur.calls.restart();
  assert.notEqual((await readSnapshot()).generation, generation);
  // Cuts each type down to what follows "meeting:ring" and its separator, so a plain ring becomes
  // an empty string. The last two frames come from the invitation and carry no revision.
  assert.deepEqual(
    frames.map(({ type, data }) => [
      type.replace("meeting:ring", "").slice(1),
      (data as { revision?: number }).revision,
    ]),
    [
      ["", revision + 1],
      ["cancelled", revision + 2],
      ["", revision + 3],
      ["accepted", revision + 4],
      ["", revision + 5],
      ["declined", revision + 6],
      ["", undefined],
      ["cancelled", undefined],
    ],
  );
});

test("refuses requests with cookies, foreign accounts, and parameters that no client has a reason to send", async () => {
  const jonah = authorize(await service.signIn(JONAH.userHash));
  // Each case holds the expected outcome, path, body, extra headers and workspace label. Jonah's
  // headers replace Mara's because request spreads them last. The rooms case fails for its missing
  // offset, and the ringtone case gives 400 rather than 404 because the body is checked before the
  // call is looked up.
  const cases: [string, string, (object | null)?, object?, string?][] = [
    ["400 COOKIES_NOT_ALLOWED", "/task/decisions", undefined, { cookie: "a=b" }],
    ["406 NOT_ACCEPTABLE", "/task/decisions", undefined, { accept: "*/*" }],
    ["400 INVALID_REQUEST", "/task/decisions", undefined, { "content-type": "application/json" }],
    ["403 USER_NOT_IN_TOKEN", "/task/decisions", undefined, { "x-user": JONAH.userHash }],
    ["403 FORBIDDEN_ACCESS", "/task/decisions", undefined, jonah, "tidewater"],
    ["400 INVALID_REQUEST", "/messenger/rooms?limit=200"],
    ["400 INVALID_REQUEST", "/meeting/call/active"],
    ["404 NOT_FOUND", "/meeting/unknown/call/decline", null],
    ["400 INVALID_REQUEST", "/meeting/unknown/call/ringtone", { owner: "me" }],
  ];
  // Fields that a case leaves out arrive as undefined, so request falls back to no extra headers
  // and to "larkspur".
  for (const [outcome, path, body, headers, label] of cases)
    assert.equal((await request(path, body, headers, label)).outcome, outcome, path);
});
