/*
 * Words the sign-in flow from start to finish: the provider buttons, the wait while the browser is
 * open, the page shown in the browser afterwards, and the errors. `provider` and `pending` share
 * the keys `apple`, `google`, `microsoft` and `zorbel`, the last being email sign-in, so one
 * provider id can pick both the button and its "Opening…" text; a new provider needs an entry in
 * both. The `browserResult` texts come as title, heading and body per outcome, except
 * `connectionFailedBody`, which has a body alone and needs a title and heading from another
 * outcome.
 */
import { DEVELOPMENT_ROOT, PRODUCTION_ROOT } from "../../palvixProtocol/serviceHostNames.shared.ts";

/**
 * Two kinds of insertion meet in this object. `invalidEnvironmentDomain` is a template literal, so
 * the two host names are fixed once, when the module loads, and cannot be passed at lookup; the
 * `{{…}}` placeholders stay in the text until a lookup fills them. `reconnectMismatch` uses
 * `expected` twice, and one value fills both places: with `signedInAs` "a", `workspace` "W" and
 * `expected` "b" it reads "You signed in as a, but W belongs to b. Sign in as b to reconnect it."
 * When those accounts can't be named, `reconnectMismatchOtherAccount` needs only `workspace`.
 */
export const login = {
  backToWorkspace: "Back to workspace",
  title: "Welcome to Zorbel",
  reconnectWorkspace: "Sign in to reconnect {{workspace}}.",
  reconnectMismatch:
    "You signed in as {{- signedInAs}}, but {{- workspace}} belongs to {{- expected}}. Sign in as {{- expected}} to reconnect it.",
  reconnectMismatchOtherAccount:
    "That sign-in was for a different account, so {{- workspace}} is still signed out. Sign in with the account it belongs to.",
  divider: "or continue with",
  error: {
    secureCallbackUnavailable:
      "Zorbel could not start its secure sign-in callback. Restart Zorbel and try again.",
    signInFailed: "Zorbel couldn’t sign you in. Try again.",
    networkUnavailable: "Zorbel couldn’t reach the sign-in server. Check your connection and try again.",
    signInInterrupted: "Sign-in was interrupted because Zorbel was closing. Please try again.",
    invalidEnvironmentDomain: `Enter a Zorbel environment domain, like ${PRODUCTION_ROOT} or ${DEVELOPMENT_ROOT}.`,
    environmentSwitchFailed: "Zorbel couldn’t switch environments. Try again.",
    timedOut: "{{- provider}} sign-in timed out. Try again.",
    providerFailed: "Zorbel couldn’t complete sign-in with this provider. Try again.",
    microsoftNotLinked:
      "This Microsoft account isn’t linked to a Zorbel account yet. Sign in with email, Google, or Apple, then use Continue with Microsoft to link it.",
    handoffExpired: "Sign-in expired before Zorbel could finish it. Sign in again.",
    exchangeFailed: "Zorbel couldn’t finish signing in. Check your connection and try again.",
    saveFailed:
      "Zorbel couldn’t save this sign-in on this computer. Check that there is free disk space, then try again.",
    credentialStoreUnavailable:
      "Zorbel can’t use this computer’s credential store (its keychain or keyring), which protects your sign-in. Unlock it or set one up, then restart Zorbel and try again.",
    serverMessage: "Zorbel couldn’t reach your account. Check your connection and try again.",
  },
  browserResult: {
    finishingTitle: "Zorbel sign-in",
    finishingHeading: "Finishing sign-in in Zorbel…",
    finishingBody: "You can return to Zorbel and close this tab.",
    inProgressTitle: "Zorbel sign-in in progress",
    inProgressHeading: "Sign-in is still in progress",
    inProgressBody: "Zorbel is finishing this sign-in. You can return to the app and close this tab.",
    failedTitle: "Zorbel sign-in did not complete",
    failedHeading: "Sign-in did not complete",
    failedBody: "Zorbel has the details. Return to the app and try again.",
    expiredTitle: "Zorbel sign-in expired",
    expiredHeading: "This sign-in is no longer active",
    expiredBody: "It already finished, or it timed out. Start signing in again from the Zorbel app.",
    invalidTitle: "Zorbel sign-in problem",
    invalidHeading: "This sign-in link is not valid",
    invalidBody: "Start signing in again from the Zorbel app.",
    connectionFailedBody:
      "This secure connection attempt could not continue. Return to Zorbel and try again.",
  },
  provider: {
    apple: "Continue with Apple",
    google: "Continue with Google",
    microsoft: "Continue with Microsoft",
    zorbel: "Continue with email",
  },
  pending: {
    apple: "Opening Apple…",
    google: "Opening Google…",
    microsoft: "Opening Microsoft…",
    zorbel: "Opening email sign-in…",
    browserHandoff: "Finish signing in in your browser. When asked, allow Zorbel to open.",
    openBrowserAgain: "Open browser again",
    stalled:
      "Zorbel hasn’t heard back from your browser. If you finished signing in there and Zorbel didn’t open, select Try again to sign in again, or copy the sign-in link into another browser.",
    tryAgain: "Try again",
    copyLink: "Copy sign-in link",
    linkCopied: "Sign-in link copied. Paste it into your browser to continue.",
    linkUnavailable: "This sign-in has no link to copy. Start it again.",
  },
  environment: {
    toggleWithDomain: "Sign-in server: {{domain}}. Change the server",
    domain: "Environment domain",
    apply: "Apply",
    reset: "Reset",
  },
} as const;
