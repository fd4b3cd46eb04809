import type { WebContents } from "electron";
import { withPromiseTimeout } from "../lang/time.shared.ts";
import { captureWorkspaceDocumentLifetime } from "./documentLifetimes.ts";

const DESKTOP_BEFORE_DISCARD_EVENT = "zorbel:desktop-before-discard";
const CONSENT_TIMEOUT_MS = 5000;

/** The engine's page for a failed load has no work in it, and nobody to say so. */
const ASK_FOR_CONSENT = `(() => {
  if (location.protocol === "chrome-error:") return true;
  const detail = { acknowledged: false };
  const event = new CustomEvent(${JSON.stringify(DESKTOP_BEFORE_DISCARD_EVENT)}, { cancelable: true, detail });
  if (!window.dispatchEvent(event)) return false;
  return detail.acknowledged === true ? true : null;
})()`;

/** The pages whose document may go, whatever its before-unload handler says: the matter has been settled. */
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
 * The page's own word on being reloaded or put away: false when it has unsaved work, null when it gives none.
 * Whoever asks opens the matter anew: what was agreed earlier, and never carried out, is not theirs to use.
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
