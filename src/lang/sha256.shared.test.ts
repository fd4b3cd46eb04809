/*
 * Compares both digest encodings with Node's own SHA-256.
 */
import assert from "node:assert/strict";
import { createHash } from "node:crypto";
import { test } from "node:test";
import { sha256Base64Url, sha256Hex } from "./sha256.shared.ts";

test("matches node:crypto across block boundaries, for non-ASCII text and for lone surrogates", () => {
  // Lengths 0 to 199 cross several 64-byte blocks, and "é" makes byte and character counts differ.
  const texts = Array.from({ length: 200 }, (_, length) => "zorbel é\u0000".repeat(30).slice(0, length));
  // UTF-8 encoding turns a lone surrogate into U+FFFD on both sides.
  texts.push("💬 \ud800 alone", "x".repeat(100_000));
  for (const text of texts) {
    assert.equal(sha256Hex(text), createHash("sha256").update(text).digest("hex"));
    assert.equal(sha256Base64Url(text), createHash("sha256").update(text).digest("base64url"));
  }
});
