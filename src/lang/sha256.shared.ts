/**
 * Synchronous SHA-256 of a string's UTF-8 bytes. Pages only have the asynchronous `crypto.subtle.digest`,
 * but they run the same reducers as the main process, which hash origins and refresh tokens.
 */
import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex, utf8ToBytes } from "@noble/hashes/utils.js";

export function sha256Hex(text: string): string {
  return bytesToHex(sha256(utf8ToBytes(text)));
}

/** Returns the digest in base64url, without padding. */
export function sha256Base64Url(text: string): string {
  return btoa(String.fromCharCode(...sha256(utf8ToBytes(text))))
    .replaceAll("+", "-")
    .replaceAll("/", "_")
    .replaceAll("=", "");
}
