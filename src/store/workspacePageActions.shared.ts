import { isJsonWithin } from "../lang/jsonLength.shared.ts";
import { isBoundedString, isRecord } from "../lang/values.shared.ts";
import { isFSA } from "./actionRecords.shared.ts";
import { WORKSPACE_VIEW_UNREAD_CHANGED, WORKSPACE_VIEW_USER_LOGGED_IN } from "./actions.shared.ts";

/** The only actions that a hosted page may dispatch: its unread badge and whether it is signed in. */
export const WORKSPACE_RENDERER_ACTION_ALLOWLIST: ReadonlySet<string> = new Set([
  WORKSPACE_VIEW_UNREAD_CHANGED,
  WORKSPACE_VIEW_USER_LOGGED_IN,
]);

const MAX_UNTRUSTED_ACTION_BYTES = 262_144;
const MAX_WORKSPACE_URL_LENGTH = 4096;
const MAX_UNREAD_COUNT = 9999;

export function isValidUntrustedRendererAction(action: unknown): boolean {
  if (!isFSA(action) || !isRecord(action.payload) || !isJsonWithin(action, MAX_UNTRUSTED_ACTION_BYTES))
    return false;
  const { url, badge, userLoggedIn } = action.payload;
  if (!isBoundedString(url, MAX_WORKSPACE_URL_LENGTH, false)) return false;
  if (action.type === WORKSPACE_VIEW_UNREAD_CHANGED) return isBadge(badge);
  return action.type === WORKSPACE_VIEW_USER_LOGGED_IN && typeof userLoggedIn === "boolean";
}

function isBadge(badge: unknown): boolean {
  if (badge === undefined || badge === "•") return true;
  return Number.isSafeInteger(badge) && (badge as number) >= 0 && (badge as number) <= MAX_UNREAD_COUNT;
}
