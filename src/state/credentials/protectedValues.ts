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
 * Credentials lie in the database only sealed by the credential store of the operating system, each under
 * its key with a suffix. Earlier versions wrote them in clear under the bare key: such rows are read and
 * moved, never written.
 */
const PROTECTED_ROW_SUFFIX = ":dpapi";
/** The same on every platform, whatever seals. */
const PROTECTED_VALUE_PREFIX = "dpapi-v1:";

export interface CredentialRow {
  readonly key: string;
  /** Of the plaintext, in UTF-8 bytes. */
  readonly maxBytes: number;
}

/** The sign-ins in progress in the browser. */
export const OAUTH_CHECKPOINT_ROW: CredentialRow = { key: "palvix-oauth-pending-v2", maxBytes: 65_536 };
/** The sign-outs that the service has not confirmed. */
export const REVOCATION_ROW: CredentialRow = { key: "palvix-session-revocations-v2", maxBytes: 8_388_608 };
export const CREDENTIAL_ROWS = [OAUTH_CHECKPOINT_ROW, REVOCATION_ROW] as const;

/** "unreadable": something is stored, and this launch cannot unseal or reconcile it. */
export type SecretRowRead = RowRead | { readonly kind: "unreadable" };

/** Keys whose rows contradict each other or cannot be read: they are left alone until the next launch. */
export const unresolvedCredentialRows = new Set<string>();

let profileHasProtectedData = false;

export function noteProtectedData(): void {
  profileHasProtectedData = true;
}

/** Asked afresh at every use: people lock and unlock their credential store while Zorbel runs. */
export function isCredentialProtectionAvailable(): boolean {
  if (!safeStorage.isEncryptionAvailable()) return false;
  // Without a secret service, Chromium on Linux would seal with a key that everybody knows.
  return process.platform !== "linux" || safeStorage.getSelectedStorageBackend() !== "basic_text";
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

export function hasReadableSecretRow(db: DatabaseSync, row: CredentialRow): boolean {
  const { kind } = getSecretRow(db, row);
  return kind === "ok" || kind === "oversized";
}

/** Inside the caller's durable transaction. Throws rather than write a credential in clear. */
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

/** Keeps what cannot be unsealed on this launch. */
export function deleteSecretRow(db: DatabaseSync, row: CredentialRow): void {
  if (unresolvedCredentialRows.has(row.key)) return;
  deleteRawRow(db, row.key);
  if (getSecretRow(db, row).kind !== "unreadable") deleteRawRow(db, protectedRowKey(row.key));
}

/** For comparing records with what was stored; records read from a row keep the order of their keys. */
export function hasSameJsonEncoding(left: unknown, right: unknown): boolean {
  return JSON.stringify(left) === JSON.stringify(right);
}
