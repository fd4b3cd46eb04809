/**
 * Supplies the text on notification toasts and the notice shown when one can't be displayed.
 * `workspaceSubtitle` joins two values with a dash, so it needs both; the `blocked` subtitle has a
 * Mac and a Windows form because the settings app is named differently.
 */
export const notifications = {
  toastClose: "Close",
  toastReply: "Reply",
  toastReplyPlaceholder: "Type a reply",
  workspaceSubtitle: "{{workspace}} — {{subtitle}}",
  blocked: {
    title: "Zorbel couldn’t show a notification",
    subtitleMac: "Check that notifications are on for Zorbel in System Settings.",
    subtitleWindows: "Check that notifications are on for Zorbel in Windows Settings.",
    openSettings: "Open Settings",
  },
} as const;
