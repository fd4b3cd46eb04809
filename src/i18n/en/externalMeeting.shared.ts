/**
 * Words the outcome of transcribing a meeting: `failure` has one message per cause, each telling
 * the user what happened or what to do next, and `defaultName` builds a title for the result. In
 * `serverRejected`, `{{status}}` touches the word before it and the full stop after it, so its
 * value must bring its own leading space: " (503)" reads "request (503).", while an empty value
 * leaves a clean sentence. The two title patterns differ in their needs, since `generic` takes
 * only `timestamp` and `app` also takes an app name, as in "Notes call · 10:30".
 */
export const externalMeeting = {
  failure: {
    serverRejected:
      "Zorbel’s server rejected the transcription request{{status}}. Please try again or contact support.",
    captureTimeout:
      "Audio capture did not finish starting. Check Zorbel’s microphone and recording permissions in your system settings, then try again.",
    screenPermission: "Allow Screen Recording for Zorbel in System Settings, then quit and reopen Zorbel.",
    locked: "Unlock your computer, then try starting transcription again.",
    meetingEnded: "This meeting has ended in Zorbel, so it can’t be transcribed any more.",
    meetingNotFound: "This meeting no longer exists in Zorbel.",
    notAttendee: "Only the meeting’s attendees can transcribe it. Ask its organizer to add you.",
    workspace: "Open a Zorbel workspace and sign in to a stable account, then try again.",
    connection: "Zorbel couldn’t connect to the transcription service. Check your connection and try again.",
    systemPermission:
      "Open System Settings → Privacy & Security → Screen Recording, Screen & System Audio Recording, or System Audio Recording Only (depending on your macOS version) and enable Zorbel. If Zorbel is already enabled but recording fails, remove it with −, add the current Zorbel app from Applications with +, then reopen Zorbel. Also check that an audio output device is connected.",
    systemCapture: "Zorbel could not capture system audio. Check your audio output and try again.",
    microphonePermission: "Allow microphone access for Zorbel in your system settings, then try again.",
    noMicrophone:
      "Zorbel couldn’t find a microphone. Connect one, or check your sound input settings, then try again.",
    microphoneBlockedWindows:
      "Windows did not let Zorbel open the microphone. In Settings → Privacy & security → Microphone, turn on “Let desktop apps access your microphone”, then try again. If it is already on, close other apps using the microphone.",
    microphoneBusy:
      "Zorbel could not start the microphone. Close other apps using it, check its connection, or choose another microphone.",
    capture: "Zorbel could no longer capture audio reliably. Check your microphone and try again.",
    unknown: "Zorbel couldn’t complete the transcription request. Please try again.",
  },
  defaultName: {
    generic: "Transcription · {{- timestamp}}",
    app: "{{- app}} call · {{- timestamp}}",
  },
} as const;
