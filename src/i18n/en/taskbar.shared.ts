/**
 * Supplies the unread status texts; only `unreadMention` depends on `count`, so 1 gives "1 unread
 * notification" and 4 gives "4 unread notifications", while unread messages are announced without
 * a number.
 */
export const taskbar = {
  unreadMessage: "Unread messages",
  unreadMention_one: "{{count}} unread notification",
  unreadMention_other: "{{count}} unread notifications",
  noUnreadMessage: "No unread messages",
} as const;
