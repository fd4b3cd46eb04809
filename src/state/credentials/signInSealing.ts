import { isBoundedString, isRecord, tryParseJson } from "../../lang/values.shared.ts";
import { createLogger } from "../../logging/logger.shared.ts";
import { type StateValues, toJsonText } from "../database/stateJson.ts";
import {
  isCredentialProtectionAvailable,
  noteProtectedData,
  protectSecret,
  unprotectSecret,
} from "./protectedValues.ts";

const logger = createLogger("app/persistence");

const MAX_PALVIX_STATE_BYTES = 2_097_152;
const MAX_PREFERENCE_LENGTH = 4096;
const MAX_HIDDEN_WORKSPACE_IDS = 1000;

/** The encrypted account slice, as stored in the state row. */
export interface SealedSignIns {
  readonly text: string;
  /** True if it could not be decrypted on this launch. */
  readonly isUnreadable?: boolean;
}

export interface SealedState {
  readonly values: StateValues;
  readonly signIns?: SealedSignIns;
}

let didWarnAboutUnprotectableSignIn = false;

/**
 * Encrypts the whole account slice and leaves only its preferences in the plaintext values. If encryption is
 * unavailable, the credentials are omitted rather than written as plaintext, and `kept` (the currently stored
 * ciphertext) is reused.
 */
export function serializePalvix(values: StateValues, kept: SealedSignIns | undefined): SealedState {
  const { palvix } = values;
  if (palvix !== undefined && Buffer.byteLength(toJsonText(palvix)) > MAX_PALVIX_STATE_BYTES) {
    throw new Error("Palvix state exceeded its bounded size");
  }
  const hasCredentials = hasPlaintextCredentials(palvix);
  const isKeptUnreadable = kept?.isUnreadable === true;

  if (palvix !== undefined && isCredentialProtectionAvailable() && (hasCredentials || !isKeptUnreadable)) {
    const signIns = { text: protectSecret(toJsonText(palvix)) };
    return { values: withPalvixPreferencesOnly(values), signIns };
  }
  if (!hasCredentials && !isKeptUnreadable) return { values };

  if (hasCredentials) warnAboutUnprotectableSignIn();
  return { values: withPalvixPreferencesOnly(values), signIns: kept };
}

function warnAboutUnprotectableSignIn(): void {
  if (didWarnAboutUnprotectableSignIn) return;
  didWarnAboutUnprotectableSignIn = true;
  logger.warn("Zorbel cannot protect sign-ins on this launch; a new sign-in lasts until Zorbel quits");
}

/**
 * The inverse of `serializePalvix`. If decryption fails, the ciphertext is returned in `signIns` so that later
 * saves keep it.
 */
export function restoreProtectedPalvix(values: StateValues, protectedPalvix: unknown): SealedState {
  if (typeof protectedPalvix !== "string") return { values };
  noteProtectedData();
  const plaintext = unprotectSecret(protectedPalvix);
  if (plaintext === undefined) {
    logger.warn(
      isCredentialProtectionAvailable()
        ? "Stored sign-ins could not be decrypted on this profile; they are kept until a new sign-in replaces them"
        : "Sign-in protection is unavailable; stored sign-ins are kept for the next launch",
    );
    return { values, signIns: { text: protectedPalvix, isUnreadable: true } };
  }
  const palvix = Buffer.byteLength(plaintext) > MAX_PALVIX_STATE_BYTES ? undefined : tryParseJson(plaintext);
  if (!isRecord(palvix)) {
    logger.warn("Stored sign-ins are malformed; Zorbel will ask to sign in again");
    return { values };
  }
  return { values: { ...values, palvix }, signIns: { text: protectedPalvix } };
}

/** True if the account slice is an object within the size limit. */
export function isBoundedPalvix(palvix: unknown): boolean {
  return isRecord(palvix) && Buffer.byteLength(toJsonText(palvix)) <= MAX_PALVIX_STATE_BYTES;
}

export function hasPlaintextCredentials(palvix: unknown): boolean {
  if (!isRecord(palvix)) return false;
  const { accessToken, refreshToken, accounts, pendingLogin } = palvix;
  return (
    typeof accessToken === "string" ||
    typeof refreshToken === "string" ||
    (Array.isArray(accounts) && accounts.length > 0) ||
    (pendingLogin !== undefined && pendingLogin !== null)
  );
}

function withPalvixPreferencesOnly({ palvix, ...values }: StateValues): StateValues {
  const preferences = getPalvixPreferences(palvix);
  return preferences ? { ...values, palvix: preferences } : values;
}

/** Returns the non-secret fields of the account slice, or undefined if none is set. */
export function getPalvixPreferences(palvix: unknown): StateValues | undefined {
  if (!isRecord(palvix)) return undefined;
  const isPreference = (value: unknown) => isBoundedString(value, MAX_PREFERENCE_LENGTH, false);
  const preferences: Record<string, unknown> = {};
  if (isPreference(palvix.rootDomain)) preferences.rootDomain = palvix.rootDomain;
  if (Array.isArray(palvix.hiddenWorkspaceIds)) {
    preferences.hiddenWorkspaceIds = palvix.hiddenWorkspaceIds
      .filter(isPreference)
      .slice(-MAX_HIDDEN_WORKSPACE_IDS);
  }
  return Object.keys(preferences).length > 0 ? preferences : undefined;
}
