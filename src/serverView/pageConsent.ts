import type { WebContents } from "electron";
import { withPromiseTimeout } from "../lang/time.shared.ts";

const DESKTOP_BEFORE_DISCARD_EVENT = "zorbel:desktop-before-discard";
const CONSENT_TIMEOUT_MS = 5000;

const ASK_FOR_CONSENT = `(() => {
  const detail = { acknowledged: false };
  const event = new CustomEvent(${JSON.stringify(DESKTOP_BEFORE_DISCARD_EVENT)}, { cancelable: true, detail });
  if (!window.dispatchEvent(event)) return false;
  return detail.acknowledged === true ? true : null;
})()`;

/** The page's own word on being reloaded or put away: false when it has unsaved work, null when it gives none. */
export async function isWorkspaceReloadAllowed(contents: WebContents): Promise<boolean | null> {
  try {
    const asked = contents.executeJavaScript(ASK_FOR_CONSENT, false);
    const answer = await withPromiseTimeout(asked, CONSENT_TIMEOUT_MS, "Workspace reload guard timed out");
    return typeof answer === "boolean" ? answer : null;
  } catch {
    return null;
  }
}
