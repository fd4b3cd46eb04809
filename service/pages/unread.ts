import type { Mail, Room, WorkspaceContents } from "../sampleContent.ts";
import { post } from "./serviceApi.ts";

/** Marks a mail or a chat room as read: here at once, and in the service. */
export function markRead(entry: Mail | Room, path: string): void {
  if (!entry.unread) return;
  if ("subject" in entry) entry.unread = false;
  else entry.unread = 0;
  void post("read", { path });
}

export const countUnread = ({ inbox, rooms }: WorkspaceContents) => ({
  inbox: inbox.filter((mail) => mail.unread).length,
  chats: rooms.reduce((sum, room) => sum + room.unread, 0),
});
