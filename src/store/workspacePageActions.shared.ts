/*
 * Decides whether an action from a hosted page is acceptable: first the payload's shape and URL,
 * then the one field that its type requires, and last the size of the whole action as JSON.
 */
import { isJsonWithin } from "../lang/jsonLength.shared.ts";
import { isBoundedString, isRecord } from "../lang/values.shared.ts";
import {
  type DesktopAction,
  WORKSPACE_VIEW_UNREAD_CHANGED,
  WORKSPACE_VIEW_USER_LOGGED_IN,
} from "./actions.shared.ts";

const MAX_UNTRUSTED_ACTION_BYTES = 262_144;
const MAX_WORKSPACE_URL_LENGTH = 4096;
const MAX_UNREAD_COUNT = 9999;

/** A hosted page may dispatch only two types of action: its unread badge, and whether it is signed in. */
export function isValidUntrustedRendererAction(action: DesktopAction): boolean {
  const { type, payload } = action;
  if (!isRecord(payload) || !isBoundedString(payload.url, MAX_WORKSPACE_URL_LENGTH, false)) return false;
  const isKnown =
    type === WORKSPACE_VIEW_UNREAD_CHANGED
      ? isBadge(payload.badge)
      : type === WORKSPACE_VIEW_USER_LOGGED_IN && typeof payload.userLoggedIn === "boolean";
  // Unknown extra fields are not refused, so the limit covers the entire action. An action that
  // failed above is never measured.
  return isKnown && isJsonWithin(action, MAX_UNTRUSTED_ACTION_BYTES);
}

function isBadge(badge: unknown): boolean {
  // The badge may be absent, a bullet or a whole number from 0 to 9999; "5", 1.5 and -1 fail.
  if (badge === undefined || badge === "•") return true;
  return Number.isSafeInteger(badge) && (badge as number) >= 0 && (badge as number) <= MAX_UNREAD_COUNT;
}
