import type { WebContents } from "electron";
import { DESKTOP_BEFORE_DISCARD_EVENT } from "../ipc/schemas.shared.ts";
import { withPromiseTimeout } from "../lang/time.shared.ts";
import { captureWorkspaceDocumentLifetime, runInDocument } from "./documentLifetimes.ts";
import { showsWebApp } from "./pageState.ts";

const CONSENT_TIMEOUT_MS = 5000;
/** A page that loads for longer, such as one that streams its text, counts as loaded. */
const LOADING_WAIT_MS = 1000;

/** The page gave no answer, but the user has not clicked or typed in it yet, or it shows an image or other file. */
const UNUSED = "unused";

/**
 * Asks again while the page loads, because its listener may still be missing. Chromium's error page has no unsaved
 * work and no listener to say so, so it always consents.
 */
const ASK_FOR_CONSENT = `(async () => {
  if (location.protocol === "chrome-error:") return true;
  if (!document.contentType.includes("html")) return ${JSON.stringify(UNUSED)};
  const deadline = performance.now() + ${LOADING_WAIT_MS};
  for (;;) {
    const isLoaded = document.readyState === "complete" || performance.now() >= deadline;
    const detail = { acknowledged: false };
    const event = new CustomEvent(${JSON.stringify(DESKTOP_BEFORE_DISCARD_EVENT)}, { cancelable: true, detail });
    if (!window.dispatchEvent(event)) return false;
    if (detail.acknowledged === true) return true;
    if (!navigator.userActivation.hasBeenActive) return ${JSON.stringify(UNUSED)};
    if (isLoaded) return null;
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
})()`;

/** A navigation that the page's `beforeunload` handler may refuse. */
export interface LeavingAttempt {
  readonly action: "reload" | "navigate";
  /** Starts the navigation again. */
  repeat(): void;
}

/** Pages whose current document may unload despite `beforeunload`, because the user has confirmed that. */
const agreements = new WeakMap<WebContents, () => boolean>();
const attempts = new WeakMap<WebContents, LeavingAttempt>();

export function noteAgreementToLeave(contents: WebContents): void {
  agreements.set(contents, captureWorkspaceDocumentLifetime(contents));
}

export function withdrawAgreementToLeave(contents: WebContents): void {
  agreements.delete(contents);
}

export function isLeavingAgreed(contents: WebContents): boolean {
  return agreements.get(contents)?.() ?? false;
}

/**
 * Runs `navigate`, which reloads or leaves the page on the user's behalf. If the page's `beforeunload`
 * handler refuses, the user is asked, and `navigate` runs again if they confirm.
 */
export function leaveDocument(
  contents: WebContents,
  action: LeavingAttempt["action"],
  navigate: () => void,
): void {
  noteLeavingAttempt(contents, { action, repeat: navigate });
  navigate();
}

export function noteLeavingAttempt(contents: WebContents, attempt: LeavingAttempt): void {
  attempts.set(contents, attempt);
}

/** Returns the page's latest attempt and forgets it. */
export function takeLeavingAttempt(contents: WebContents): LeavingAttempt | undefined {
  const attempt = attempts.get(contents);
  attempts.delete(contents);
  return attempt;
}

/**
 * Asks the page whether it may be reloaded or discarded. Returns false if it has unsaved work and null if it doesn't
 * answer. A server's error page need not answer unless `mustAnswer` is set, and neither need a page that the user has
 * not used yet, such as one that is still starting. Forgets any earlier agreement or attempt to leave, so that this
 * caller can't reuse it.
 */
export async function isWorkspaceReloadAllowed(
  contents: WebContents,
  { mustAnswer = false } = {},
): Promise<boolean | null> {
  withdrawAgreementToLeave(contents);
  takeLeavingAttempt(contents);
  try {
    const asked = runInDocument(contents, ASK_FOR_CONSENT);
    const answer = await withPromiseTimeout(asked, CONSENT_TIMEOUT_MS, "Workspace reload guard timed out");
    if (typeof answer === "boolean") return answer;
    // A server's error page has no listener either, but the web app may run on one with status 500, and then answers.
    const mayBeSilent = answer === UNUSED || !showsWebApp(contents);
    return mayBeSilent && !mustAnswer ? true : null;
  } catch {
    return null;
  }
}
