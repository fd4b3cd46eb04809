import type { Member } from "../notifier/member.ts";
import { getWorkspaceContents, type WorkspaceContents } from "../sampleContent.ts";

const formatTime = (date: string) =>
  new Date(date).toLocaleTimeString("en-GB", { hour: "numeric", minute: "2-digit" });

/** Returns what a workspace's page shows a member: the sample content, and what the member has received since. */
export function getMemberContents({ workspace, user, rooms, messages, items }: Member): WorkspaceContents {
  const sample = getWorkspaceContents(workspace, user.name);
  const unread = new Set(
    items.filter((item) => !item.is_read).map((item) => item.desktop_notification?.redirect_url),
  );
  const received = items.flatMap(({ notification_id, created_at, template, desktop_notification: text }) => {
    if (template === "sample" || !text) return [];
    const time = formatTime(created_at);
    return { id: String(notification_id), from: "Palvix", subject: text.title, time, text: [text.body] };
  });
  return {
    ...sample,
    inbox: [...received.toReversed(), ...sample.inbox].map((mail) => ({
      ...mail,
      unread: unread.has(`/inbox/${mail.id}`),
    })),
    rooms: rooms.map(({ chat_room_hash: id, name, unread_count }) => {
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
