/*
 * Describes what travels over the WebSocket: a Frame pairs a type with untyped data, and a
 * ChatMessage, whose author is a Person, is carried inside that data. createPerson makes an author
 * from a name alone.
 */
import { createUser } from "../users.ts";

/** A message of the notifier's WebSocket, in either direction. */
export interface Frame {
  readonly type: string;
  readonly data: unknown;
}

export interface Person {
  readonly user_hash: string;
  readonly first_name: string;
  readonly last_name: string;
  readonly username: string;
  readonly avatar_url: string;
}

export interface ChatMessage {
  readonly chat_message_hash: string;
  readonly chat_room_hash: string;
  readonly kind: "user" | "system" | "ai";
  readonly author: Person;
  readonly body: string;
  readonly created_at: string;
  readonly deleted_at?: string;
  readonly mentioned_user_hashes?: readonly string[];
  /** Who follows the thread that the message replies in. */
  readonly thread_notification_user_hashes?: readonly string[];
  /** Makes the message a reply in that message's thread. */
  readonly parent_message_hash?: string;
  readonly broadcast_to_channel?: boolean;
  readonly poll?: { readonly question: string };
  readonly attachments?: readonly { readonly name: string }[];
  readonly agent?: { readonly name: string };
  readonly via_app?: { readonly name: string };
}

/**
 * The hash comes from createUser, so passing a member's own name gives an author that
 * Member.receiveMessage takes for that member, which resets the room's unread count instead of
 * raising it.
 */
export function createPerson(name: string): Person {
  const { userHash, email } = createUser(0, name);
  // "Ines Okafor" gives "Ines" and "Okafor". A single word leaves the last name empty, and further
  // words all go into the last name.
  const [firstName = "", ...others] = name.split(" ");
  return {
    user_hash: userHash,
    first_name: firstName,
    last_name: others.join(" "),
    username: email.split("@")[0]!,
    avatar_url: `/assets/people/${userHash}.png`,
  };
}
