/*
 * Builds what a chat notification says and the path it opens. The title names the room and the
 * sender, or the sender alone, and the body is the message as plain text or a description of what
 * was sent.
 */
import { t } from "../../../i18n/translate.shared.ts";
import { truncateByCodePoint } from "../../../lang/text.shared.ts";
import type { ChatMessage, RoomPreferences } from "./chatMessage.ts";
import { stripMarkdownForPreview } from "./markdownPreview.ts";

const BODY_PREVIEW_MAX = 180;
const TITLE_MAX = 200;
/**
 * 120 for the room, 3 for the separator and 77 for the sender add up to `TITLE_MAX`.
 */
const TITLE_ROOM_MAX = 120;
const TITLE_SENDER_MAX = 77;

const cut = (text: string, max: number) => truncateByCodePoint(text, max, "");

/**
 * Uses `||` throughout, so an empty name falls through to the next candidate just as a missing one
 * does.
 */
function getSender({ agent, via_app, kind, author }: ChatMessage): string {
  const fullName = `${author.first_name ?? ""} ${author.last_name ?? ""}`.trim();
  return (
    agent?.name ||
    via_app?.name ||
    (kind === "ai" && "Zorbel AI") ||
    fullName ||
    author.username ||
    t("notifier.chat.newMessage")
  );
}

function describeContent({ poll, attachments }: ChatMessage): string {
  if (poll) {
    // Stripping can leave nothing of a question, which then gets the text for a poll without one.
    const question = stripMarkdownForPreview(poll.question ?? "");
    return question ? t("notifier.chat.poll", { question }) : t("notifier.chat.newPoll");
  }
  return attachments.length > 0 ? t("notifier.chat.sentAttachment") : t("notifier.chat.sentMessage");
}

/** `room` is undefined for a room that the service did not list. */
export function buildMessengerNotificationCopy(
  message: ChatMessage,
  room: Pick<RoomPreferences, "type" | "name"> | undefined,
): { readonly title: string; readonly body: string } {
  const sender = getSender(message);
  // The title of a conversation is just the sender, so the room's name is dropped.
  const isConversation = room?.type === "dm" || room?.type === "self";
  const roomName = isConversation ? "" : (room?.name?.trim() ?? "");
  const body = stripMarkdownForPreview(message.body ?? "") || describeContent(message);
  return {
    title: roomName
      ? `${cut(roomName, TITLE_ROOM_MAX)} · ${cut(sender, TITLE_SENDER_MAX)}`
      : cut(sender, TITLE_MAX),
    body: truncateByCodePoint(body, BODY_PREVIEW_MAX, "…", { trimEnd: true }),
  };
}

/** Returns the path that opens the room at this message. */
export function buildWorkspaceChatPath(
  roomHash: string,
  message: { readonly messageHash?: string; readonly threadHash?: string; readonly replyHash?: string },
): string {
  const query = new URLSearchParams();
  if (message.messageHash) query.set("messageId", message.messageHash);
  if (message.threadHash) query.set("threadId", message.threadHash);
  if (message.replyHash) query.set("replyId", message.replyHash);
  // Encoding keeps a slash or question mark in the hash from changing the structure of the path.
  const path = `/chats/${encodeURIComponent(roomHash)}`;
  return query.size > 0 ? `${path}?${query}` : path;
}
