/**
 * Holds the English wording of the app's dialogs as nested objects, where the path to a string is
 * its lookup key, as in `dialog.disconnectAccount.message`. Callers pass values for the `{{…}}`
 * placeholders, so renaming a key or placeholder here must be matched there. A `_one`/`_other`
 * pair is looked up without its suffix: `clipRecovery.message` with count 1 gives the singular
 * text, and count 0 gives "0 clip recordings weren’t saved". Under `meetingDisruption`, the six
 * leave actions (`quit` to `reload`) name button labels in `unsavedWork` but whole message groups
 * in `meeting`, so an added action needs both shapes. Each `additionalDetail` says "also", so it
 * reads properly only after another warning.
 */
export const dialog = {
  openExternalNavigation: {
    message: "Open {{- host}} in your browser?",
    detail: "This page tried to open an outside link without a click.",
    open: "Open in Browser",
    cancel: "Cancel",
  },
  pageDialogs: {
    suppress: "Don’t let this page open more dialogs",
  },
  workspaceUnresponsive: {
    message: "{{workspace}} isn’t responding",
    detail:
      "You can wait for it to respond, or reload it. Reloading discards anything on the page that hasn’t been saved, and may reload this workspace’s other tabs too.",
    detailLiveMedia:
      "It has a call or recording in progress. Reloading ends it and discards anything on the page that hasn’t been saved, and may reload this workspace’s other tabs too.",
    wait: "Wait",
    reload: "Reload",
  },
  rootRendererCrashLoop: {
    title: "Zorbel Needs to Restart",
    message: "Zorbel’s app shell stopped responding repeatedly.",
    detail: "Your workspace data is stored separately. Restart Zorbel to restore the window.",
    restart: "Restart Zorbel",
    quit: "Quit",
    exit: "Exit",
  },
  gpuRecovery: {
    title: "Graphics Recovery",
    message: "Restart Zorbel to recover graphics",
    detail:
      "The graphics process crashed repeatedly during your call. Restarting switches Zorbel to software rendering so the window keeps drawing reliably.",
    detailWithoutCall:
      "The graphics process crashed repeatedly. Restarting switches Zorbel to software rendering so the window keeps drawing reliably. Finish anything you’re typing first; your workspaces reopen after the restart.",
    restart: "Restart",
    later: "Later",
  },
  manualRestart: {
    title: "Restart Zorbel",
    message: "Quit Zorbel and open it again",
    detail: "Zorbel can’t restart itself. It may have been moved while it was open.",
    detailCommandLost:
      "Zorbel can’t restart itself. It may have been moved while it was open. Reopen it, then try again.",
    detailMas: "macOS doesn’t let apps from the App Store restart themselves.",
  },
  errorReportingRestart: {
    title: "Restart Zorbel?",
    message: "Restart to finish enabling crash and error reports.",
    detail: "Restart Zorbel so crashes of the app itself are reported.",
    restartNow: "Restart now",
    later: "Later",
  },
  about: {
    version: "Version {{- version}}",
    released: "Released {{- date}}",
  },
  clearCache: {
    announcement: "Force Reload",
    message: "Clears the workspace cache and reloads. Stay signed in?",
    keepLoginData: "Stay signed in",
    deleteLoginData: "Sign out and reload",
    cancel: "Cancel",
  },
  resetAppData: {
    title: "Reset App Data",
    message: "Signs out all workspaces on this computer and resets app settings. This can’t be undone.",
    yes: "Reset",
    cancel: "Cancel",
  },
  fatalError: {
    title: "{{appName}} Needs to Close",
    message: "An unexpected error occurred.",
    detail: "Reopen Zorbel to continue.",
    close: "Close",
  },
  signOutAll: {
    title: "Sign Out of All Accounts",
    message: "Sign out of every Zorbel account on this computer?",
    detail: "Removes all workspaces from the sidebar. Sign in again to restore them.",
    confirm: "Sign out",
    cancel: "Cancel",
  },
  disconnectAccount: {
    title: "Disconnect Account",
    message: "Disconnect {{- email}}?",
    detail: "Removes this account’s workspaces from the sidebar. Sign in again to restore them.",
    confirm: "Disconnect",
    cancel: "Cancel",
  },
  update: {
    announcement: "A New Update Is Available",
    currentVersion: "Current version",
    newVersion: "New version",
    install: "Install update",
    remindLater: "Remind me later",
    skip: "Skip this version",
    skipHint: "Skipped versions aren’t offered again. You can still install them from Check for Updates.",
    downloadingTitle: "Downloading Update",
    downloading: "Downloading Zorbel {{- version}}… {{progress}}%",
    downloadingHint: "Zorbel will ask you to restart when the update is ready.",
    hide: "Hide",
    cancelDownload: "Cancel Download",
  },
  transcribeError: {
    title: "Transcription Failed",
    message: "Zorbel couldn’t start transcribing.",
    tryAgain: "Try again",
  },
  transcribeInterrupted: {
    title: "Transcription Stopped",
    message: "Zorbel stopped transcribing because it lost permission to record audio.",
  },
  transcribeResumeFailed: {
    title: "Couldn’t Resume Transcription",
    tryAgain: "Try again",
  },
  upToDate: {
    title: "Up to Date",
    message: "You are using the latest version.",
  },
  updateCheckError: {
    title: "Couldn’t Check for Updates",
    message: "An error occurred while looking for updates.",
  },
  updateDownloadError: {
    title: "Couldn’t Download the Update",
    message: "The update couldn’t be downloaded or prepared. Try again later.",
  },
  clipRecovery: {
    title: "Unsaved Clips",
    message_one: "A clip recording wasn’t saved",
    message_other: "{{count}} clip recordings weren’t saved",
    detail_one:
      "Zorbel closed before saving it. Recover opens its workspace and saves it there; Discard deletes it.",
    detail_other:
      "Zorbel closed before saving them. Recover opens each one's workspace and saves it there; Discard deletes them.",
    recover: "Recover",
    later: "Not Now",
    discard: "Discard",
  },
  arm64Build: {
    title: "Zorbel for ARM",
    message: "Get the version of Zorbel built for this PC",
    detail:
      "This PC has an ARM processor, and the Zorbel you have installed is running in emulation. The ARM version is faster and uses less battery. Download it and run the installer to switch; your sign-ins and settings stay.",
    download: "Download",
    notNow: "Not Now",
  },
  updateReady: {
    title: "Update Ready",
    message: "Zorbel {{- version}} is ready to install.",
    detail: "Restart now to finish updating, or it will install the next time you quit Zorbel.",
    detailWindows:
      "Restart now to finish updating, or it will install when you exit Zorbel from its icon in the notification area.",
    restartNow: "Restart Now",
    later: "Later",
  },
  openingExternalProtocol: {
    title: "Link with Custom Protocol",
    message: "{{- protocol }} link requires an external application.",
    detail: "The requested link is {{- url}}. Do you want to continue?",
    dontAskAgain: "Always open these types of links in the associated app",
    yes: "Yes",
    no: "No",
  },
  mediaPermission: {
    title: "Media Permission Required",
    message: "{{- permissionType}} access is currently disabled in your system settings.",
    detail:
      "In System Settings → Privacy & Security → {{- permissionType}}, turn on {{- appName}}, then try again.",
    openSettings: "Open Settings",
    cancel: "Cancel",
    microphone: "Microphone",
    camera: "Camera",
    restricted:
      "Your organization or device policy restricts access. Contact your administrator to allow Zorbel to use this device.",
    detailWindows: "Open Windows privacy settings and allow access for desktop apps, then try again.",
  },
  accessibilityPermission: {
    title: "Computer Control",
    message: "{{appName}} needs Accessibility permission to control your mouse and keyboard.",
    detail:
      "In System Settings → Privacy & Security → Accessibility, enable “{{appName}}”, then choose Try again. If it is still refused, restart {{appName}}.",
    detailDeviceControl:
      "In System Settings → Privacy & Security → Device Control and Data Access, enable “{{appName}}”, then choose Try again. If it is still refused, restart {{appName}}.",
  },
  computerControlAccess: {
    title: "Allow Zorbel AI to Control This Mac?",
    titleComputer: "Allow Zorbel AI to Control This Computer?",
    message: "Zorbel AI will be able to see your screen and use your mouse and keyboard when you ask it to.",
    detail:
      "A bar shows while it is in control, and its Stop button or {{shortcut}} stops it at once. You can turn this off any time from the ⋯ menu.",
    allow: "Allow",
  },
  screenRecordingPermission: {
    title: "Screen Recording",
    message: "{{appName}} needs Screen Recording permission to share your screen.",
    detail:
      "Open Privacy & Security → Screen Recording (Screen & System Audio Recording on newer macOS). If {{appName}} is missing, add it with +. If it is already enabled but capture fails, remove it with − and add the current app from Applications again with +. Then restart {{appName}}.",
    toggleEnabled: "I already enabled {{appName}} in System Settings",
    staleMessage: "Remove {{appName}} from Screen Recording, then add it again.",
    staleDetail:
      "macOS still denies access after you enabled the toggle. An older app signature may own the saved permission. Remove {{appName}} with −, add the current copy from Applications with +, then restart {{appName}}.",
  },
  externalMeetingSettings: {
    title: "Transcribe Settings",
    description: "Zorbel can notice when a meeting starts and offer to transcribe it.",
    detectionUnavailable:
      "Automatic meeting detection is unavailable. A system policy or security tool may be blocking it; use Transcribe manually.",
    toggleLabel: "Notify me when a meeting starts",
    toggleHint: "From your calendar, and when a meeting app uses your microphone.",
    calendarToggleLabel: "Notify me when a calendar meeting starts",
    calendarToggleHint: "One minute before events in your connected calendars.",
    linkOnlyLabel: "Only for events with a meeting link",
    linkOnlyHint: "Off: any event with other attendees counts.",
    unknownAppsLabel: "Also notice apps not in the list",
    unknownAppsHint: "Any app that uses your microphone, not just meeting apps.",
    appsLabel: "Apps",
    appsDescription: "Turn off the ones you never want a nudge for.",
    close: "Done",
  },
  permissionRecovery: {
    openSettings: "Open Settings",
    tryAgain: "Try again",
    restart: "Restart {{- appName}}",
    cancel: "Cancel",
  },
  signOutFailed: {
    title: "Sign-Out Did Not Complete",
    message:
      "Couldn’t sign out. Check that Zorbel can save files on this device and try again. Accounts are unchanged.",
  },
  workspaceSignInFailed: {
    title: "Sign-In Did Not Complete",
    message: "Zorbel could not finish signing in with that provider. Please try again.",
  },
  remoteSignOutIncomplete: {
    title: "Signed Out on This Computer",
    pending: "Signed out here. Zorbel will keep trying to end the server session while you’re online.",
    "credential-rejected":
      "Signed out here, but the server session is still active. End it from account settings on another device.",
  },
  meetingDisruption: {
    unsavedWork: {
      title: "Unsaved Work",
      message: "Leave and lose unsaved work?",
      detail: "A workspace has unsaved changes or activity in progress. Stay to finish or save your work.",
      additionalDetail: "Unsaved changes in your workspaces may also be lost.",
      quit: "Quit and discard",
      exit: "Exit and discard",
      restart: "Restart and discard",
      navigate: "Leave page and discard",
      closeTab: "Close and discard",
      reload: "Reload and discard",
      stay: "Cancel",
    },
    unverifiedWork: {
      title: "Check Your Work Before Leaving",
      message: "Leave without checking for unsaved work?",
      detail:
        "Zorbel could not confirm that every affected page has saved its work. Continuing may discard changes.",
    },
    meeting: {
      title: "You Are in a Meeting",
      stay: "Stay in the meeting",
      quit: {
        message: "Quit Zorbel and leave the meeting?",
        detail: "You are still in a meeting. Quitting disconnects you from it.",
        confirm: "Quit and leave",
      },
      exit: {
        message: "Exit Zorbel and leave the meeting?",
        detail: "You are still in a meeting. Exiting disconnects you from it.",
        confirm: "Exit and leave",
      },
      restart: {
        message: "Restart Zorbel and leave the meeting?",
        detail: "Restarting disconnects you from the meeting.",
        confirm: "Restart and leave",
      },
      navigate: {
        message: "Leave this page and the meeting?",
        detail: "Opening another page here disconnects you from the meeting.",
        confirm: "Leave page",
      },
      closeTab: {
        message: "Close this tab and leave the meeting?",
        detail: "The meeting is running in this tab. Closing it disconnects you.",
        confirm: "Close and leave",
      },
      reload: {
        message: "Reload this tab and rejoin the meeting?",
        detail: "Reloading disconnects and rejoins this meeting.",
        confirm: "Reload",
      },
    },
    unsavedClip: {
      title: "Your Clip Has Not Been Saved",
      message: "Leave and lose the unsaved clip?",
      detail: "This clip hasn’t saved. Leaving discards it. Stay to finish saving or retry the upload.",
      confirm: "Discard and leave",
      stay: "Keep the clip",
    },
    transcription: {
      title: "Transcription Is Running",
      message: "Stop transcribing and leave?",
      detail: "Leaving stops the transcript. Everything transcribed so far stays on the meeting.",
      confirm: "Stop and leave",
      stay: "Keep transcribing",
    },
    capture: {
      title: "You Are Recording",
      message: "Stop recording and leave?",
      detail: "Leaving stops your camera, microphone or screen capture, and any clip being recorded.",
      confirm: "Stop and leave",
      stay: "Keep recording",
    },
    screenShare: {
      title: "You Are Sharing Your Screen",
      message: "Stop sharing and leave?",
      detail: "Leaving stops screen capture and discards any unfinished clip.",
      confirm: "Stop and leave",
      stay: "Keep sharing",
    },
    download: {
      title: "A Download Is Running",
      message: "Stop downloading and leave?",
      detail: "Leaving cancels any download that hasn’t finished. You would have to start it again.",
      additionalDetail: "Any download that hasn’t finished will also be cancelled.",
      confirm: "Stop and leave",
      stay: "Keep downloading",
    },
  },
  launchAtLoginStatus: {
    title: "Launch at Login Needs Attention",
    ok: "OK",
    requiresApproval: {
      message: "Allow Zorbel in System Settings to launch it when you sign in.",
      detail: "Allow Zorbel in System Settings → General → Login Items. Launch at login stays enabled.",
    },
    notFound: {
      message: "Zorbel could not add itself to your login items.",
      detail: "Turn Launch at login off and on. If it fails, check System Settings → General → Login Items.",
    },
  },
  updateCheckPending: {
    title: "Still Checking for Updates",
    message:
      "The update server is taking longer than expected. Zorbel is still checking and will show the result when it arrives.",
  },
  savedDataWriteFailed: {
    title: "Zorbel Can’t Save Changes",
    message: "Your recent tab and settings changes aren’t being saved.",
    detail:
      "Free disk space or close any program that’s using your Zorbel profile, then restart Zorbel.\n\nProfile folder: {{- path}}",
  },
} as const;
