import type { WebContents } from "electron";
import { DESKTOP_BEFORE_DISCARD_EVENT } from "../ipc/schemas.shared.ts";
import { withPromiseTimeout } from "../lang/time.shared.ts";
import { captureWorkspaceDocumentLifetime } from "./documentLifetimes.ts";

const CONSENT_TIMEOUT_MS = 5000;

/** Chromium's error page has no unsaved work and no listener to say so, so it always consents. */
const ASK_FOR_CONSENT = `(() => {
  if (location.protocol === "chrome-error:") return true;
  const detail = { acknowledged: false };
  const event = new CustomEvent(${JSON.stringify(DESKTOP_BEFORE_DISCARD_EVENT)}, { cancelable: true, detail });
  if (!window.dispatchEvent(event)) return false;
  return detail.acknowledged === true ? true : null;
})()`;

/** Pages whose current document may unload despite `beforeunload`, because that has been confirmed. */
const agreements = new WeakMap<WebContents, () => boolean>();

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
 * Asks the page whether it may be reloaded or discarded. Returns false if it has unsaved work and null if it
 * doesn't answer. Withdraws any earlier agreement to leave, so that this caller can't reuse it.
 */
export async function isWorkspaceReloadAllowed(contents: WebContents): Promise<boolean | null> {
  withdrawAgreementToLeave(contents);
  try {
    const asked = contents.executeJavaScript(ASK_FOR_CONSENT, false);
    const answer = await withPromiseTimeout(asked, CONSENT_TIMEOUT_MS, "Workspace reload guard timed out");
    return typeof answer === "boolean" ? answer : null;
  } catch {
    return null;
  }
}
