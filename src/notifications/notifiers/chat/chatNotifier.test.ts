/*
 * Drives a `ChatNotifier` through its frames against a fake service and a clock that the tests
 * advance. `startChat` builds the setup, and each test then changes the service's data, sends
 * messages and checks what was presented, retracted or requested. The user is "ada" and the
 * messages come from "grace" unless a test overrides the author.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { setUpTranslator } from "../../../i18n/translate.shared.ts";
import { ISSUED_AT } from "../../../testing/accounts/tokenFixtures.ts";
import {
  createAdaToken,
  fakeNotifierNetwork,
  TARGET,
} from "../../../testing/notifications/testNotifierNetwork.ts";
import type { NotifierPresentation } from "../notifierDelivery.ts";
import { ChatNotifier } from "./chatNotifier.ts";

// The expected titles and bodies below are translated texts, so the translator must be ready
// before a test runs.
await setUpTranslator();

const at = (seconds: number) => new Date((ISSUED_AT + seconds) * 1000).toISOString();
const AUTHOR = { user_hash: "grace", first_name: "Grace", last_name: "Hopper", avatar_url: "/grace.png" };

/**
 * One room for each kind of setting. The spaces in " Team " must not reach the title, and the room
 * "unlisted" used below is missing here on purpose.
 */
const ROOMS = [
  { chat_room_hash: "team", type: "group", name: " Team ", avatar_url: "https://cdn.example/team.png" },
  { chat_room_hash: "grace", type: "dm", name: "Grace", avatar_url: "/room.png" },
  { chat_room_hash: "quiet", name: "Quiet", caller_muted_until: at(3600) },
  { chat_room_hash: "mentions", name: "Mentions", caller_notification_mode: "mentions" },
  { chat_room_hash: "none", name: "None", caller_notification_mode: "none" },
];

async function startChat(t: TestContext) {
  // The handler reads these fields on each request, so a test can change them halfway. The space
  // and the capital in the keyword must not prevent a match.
  const service = {
    rooms: ROOMS as object[],
    mode: 1,
    keywords: ["Launch "],
    isDown: false,
    roomsSent: Promise.resolve(),
  };
  const network = fakeNotifierNetwork(t, async ({ url }) => {
    if (service.isDown) throw new Error("net::ERR_CONNECTION_RESET");
    if (url.includes("/user/settings/notifications")) {
      return { result: { mode: service.mode, keywords: service.keywords.map((keyword) => ({ keyword })) } };
    }
    const offset = Number(new URL(url).searchParams.get("offset"));
    // The page is cut before the wait below, so an answer that is held back still contains the
    // rooms as they were when it was requested.
    const rooms = service.rooms.slice(offset, offset + 200);
    await service.roomsSent;
    return { rooms };
  });
  const presented: NotifierPresentation[] = [];
  const retracted: string[] = [];
  const ownership = { isOwner: true };
  const chat = new ChatNotifier(
    TARGET,
    async () => createAdaToken(),
    {
      isOwner: () => ownership.isOwner,
      present: (presentation) => void presented.push(presentation),
      retract: (prefix) => void retracted.push(prefix),
    },
    { info: () => {}, warn: () => {} },
  );
  // Runs after a failed test too, so the notifier does not outlive its test.
  t.after(() => chat.stop());
  let lastMessage = 0;
  const send = (room: string, message: object = {}) => {
    lastMessage += 1;
    // The hashes count up from m1 with each message sent, and fields passed by a test replace
    // these defaults.
    const base = { chat_message_hash: `m${lastMessage}`, kind: "text", author: AUTHOR, body: "Hello" };
    chat.handleFrame("messenger:message:new", { chat_room_hash: room, message: { ...base, ...message } });
  };
  return {
    ...network,
    chat,
    service,
    ownership,
    retracted,
    send,
    /** Sends a message and returns what was presented for it. */
    async receive(room: string, message?: object): Promise<NotifierPresentation | undefined> {
      send(room, message);
      await network.advance();
      // Empties the list as well, so the next call sees only what its own message caused.
      return presented.splice(0)[0];
    },
    takePresented: () => presented.splice(0),
  };
}

test("alerts by the user's settings, the room's settings, mentions and keywords", async (t) => {
  const { receive, service, chat } = await startChat(t);
  const mention = { mentioned_user_hashes: ["ada"] };
  const reply = { parent_message_hash: "m0" };
  const own = { author: { ...AUTHOR, user_hash: "ada" } };
  // The user's own messages stay silent unless an AI wrote them, or an app posted them and
  // mentions the user. Bold marks inside "Pre**launch**ing" are stripped before the keyword is
  // looked up, and the unknown mode 9 alerts like mode 1.
  const cases: [mode: number, room: string, message: object, isAlerted: boolean][] = [
    [1, "team", {}, true],
    [1, "unlisted", {}, true],
    [1, "team", { kind: "system" }, false],
    [1, "team", { deleted_at: at(0) }, false],
    [1, "team", own, false],
    [1, "team", { ...own, kind: "ai" }, true],
    [1, "team", { ...own, via_app: { name: "Reminders" } }, false],
    [1, "team", { ...own, ...mention, via_app: { name: "Reminders" } }, true],
    [1, "team", reply, false],
    [1, "team", { ...reply, ...mention }, true],
    [1, "team", { ...reply, broadcast_to_channel: true }, true],
    [1, "team", { ...reply, thread_notification_user_hashes: ["ada"] }, true],
    [1, "quiet", mention, false],
    [1, "none", mention, false],
    [1, "mentions", {}, false],
    [1, "mentions", mention, true],
    [2, "team", {}, false],
    [2, "team", mention, true],
    [2, "team", { body: "Pre**launch**ing" }, true],
    [2, "team", { attachments: [null, { name: "LAUNCH.pdf" }] }, true],
    [2, "team", { poll: { question: "Launch?" } }, true],
    [3, "team", mention, false],
    [9, "team", {}, true],
  ];
  for (const [mode, room, message, isAlerted] of cases) {
    service.mode = mode;
    // Makes the notifier take up the mode set just above instead of the one it read for the
    // previous case.
    chat.onAuthenticated();
    const presentation = await receive(room, message);
    assert.equal(presentation !== undefined, isAlerted, JSON.stringify([mode, room, message]));
  }
});

test("describes the message, and links to it", async (t) => {
  const { receive } = await startChat(t);
  const { icon, ...presentation } = (await receive("team", { body: `**${"a ".repeat(200)}**` }))!;
  // The 400 characters are cut to 180 including the ellipsis: 179 characters of text, ending in an
  // "a", and the "…".
  assert.deepEqual(presentation, {
    tag: "messenger:team:m1:ada",
    title: "Team · Grace Hopper",
    body: `${"a ".repeat(90).slice(0, 179).trim()}…`,
    redirectUrl: "https://acme.palvix.example/chats/team?messageId=m1",
  });
  assert.equal(icon, "https://cdn.example/team.png");

  // A direct conversation shows the sender's picture instead of the room's, and attachments
  // without a name still count as attachments.
  const direct = (await receive("grace", { body: "", attachments: [{}, {}] }))!;
  assert.deepEqual(
    [direct.title, direct.body, direct.icon],
    ["Grace Hopper", "Sent an attachment", "https://acme.palvix.example/grace.png"],
  );
  const reply = { parent_message_hash: "m1", broadcast_to_channel: true, agent: { name: "Scout" } };
  const { title, redirectUrl } = (await receive("unlisted", reply))!;
  assert.equal(title, "Scout");
  // The reply is the third message sent, hence m3. Both the message and the thread parameter name
  // its parent m1.
  assert.equal(redirectUrl, "https://acme.palvix.example/chats/unlisted?messageId=m1&threadId=m1&replyId=m3");
  const poll = (await receive("team", { body: null, poll: { question: "*Lunch*?" }, kind: "ai" }))!;
  assert.deepEqual([poll.title, poll.body], ["Team · Zorbel AI", "Poll: Lunch?"]);
});

test("considers each message once, and none that a page shows or that the user has read", async (t) => {
  const { receive, send, chat, advance, ownership, retracted, takePresented } = await startChat(t);
  assert.ok(await receive("team", { chat_message_hash: "same" }));
  assert.equal(await receive("team", { chat_message_hash: "same" }), undefined);

  // A message that arrives while a page is the owner counts as considered, so it stays silent
  // after the ownership returns.
  ownership.isOwner = false;
  assert.equal(await receive("team", { chat_message_hash: "shown" }), undefined);
  ownership.isOwner = true;
  assert.equal(await receive("team", { chat_message_hash: "shown" }), undefined);

  chat.onAuthenticated();
  // Both messages still wait when "ada" reads the room, which drops them. The read by "grace"
  // retracts nothing, so there is a single retraction, whose prefix fits the tags of that room.
  for (const reader of ["grace", "ada"]) {
    send("team", { body: `before ${reader} read it` });
    chat.handleFrame("messenger:room:read", { chat_room_hash: "team", user_hash: reader });
  }
  await advance();
  assert.deepEqual(takePresented(), []);
  assert.deepEqual(retracted, ["messenger:team:"]);
});

test("caches the rooms and the setting, and goes on with them while the service is down", async (t) => {
  const { receive, takePaths, advance, chat, service, ownership } = await startChat(t);
  // One room more than a page holds, so r200 can only be found with a second request.
  service.rooms = Array.from({ length: 201 }, (_, index) => ({ chat_room_hash: `r${index}`, name: "Room" }));
  const rooms = ["/messenger/rooms?limit=200&offset=0", "/messenger/rooms?limit=200&offset=200"];
  const setting = "/user/settings/notifications?expand=keywords";
  await receive("r200");
  assert.deepEqual(takePaths(), [...rooms, setting]);
  await receive("r0");
  await receive("unlisted");
  assert.deepEqual(takePaths(), []);

  // Two changes in a row lead to one reading of the rooms, 2000 ms later.
  chat.handleFrame("messenger:room:updated", {});
  chat.handleFrame("messenger:reconcile", {});
  await advance(1999);
  assert.deepEqual(takePaths(), []);
  await advance(1);
  assert.deepEqual(takePaths(), rooms);
  // With the 2000 ms before, over a minute has passed since the setting was read, but not since
  // the rooms were. So only the setting is requested again.
  await advance(58_001);
  assert.ok(await receive("r0"));
  assert.deepEqual(takePaths(), [setting]);
  // The rooms are now 58,001 + 2001 ms old, and a message for a room that is not among them has
  // them read again.
  await advance(2001);
  await receive("unlisted");
  assert.deepEqual(takePaths(), rooms);

  ownership.isOwner = false;
  // While a page is the owner, a changed room causes no request.
  chat.handleFrame("messenger:room:new", {});
  await advance(10_000);
  assert.deepEqual(takePaths(), []);
  ownership.isOwner = true;
  service.isDown = true;
  // The requests fail now, yet the room's name still comes from the cached list.
  assert.equal((await receive("r1"))?.title, "Room · Grace Hopper");
});

test("waits for the room settings that are being read, and for a change during that", async (t) => {
  const { receive, send, advance, chat, service, takePresented } = await startChat(t);
  await receive("team");
  // Starts from `ROOMS` each time, so muting one room lifts the mute of the other.
  const mute = (muted: string) => {
    service.rooms = ROOMS.map((room) =>
      room.chat_room_hash === muted ? { ...room, caller_muted_until: at(3600) } : room,
    );
    chat.handleFrame("messenger:room:updated", {});
  };
  // In the first pass the mute of "team" is in the answer being awaited. In the second it comes
  // after that answer was cut, so the messages must also wait for the reading that follows.
  for (const isChangedMeanwhile of [false, true]) {
    mute(isChangedMeanwhile ? "grace" : "team");
    const { promise, resolve } = Promise.withResolvers<void>();
    // Holds back the answer until `resolve`, so that the messages arrive while the rooms are being
    // read.
    service.roomsSent = promise;
    await advance(2000);
    if (isChangedMeanwhile) mute("team");
    for (const body of ["1", "2"]) send("team", { body });
    await advance();
    resolve();
    await advance();
    assert.deepEqual(takePresented(), []);
  }
});

test("counts each missed conversation once", async (t) => {
  const { receive, chat, service } = await startChat(t);
  const missed = { unread_count: 2, last_message_at: at(-10), last_message: { chat_message_hash: "last" } };
  const room = (name: string, changes: object) => ({ chat_room_hash: name, ...missed, ...changes });
  // Two rooms count: "counted", and "no hash", which needs no message hash. Of the others, "old"
  // lies one second before `since`, and the rest are already shown, read, undated, muted or
  // limited to mentions.
  service.rooms = [
    room("counted", {}),
    room("no hash", { last_message: null }),
    room("shown before", { last_message: { chat_message_hash: "shown" } }),
    room("read", { unread_count: 0 }),
    room("old", { last_message_at: at(-61) }),
    room("never", { last_message_at: null }),
    room("muted", { caller_muted_until: at(60) }),
    room("mentions", { caller_notification_mode: "mentions" }),
  ];
  await receive("shown before", { chat_message_hash: "shown" });
  const since = (ISSUED_AT - 60) * 1000;
  assert.equal(await chat.countMissedConversations(since), 2);
  assert.equal(await chat.countMissedConversations(since), 0);
  // Counting a conversation claims its last message, which therefore does not alert when it
  // arrives late.
  assert.equal(await receive("counted", { chat_message_hash: "last" }), undefined);
});
