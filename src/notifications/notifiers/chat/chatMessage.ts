import * as z from "zod/mini";
import { lenient, lenientFlag, lenientList } from "../lenientFields.ts";

const namedRecord = z.object({ name: lenient(z.string()) });

export const chatMessageSchema = z.object({
  chat_message_hash: z.string(),
  chat_room_hash: lenient(z.string()),
  /** "system" and "ai" are special, all others are ordinary messages. */
  kind: z.string(),
  author: z.object({
    user_hash: z.string(),
    first_name: lenient(z.string()),
    last_name: lenient(z.string()),
    username: lenient(z.string()),
    avatar_url: lenient(z.string()),
  }),
  body: lenient(z.string()),
  deleted_at: z.optional(z.unknown()),
  mentioned_user_hashes: lenientList(z.string()),
  /** Set for a reply in a thread. */
  parent_message_hash: lenient(z.string()),
  /** True for a reply that is also shown in the room itself. */
  broadcast_to_channel: lenientFlag(),
  /** The users who follow the thread. */
  thread_notification_user_hashes: lenientList(z.string()),
  poll: lenient(z.object({ question: lenient(z.string()) })),
  attachments: lenientList(namedRecord),
  /** The agent or application through which the author posted the message. */
  agent: lenient(namedRecord),
  via_app: lenient(namedRecord),
});
export type ChatMessage = z.output<typeof chatMessageSchema>;

const roomRecord = z.object({
  chat_room_hash: z.string(),
  type: lenient(z.string()),
  name: lenient(z.string()),
  avatar_url: lenient(z.string()),
  caller_muted_until: lenient(z.string()),
  caller_notification_mode: lenient(z.string()),
  unread_count: lenient(z.number()),
  last_message_at: lenient(z.string()),
  last_message: lenient(z.object({ chat_message_hash: lenient(z.string()) })),
});

/** A room, with the notification settings that the user made for it. */
export interface RoomPreferences {
  readonly roomHash: string;
  /** "dm" and "self" are conversations of one or two people. */
  readonly type: string;
  readonly name: string | undefined;
  readonly avatarUrl: string | undefined;
  readonly mutedUntil: string | undefined;
  readonly notificationMode: "all" | "mentions" | "none";
  readonly unreadCount: number;
  readonly lastMessageAt: string | undefined;
  readonly lastMessageHash: string | undefined;
}

export function parseRoomPreferences(record: unknown): RoomPreferences | undefined {
  const room = roomRecord.safeParse(record).data;
  if (!room) return undefined;
  const mode = room.caller_notification_mode;
  return {
    roomHash: room.chat_room_hash,
    type: room.type ?? "group",
    name: room.name,
    avatarUrl: room.avatar_url,
    mutedUntil: room.caller_muted_until,
    notificationMode: mode === "mentions" || mode === "none" ? mode : "all",
    unreadCount: room.unread_count ?? 0,
    lastMessageAt: room.last_message_at,
    lastMessageHash: room.last_message?.chat_message_hash,
  };
}

export function isRoomMuted({ mutedUntil }: Pick<RoomPreferences, "mutedUntil">): boolean {
  return mutedUntil !== undefined && Date.parse(mutedUntil) > Date.now();
}
