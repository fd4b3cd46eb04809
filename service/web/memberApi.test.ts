/*
 * Tests the endpoints and the socket behind a workspace page against a running service. Events
 * raised through the service's member objects have to reach the page, and requests made by the
 * page have to show in the state of those objects. Both tests share one service and one browser
 * session, so what the first changes is still there for the second.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { test } from "node:test";
import type { WorkspaceContents } from "../sampleContent.ts";
import { startTestClient } from "../testClient.ts";
import { MARA } from "../users.ts";

const { service, call, openSocket, openBrowserSession } = await startTestClient();
const larkspur = service.member("larkspur");
const session = await openBrowserSession(await service.signIn(MARA.userHash), larkspur);

/**
 * Headers that are passed replace the session instead of adding to it.
 */
const request = <Data>(path: string, body?: object, headers = session) =>
  call<Data>(`https://larkspur.palvix.test/api/v1/web/${path}`, body, headers);

test("the page receives what the notifier would, and what it reads is read everywhere", async () => {
  const page = openSocket("wss://larkspur.palvix.test/ws/page", "palvix-page-v1", session);
  // The events are raised once the socket is open, so this checks delivery to a page that is
  // already connected.
  await once(page.socket, "open");
  const readContents = async () => {
    const { inbox, rooms } = (await request<WorkspaceContents>("contents")).data;
    return [
      inbox[0]?.subject,
      inbox.filter(({ unread }) => unread).length,
      rooms[1]?.messages.at(-1)?.text,
      rooms[1]?.unread,
    ];
  };
  const { notification_id } = larkspur.notify("The plan was approved");
  larkspur.receiveMessage("Lunch?", { chat_room_hash: "studio" });
  assert.equal((await page.receive()).data.notification_id, notification_id);
  assert.equal((await page.receive()).data.message.body, "Lunch?");
  assert.deepEqual(await readContents(), ["The plan was approved", 4, "Lunch?", 1]);

  await request("read", { path: `/inbox/${notification_id}` });
  await request("read", { path: "/chats/studio" });
  await request("message", { room: "studio", text: "In ten minutes" });
  // Reading the one notification takes the inbox from 4 to 3, and opening the room takes it from 1
  // to 0. The user's own message becomes the last text without counting as unread.
  assert.deepEqual(await readContents(), ["The plan was approved", 3, "In ten minutes", 0]);
  // These counters are the member's own, which shows that the reads took effect beyond the page's
  // endpoint.
  assert.deepEqual([larkspur.counts.unseen_count, larkspur.counts.unread_message_count], [3, 2]);
});

test("a user can send events to any workspace of their own, and answers calls in the page", async () => {
  const { calls } = service.member("tidewater");
  const send = (event: string, label: string) => request("event", { event, label, delaySeconds: 0 });
  assert.equal((await send("video", "tidewater")).outcome, "200");
  // The call may start ringing after the response has come. `setImmediate` gives the event loop a
  // turn between two checks, which a loop without a pause would not.
  while (!calls.findRinging()) await new Promise(setImmediate);
  assert.equal(calls.findRinging()?.call_kind, "video");
  assert.equal((await send("video", "fjordline")).outcome, "404 NOT_FOUND");
  assert.equal((await request("contents", undefined, { cookie: "" })).outcome, "401 UNAUTHORIZED");

  // Rings before the socket is opened, so the first message must tell a page that connects late
  // about a call already in progress.
  const { meeting_hash } = larkspur.calls.ring();
  const page = openSocket("wss://larkspur.palvix.test/ws/page", "palvix-page-v1", session);
  assert.equal((await page.receive()).data.meeting_hash, meeting_hash);
  await request("answer", { meeting_hash, outcome: "accepted" });
  assert.equal(larkspur.calls.findRinging(), undefined);
  const { callers } = (await request<WorkspaceContents>("contents")).data;
  assert.equal(callers[meeting_hash], "Ines Okafor", "the call's page shows the caller");
});
