import { isBoundedString, isRecord } from "../lang/values.shared.ts";
import { isFSA } from "./actionRecords.shared.ts";
import {
  type DesktopAction,
  WORKSPACE_VIEW_UNREAD_CHANGED,
  WORKSPACE_VIEW_USER_LOGGED_IN,
} from "./actions.shared.ts";

/** The only actions that a hosted page may dispatch: its unread badge and whether it is signed in. */
export const WORKSPACE_RENDERER_ACTION_ALLOWLIST: ReadonlySet<string> = new Set([
  WORKSPACE_VIEW_UNREAD_CHANGED,
  WORKSPACE_VIEW_USER_LOGGED_IN,
]);

const MAX_UNTRUSTED_ACTION_BYTES = 262_144;
const MAX_WORKSPACE_URL_LENGTH = 4096;
const MAX_UNREAD_COUNT = 9999;

export function isValidUntrustedRendererAction(action: unknown): boolean {
  if (!isFSA(action) || !isRecord(action.payload) || !isShortEnough(action)) return false;
  const { url, badge, userLoggedIn } = action.payload;
  if (!isBoundedString(url, MAX_WORKSPACE_URL_LENGTH, false)) return false;
  if (action.type === WORKSPACE_VIEW_UNREAD_CHANGED) return isBadge(badge);
  return action.type === WORKSPACE_VIEW_USER_LOGGED_IN && typeof userLoggedIn === "boolean";
}

/**
 * Aborts serialization once the limit is exceeded, because a small message with shared references or a typed
 * array can expand to a huge JSON string.
 */
function isShortEnough(action: DesktopAction): boolean {
  let leastLength = 0;
  const count = function (this: unknown, key: string, value: unknown) {
    // Array indices are passed as keys too, but do not appear in the JSON.
    leastLength += 1 + (Array.isArray(this) ? 0 : key.length) + getLeastLength(value);
    if (leastLength > MAX_UNTRUSTED_ACTION_BYTES) throw new RangeError("The action is too long");
    return value;
  };
  try {
    return JSON.stringify(action, count).length <= MAX_UNTRUSTED_ACTION_BYTES;
  } catch {
    return false;
  }
}

function getLeastLength(value: unknown): number {
  if (typeof value === "string" || value instanceof String) return value.length;
  return ArrayBuffer.isView(value) ? value.byteLength : 0;
}

function isBadge(badge: unknown): boolean {
  if (badge === undefined || badge === "•") return true;
  return Number.isSafeInteger(badge) && (badge as number) >= 0 && (badge as number) <= MAX_UNREAD_COUNT;
}
