import type { DatabaseSync } from "node:sqlite";
import { safeStorage } from "electron";
import {
  assertWithinByteLimit,
  deleteRawRow,
  getRawRow,
  hasRawRow,
  type RowRead,
  writeRawRow,
} from "../database/rows.ts";

/**
 * Credentials are stored only encrypted with `safeStorage`, under their key plus this suffix. Earlier
 * versions stored plaintext under the bare key; such rows are read and migrated, but never written.
 */
const PROTECTED_ROW_SUFFIX = ":dpapi";
/** Despite the name, this prefix is used on every OS and with every `safeStorage` backend. */
const PROTECTED_VALUE_PREFIX = "dpapi-v1:";

export interface CredentialRow {
  readonly key: string;
  /** Size limit of the plaintext, in UTF-8 bytes. */
  readonly maxBytes: number;
}

/** Browser sign-ins that are in progress. */
export const OAUTH_CHECKPOINT_ROW: CredentialRow = { key: "palvix-oauth-pending-v2", maxBytes: 65_536 };
/** Sign-outs that the service has not confirmed yet. */
export const REVOCATION_ROW: CredentialRow = { key: "palvix-session-revocations-v2", maxBytes: 8_388_608 };
export const CREDENTIAL_ROWS = [OAUTH_CHECKPOINT_ROW, REVOCATION_ROW] as const;

/** "unreadable" means that a row exists but cannot be decrypted or reconciled on this launch. */
export type SecretRowRead = RowRead | { readonly kind: "unreadable" };

/** Keys of rows that conflict or cannot be read. These rows are left untouched until the next launch. */
export const unresolvedCredentialRows = new Set<string>();

let profileHasProtectedData = false;

export function noteProtectedData(): void {
  profileHasProtectedData = true;
}

/** Electron keeps the OS store's first answer for the whole run, so unlocking the store takes a restart. */
export function isCredentialProtectionAvailable(): boolean {
  if (!safeStorage.isEncryptionAvailable()) return false;
  // Without a secret service, Chromium on Linux uses `basic_text`, which encrypts with a hard-coded key.
  return process.platform !== "linux" || safeStorage.getSelectedStorageBackend() !== "basic_text";
}

let wasUnavailableAtLaunch = false;

/** Called when the saved state is loaded. */
export function noteCredentialStoreAtLaunch(): void {
  wasUnavailableAtLaunch = !isCredentialProtectionAvailable();
}

/**
 * True if accounts can be added and removed. The store must have been available at launch too: otherwise
 * the stored accounts were not loaded, and saving the ones in memory would drop them.
 */
export function isCredentialStoreUsable(): boolean {
  return !wasUnavailableAtLaunch && isCredentialProtectionAvailable();
}

export function protectSecret(plaintext: string): string {
  noteProtectedData();
  return PROTECTED_VALUE_PREFIX + safeStorage.encryptString(plaintext).toString("base64");
}

export function unprotectSecret(stored: string): string | undefined {
  if (!stored.startsWith(PROTECTED_VALUE_PREFIX) || !isCredentialProtectionAvailable()) return undefined;
  try {
    return safeStorage.decryptString(Buffer.from(stored.slice(PROTECTED_VALUE_PREFIX.length), "base64"));
  } catch {
    return undefined;
  }
}

export function protectedRowKey(key: string): string {
  return key + PROTECTED_ROW_SUFFIX;
}

export function getProtectedRowMaxBytes(maxBytes: number): number {
  return Math.ceil((maxBytes * 4) / 3) + 1024;
}

export function getProtectedRow(db: DatabaseSync, { key, maxBytes }: CredentialRow): RowRead {
  return getRawRow(db, protectedRowKey(key), getProtectedRowMaxBytes(maxBytes));
}

export function decodeProtectedRow(protectedRow: Exclude<RowRead, { kind: "missing" }>): SecretRowRead {
  noteProtectedData();
  if (protectedRow.kind === "oversized") return protectedRow;
  const value = unprotectSecret(protectedRow.value);
  return value === undefined ? { kind: "unreadable" } : { kind: "ok", value };
}

export function getSecretRow(db: DatabaseSync, row: CredentialRow): SecretRowRead {
  if (unresolvedCredentialRows.has(row.key)) return { kind: "unreadable" };
  const protectedRow = getProtectedRow(db, row);
  if (protectedRow.kind === "missing") return getRawRow(db, row.key, row.maxBytes);
  return decodeProtectedRow(protectedRow);
}

/**
 * Must be called inside a durable transaction. Throws if encryption is unavailable; never writes plaintext.
 */
export function writeSecretRow(db: DatabaseSync, row: CredentialRow, plaintext: string): void {
  assertWithinByteLimit(plaintext, row.maxBytes);
  if (unresolvedCredentialRows.has(row.key)) {
    throw new Error("Zorbel cannot reconcile saved sign-in work on this launch");
  }
  const protectedKey = protectedRowKey(row.key);
  if (!isCredentialProtectionAvailable()) {
    throw new Error(
      profileHasProtectedData || hasRawRow(db, protectedKey)
        ? "Zorbel cannot protect sign-in data on this launch; it keeps the protected copy"
        : "Zorbel cannot protect sign-in data on this launch",
    );
  }
  writeRawRow(db, protectedKey, protectSecret(plaintext), getProtectedRowMaxBytes(row.maxBytes));
  deleteRawRow(db, row.key);
}

/** Deletes the row, unless it cannot be decrypted or reconciled on this launch. */
export function deleteSecretRow(db: DatabaseSync, row: CredentialRow): void {
  if (unresolvedCredentialRows.has(row.key)) return;
  deleteRawRow(db, row.key);
  if (getSecretRow(db, row).kind !== "unreadable") deleteRawRow(db, protectedRowKey(row.key));
}

/** Compares records with their stored copy. Key order matters, but is stable for records read from a row. */
export function hasSameJsonEncoding(left: unknown, right: unknown): boolean {
  return JSON.stringify(left) === JSON.stringify(right);
}
