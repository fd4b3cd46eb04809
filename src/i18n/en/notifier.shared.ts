/**
 * Supplies fallback and summary text for chat notifications. The `catchUp` pairs are looked up as
 * `chats` and `notifications` with a `count`: 1 picks the text with its fixed "1", and 3 gives
 * "New messages in 3 chats".
 */
export const notifier = {
  chat: {
    newMessage: "New message",
    sentMessage: "Sent a message",
    sentAttachment: "Sent an attachment",
    newPoll: "New poll",
    poll: "Poll: {{question}}",
  },
  catchUp: {
    chats_one: "New messages in 1 chat",
    chats_other: "New messages in {{count}} chats",
    notifications_one: "1 new notification",
    notifications_other: "{{count}} new notifications",
    body: "While you were away",
  },
} as const;
