import type { WorkspaceContents } from "../sampleContent.ts";

const STORAGE_KEY = "read";

const readIds = () => new Set<string>(JSON.parse(localStorage.getItem(STORAGE_KEY) ?? "[]"));

/** Mails and rooms share one list of read ids, kept in the workspace's `localStorage`. */
export function markRead(id: string): void {
  localStorage.setItem(STORAGE_KEY, JSON.stringify([...readIds().add(id)]));
}

export const isRead = (id: string) => readIds().has(id);

export function countUnread({ inbox, rooms }: WorkspaceContents): { inbox: number; chats: number } {
  const read = readIds();
  return {
    inbox: inbox.filter((mail) => mail.unread && !read.has(mail.id)).length,
    chats: rooms.reduce((sum, room) => sum + (read.has(`room:${room.id}`) ? 0 : room.unread), 0),
  };
}

/** Calls the listener when another tab of this workspace marks something as read. */
export function onReadElsewhere(listener: () => void): void {
  window.addEventListener("storage", ({ key }) => {
    if (key === STORAGE_KEY) listener();
  });
}
