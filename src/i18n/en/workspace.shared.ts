/**
 * Supplies the text shown in place of a workspace while it loads, reconnects or has yet to be
 * created. In `setup`, the labels follow a trip to the browser and back: `openInBrowser` starts
 * it, `browserHandoff` covers the wait, and `checkAgain`, `checking` and `checkFailed` cover
 * looking for the new workspace afterwards.
 */
export const workspace = {
  loading: {
    tabTitle: "Workspace tab",
    workspaceMessage: "Loading workspace…",
    tabMessage: "Loading tab…",
  },
  reconnecting: {
    title: "Reconnecting…",
    message: "Restoring your session for this workspace.",
  },
  setup: {
    title: "No workspaces yet",
    subtitle: "Workspaces you’re added to will show up here.",
    create: "Create workspace",
    preparing: "Preparing…",
    opening: "Opening…",
    back: "Back",
    accountSettings: "Account settings",
    browserHandoff: "Finish in your browser, then come back.",
    checkAgain: "Refresh",
    checking: "Checking…",
    checkFailed: "Couldn’t check. Try again.",
    signOut: "Sign out",
    signOutAccount: "Sign out of this account",
    openInBrowser: "Continue in browser",
    reopenBrowser: "Reopen browser",
    retryHint: "Couldn’t open. Try again.",
  },
} as const;
