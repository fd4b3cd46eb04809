/*
 * Builds the contents of a workspace's page by laying the member's live state over the sample
 * content for that workspace. Meetings and clips come from the authority by workspace label, while
 * calls, mails and chat messages come from the member. The result is a new object on each call,
 * with times already formatted as text.
 */
import type { Authority } from "../authority/authority.ts";
import { OTHER_SPEAKER } from "../meetings/meetings.ts";
import type { Member } from "../notifier/member.ts";
import { getSampleContents, type WorkspaceContents } from "../sampleContent.ts";

/**
 * Only the last 50 lines of each meeting are sent, which bounds the size of the page's data.
 */
const SHOWN_LINES = 50;

/**
 * The time zone is that of the service's process, not that of the browser.
 */
const formatTime = (date: string) =>
  new Date(date).toLocaleTimeString("en-GB", { hour: "numeric", minute: "2-digit" });

/** Returns what a workspace's page shows a member: the sample content, and what the member has received since. */
export function getMemberContents({ meetings, clips }: Authority, member: Member): WorkspaceContents {
  const { workspace, user, rooms, messages, items, calls } = member;
  const sample = getSampleContents(workspace, user.name);
  // Read state is matched by path: an unread item that redirects to "/inbox/7" marks the mail with
  // id "7" as unread. Items without a desktop notification add undefined, which equals no path.
  const unread = new Set(
    items.filter((item) => !item.is_read).map((item) => item.desktop_notification?.redirect_url),
  );
  // Items made from the "sample" template do not become mails here, but they do count in the
  // unread set above, so they can mark a sample mail as unread.
  const received = items.flatMap(({ notification_id, created_at, template, desktop_notification: text }) => {
    if (template === "sample" || !text) return [];
    const time = formatTime(created_at);
    return { id: String(notification_id), from: "Palvix", subject: text.title, time, text: [text.body] };
  });
  // The sample is spread first so that the keys below replace its own. Received mails are reversed
  // and placed before the sample ones, so the last item in the list comes first.
  return {
    ...sample,
    meetings: meetings.list(workspace.label).map(({ meeting_hash: hash, name, status, lines }) => ({
      hash,
      name,
      status,
      lines: lines.slice(-SHOWN_LINES).map(({ speaker_name, text }) => ({
        speaker: speaker_name === OTHER_SPEAKER ? "Other speakers" : speaker_name,
        text,
      })),
    })),
    clips: clips
      .list(workspace.label)
      .map(({ id, by, recordedAt, durationMs }) => ({ id, by, recordedAt, durationMs })),
    callers: Object.fromEntries(
      calls.all.map(({ meeting_hash, user: caller }) => [
        meeting_hash,
        `${caller.first_name} ${caller.last_name}`,
      ]),
    ),
    inbox: [...received.toReversed(), ...sample.inbox].map((mail) => ({
      ...mail,
      unread: unread.has(`/inbox/${mail.id}`),
    })),
    rooms: rooms.map(({ chat_room_hash: id, name, unread_count }) => {
      // A room without a counterpart in the sample gets an empty topic and shows only the messages
      // that the member holds for it.
      const sampleRoom = sample.rooms.find((room) => room.id === id);
      const sent = messages
        .filter(({ chat_room_hash }) => chat_room_hash === id)
        .map(({ author, created_at, body }) => ({
          from: `${author.first_name} ${author.last_name}`,
          time: formatTime(created_at),
          text: body,
        }));
      return {
        id,
        name,
        topic: sampleRoom?.topic ?? "",
        unread: unread_count,
        messages: [...(sampleRoom?.messages ?? []), ...sent],
      };
    }),
  };
}
