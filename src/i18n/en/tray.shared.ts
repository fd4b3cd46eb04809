/**
 * Supplies the text of the tray icon: its title, menu, tooltip and the balloon saying the app is
 * still running. The tooltips start with `appName`, so that value is needed for each of them
 * except `yourScreen`, which is a phrase that fits the `source` slot of `sharing`: "App — sharing
 * your screen". `unreadMention` picks its form from `count`, whereas `unreadMessage` gives no
 * number. Spaces inside a placeholder, as in `{{- appName }}`, do not change the name that is
 * looked up.
 */
export const tray = {
  title: {
    sharing: "Sharing · {{time}}",
  },
  menu: {
    show: "Show",
    hide: "Hide",
    recordClip: "Record a Clip",
    showSharingControls: "Show Sharing Controls",
    stopScreenSharing: "Stop Sharing",
    quit: "Quit",
    exit: "Exit",
    stopClip: "Stop and Save Clip",
    clipRecording: "Recording a Clip…",
    clipPaused: "Clip Paused",
    clipStarting: "Starting Clip…",
    clipSaving: "Saving Clip…",
    cancelClip: "Cancel Recording",
  },
  tooltip: {
    transcribing: "{{- appName}} — transcribing {{- label}}",
    noUnreadMessage: "{{- appName}}: no unread messages",
    remoteControlActive: "{{- appName}} — Zorbel AI is controlling this computer",
    unreadMention_one: "{{- appName}}: {{count}} unread notification",
    unreadMention_other: "{{- appName}}: {{count}} unread notifications",
    unreadMessage: "{{- appName}}: you have unread messages",
    sharing: "{{- appName}} — sharing {{- source}}",
    recordingClip: "{{- appName}} — recording a clip",
    yourScreen: "your screen",
  },
  balloon: {
    stillRunning: {
      title: "{{- appName}} is still running",
      content:
        "{{- appName }} keeps running in the notification area so you still get messages and calls. To exit, right-click its icon and choose Exit.",
    },
  },
} as const;
