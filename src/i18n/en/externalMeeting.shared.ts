export const externalMeeting = {
  failure: {
    captureTimeout:
      "Audio capture did not finish starting. Check Zorbel’s microphone and recording permissions in your system settings, then try again.",
    screenPermission: "Allow Screen Recording for Zorbel in System Settings, then quit and reopen Zorbel.",
    locked: "Unlock your computer, then try starting transcription again.",
    connection: "Zorbel couldn’t connect to the transcription service. Check your connection and try again.",
    systemPermission: "Zorbel needs permission to record system audio.",
    systemCapture: "System audio couldn’t be recorded. Try again.",
    microphonePermission: "Allow microphone access for Zorbel in your system settings, then try again.",
    noMicrophone: "No microphone is connected.",
    meetingEnded: "This meeting has ended.",
    meetingNotFound: "This meeting no longer exists.",
    notAttendee: "Only people in this meeting can transcribe it.",
    workspace: "Open a Zorbel workspace and sign in to a stable account, then try again.",
    capture: "Recording stopped unexpectedly. Try again.",
    unknown: "Transcription failed. Try again.",
    serverRejected:
      "Zorbel’s server rejected the transcription request{{status}}. Please try again or contact support.",
    microphoneBusy: "Another app is holding your microphone. Close it and try again.",
    microphoneBlockedWindows:
      "Windows blocks the microphone for desktop apps. Allow it in your privacy settings.",
  },
  defaultName: {
    generic: "Transcription · {{- timestamp}}",
    app: "{{- app}} call · {{- timestamp}}",
  },
} as const;
