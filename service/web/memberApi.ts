/*
 * Answers the requests that a workspace's page makes for its member, whom the session cookie
 * identifies. Writes pass through one wrapper that identifies the member, validates the JSON body,
 * runs a synchronous action and replies with an empty success object. The response therefore
 * carries no result of the action; frames for the member travel over the page socket, which
 * subscribes to the same member object.
 */
import * as z from "zod/mini";
import type { Authority, Endpoint } from "../authority/authority.ts";
import { createSuccess, parseJsonBody, Refusal } from "../authority/refusal.ts";
import { createPerson, type Frame } from "../notifier/frames.ts";
import type { Member } from "../notifier/member.ts";
import type { SocketEndpoint } from "../webSockets.ts";
import { getMemberContents } from "./memberContents.ts";
import { identifyVisitor } from "./visitor.ts";

/* What the workspace's page asks of the service after it has loaded. Its session cookie names the member. */

const post =
  <Body>(
    schema: z.ZodMiniType<Body>,
    act: (member: Member, body: Body, authority: Authority) => void,
  ): Endpoint =>
  async (authority, request, host) => {
    // Identification comes before the body is read, so a request without a valid session is
    // refused whatever it contains.
    const member = await identifyVisitor(authority, request, host);
    act(member, await parseJsonBody(schema, request), authority);
    return createSuccess({});
  };

/** Events that the playground can send to a member, as if someone else had caused them. */
const EVENTS = {
  message: (member: Member) => member.receiveMessage("Do you have a minute?"),
  mention: (member: Member) =>
    member.receiveMessage(`${member.user.name}, which of the two do you prefer?`, {
      mentioned_user_hashes: [member.user.userHash],
    }),
  notification: (member: Member) => member.notify("Your document was approved"),
  voice: ({ calls }: Member) => calls.ring(),
  video: ({ calls }: Member) => calls.ring({ kind: "video" }),
  invitation: ({ calls }: Member) => calls.invite(),
  "hang-up": ({ calls }: Member) => calls.cancel(),
  // The minute counts from the moment the event fires. With a delay of 30 seconds, the meeting is
  // set for 90 seconds after the request.
  calendar: ({ workspace }: Member, { meetings }: Authority) =>
    meetings.schedule(workspace.label, Date.now() + 60_000),
};
type MemberEvent = keyof typeof EVENTS;

/**
 * The permitted names are the keys of EVENTS, so a new entry there is accepted without a change
 * here. A strict object refuses unknown keys, and the delay must be a whole number from 0 to 60.
 */
const eventSchema = z.strictObject({
  event: z.enum(Object.keys(EVENTS) as MemberEvent[]),
  label: z.string(),
  delaySeconds: z.int().check(z.minimum(0), z.maximum(60)),
});

export const MEMBER_API: Readonly<Record<string, Endpoint>> = {
  "GET /api/v1/web/contents": async (authority, request, host) =>
    createSuccess(getMemberContents(authority, await identifyVisitor(authority, request, host))),
  /** The path of a mail or a chat room. */
  "POST /api/v1/web/read": post(z.strictObject({ path: z.string() }), (member, { path }) => {
    // "/chats/abc" splits into "", "chats" and "abc", so the id is the third part.
    const [, , id = ""] = path.split("/");
    if (path.startsWith("/chats/")) return member.readRoom(id);
    // A mail is found by its whole path, as its notification stores it. A path that matches no
    // item changes nothing, and the page still gets a success.
    const item = member.items.find(({ desktop_notification }) => desktop_notification?.redirect_url === path);
    if (item) member.readItem(item.notification_id);
  }),
  "POST /api/v1/web/message": post(
    z.strictObject({ room: z.string(), text: z.string() }),
    (member, { room, text }) => {
      member.receiveMessage(text, { chat_room_hash: room, author: createPerson(member.user.name) });
    },
  ),
  "POST /api/v1/web/answer": post(
    z.strictObject({ meeting_hash: z.string(), outcome: z.enum(["accepted", "declined"]) }),
    ({ calls }, { meeting_hash, outcome }) => {
      // If no ringing call has this hash, nothing is answered and the request still succeeds.
      const call = calls.findRinging(meeting_hash);
      if (call) calls.answer(call, outcome, "web");
    },
  ),
  "POST /api/v1/web/event": post(eventSchema, ({ user }, { event, label, delaySeconds }, authority) => {
    // The label may name another of the user's workspaces than the one whose page sent the
    // request, so the search covers all memberships listed for the user.
    const recipient = authority.members
      .list(user.userHash)
      .find(({ workspace }) => workspace.label === label);
    if (!recipient) throw new Refusal(404, "NOT_FOUND", "The user is no member of that workspace");
    // The response does not wait for the event. The timer is unreferenced, so a pending event does
    // not keep the process running.
    setTimeout(() => EVENTS[event](recipient, authority), delaySeconds * 1000).unref();
  }),
};

/** Sends the member's frames to the workspace's page, in the form in which the notifier sends them. */
export const createPageSocket = (authority: Authority): SocketEndpoint => ({
  protocol: "palvix-page-v1",
  async accept(request, host) {
    // Identifying the visitor here, before the returned function gets an open socket, lets a
    // refusal still be sent as an HTTP response.
    const member = await identifyVisitor(authority, request, host);
    return (socket) => {
      const send = (frame: Frame) => socket.send(JSON.stringify(frame));
      const ringing = member.calls.ringingFrame;
      // A page that connects while a call is ringing has missed the frame that announced it, so
      // the current one is sent first.
      if (ringing) send(ringing);
      // The function that subscribe returns becomes the close listener, which ties the
      // subscription to the life of the socket.
      socket.once("close", member.subscribe(send));
    };
  },
});
