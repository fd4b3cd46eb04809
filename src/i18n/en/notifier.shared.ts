export const notifier = {
  chat: {
    newMessage: "New message",
    sentMessage: "Sent a message",
    sentAttachment: "Sent an attachment",
    newPoll: "New poll",
    poll: "Poll: {{question}}",
  },
  catchUp: {
    chatsOne: "New messages in 1 chat",
    chatsOther: "New messages in {{count}} chats",
    one: "1 new notification",
    other: "{{count}} new notifications",
    body: "While you were away",
  },
} as const;
