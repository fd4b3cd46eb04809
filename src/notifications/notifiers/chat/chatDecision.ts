import { type ChatMessage, isRoomMuted, type RoomPreferences } from "./chatMessage.ts";
import { stripMarkdownForPreview } from "./markdownPreview.ts";

/** The user's notification mode for the whole workspace. */
export const NOTIFICATION_MODE = { Always: 1, IncludeKeywords: 2, Never: 3 } as const;

export interface DecisionInput {
  readonly message: ChatMessage;
  /** Undefined for a room that the service did not list. */
  readonly room: Pick<RoomPreferences, "mutedUntil" | "notificationMode"> | undefined;
  /** Undefined until the user's setting could be read. */
  readonly mode: number | undefined;
  readonly keywords: readonly string[];
  readonly userHash: string;
}

/** Applies the same rules as the hosted page does while it is loaded. */
export function decideMessengerNotification(input: DecisionInput): { readonly notify: boolean } {
  return { notify: isForUser(input) && isWanted(input) };
}

function isForUser({ message, userHash }: DecisionInput): boolean {
  const { kind, deleted_at, author, mentioned_user_hashes: mentioned } = message;
  if (kind === "system" || (deleted_at !== undefined && deleted_at !== null)) return false;
  const isPostedForAuthor = (message.agent || message.via_app) && mentioned.includes(author.user_hash);
  if (author.user_hash === userHash && kind !== "ai" && !isPostedForAuthor) return false;
  return (
    message.parent_message_hash === undefined ||
    message.broadcast_to_channel ||
    mentioned.includes(userHash) ||
    message.thread_notification_user_hashes.includes(userHash)
  );
}

function isWanted({ message, room, mode, keywords, userHash }: DecisionInput): boolean {
  if (mode === NOTIFICATION_MODE.Never) return false;
  if (room && (isRoomMuted(room) || room.notificationMode === "none")) return false;
  if (message.mentioned_user_hashes.includes(userHash)) return true;
  if (room?.notificationMode === "mentions") return false;
  return mode !== NOTIFICATION_MODE.IncludeKeywords || matchesNotificationKeyword(message, keywords);
}

/** Ignores case. A keyword also matches inside a longer word. */
function matchesNotificationKeyword(
  { body, poll, attachments }: Pick<ChatMessage, "body" | "poll" | "attachments">,
  keywords: readonly string[],
): boolean {
  const wanted = keywords.map((keyword) => keyword.trim().toLowerCase()).filter(Boolean);
  if (wanted.length === 0) return false;
  const texts = [body, poll?.question, ...attachments.map(({ name }) => name)].map((text) =>
    stripMarkdownForPreview(text ?? "").toLowerCase(),
  );
  return wanted.some((keyword) => texts.some((text) => text.includes(keyword)));
}
