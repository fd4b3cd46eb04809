/**
 * Words what can stop or interrupt start-up, from a refused launch or a failed profile to the
 * offer to move the app to Applications on a Mac. The groups differ in what the user can still do:
 * `unsafeLaunch` and `failed` carry only a title and explanations and offer no button text, while
 * `savedDataUnreadable` and `macInstall.failed` let the user continue. In
 * `savedDataUnreadable.detail`, the blank line made by `\n\n` sets the folder apart, and `path`
 * must be passed for the user to find it. Within `macInstall`, the nested groups replace the
 * message and detail but have no title of their own.
 */
export const startup = {
  unsafeLaunch: {
    title: "Zorbel Could Not Start Securely",
    appImageSandbox:
      "This Linux system blocked the browser-engine sandbox that the portable AppImage requires. Install the Zorbel .deb package instead; it configures the required Ubuntu AppArmor profile. Zorbel will not disable its browser sandbox.",
    launchOverride:
      "Zorbel detected an unsafe launch override of its runtime or browser engine and closed before loading your account. Remove custom launch flags or environment overrides, then try again.",
  },
  failed: {
    title: "Zorbel Couldn’t Start",
    profile:
      "Zorbel could not open its local profile. Check that the profile directory is available and writable, then reopen Zorbel.",
    signInStorage:
      "Zorbel could not finish preparing its sign-in storage. Free disk space and check that your Zorbel profile is writable, then reopen Zorbel.",
    appShell:
      "Zorbel could not finish starting. Please reopen Zorbel. If this keeps happening, reinstall Zorbel or contact support.",
  },
  savedDataUnreadable: {
    title: "Zorbel Couldn’t Read Saved Data",
    message: "This session can’t save account or settings changes.",
    detail:
      "Restore access to your Zorbel profile or free disk space, then restart Zorbel.\n\nProfile folder: {{- path}}",
    restart: "Restart Zorbel",
    continue: "Continue",
  },
  macInstall: {
    title: "Install Zorbel",
    message: "Move Zorbel to Applications?",
    detail: "Zorbel will reopen from Applications so you can eject the installer and receive updates.",
    move: "Move to Applications",
    notNow: "Not Now",
    alreadyRunning: {
      message: "Zorbel is already running from Applications.",
      detail: "Quit that copy before replacing it, then open this installer again.",
      ok: "OK",
    },
    replace: {
      message: "Replace the Zorbel app in Applications?",
      detail: "Your Zorbel accounts and settings will be kept.",
      replace: "Replace",
      cancel: "Cancel",
    },
    failed: {
      message: "Zorbel could not move to Applications.",
      detail:
        "You can continue using Zorbel now. To finish installing, quit Zorbel and drag it to Applications in Finder.",
      continue: "Continue",
    },
  },
} as const;
