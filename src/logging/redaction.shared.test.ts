import assert from "node:assert/strict";
import { test } from "node:test";
import {
  containsCredentialUrlAssignment,
  containsUrlUserInfo,
  hasSensitiveBearingNestedUrlValue,
  redactSensitiveUrlPath,
  scrubUrl,
  stripCredentialUrlSearchParams,
} from "./redaction.shared.ts";

const JWT = "eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiIxIn0.c2lnbmF0dXJl";

test("scrubUrl redacts credentials and keeps the rest", () => {
  const cases: Record<string, string> = {
    "https://ann:secret@example.com/a?b=1": "https://%5Bredacted%5D:%5Bredacted%5D@example.com/a?b=1",
    "https://example.com/?code=abc&q=2": "https://example.com/?code=%5Bredacted%5D&q=2",
    "https://example.com/?a=1&a=2&t=9&t=8": "https://example.com/?a=1&a=2&t=%5Bredacted%5D",
    "https://example.com/?next=https%3A%2F%2Fb.example%2F%3Fcode%3D1":
      "https://example.com/?next=%5Bredacted%5D",
    "https://example.com/?next=%2Fcb%3Ftoken%253D1": "https://example.com/?next=%5Bredacted%5D",
    "https://example.com/#access_token=abc&state=x":
      "https://example.com/#access_token=%5Bredacted%5D&state=%5Bredacted%5D",
    "https://example.com/#/room?token=abc&tab=2": "https://example.com/#/room?token=%5Bredacted%5D&tab=2",
    [`https://example.com/join/${JWT}/now`]: "https://example.com/join/[redacted-jwt]/now",
    [`https://example.com/join%2F${JWT}`]: "https://example.com/[redacted-path]",
    "https://example.com/a;jsessionid=1F;lang=en": "https://example.com/a;jsessionid=[redacted];lang=en",
    "https://ann@[broken": "[redacted-url]",
  };
  for (const [url, scrubbed] of Object.entries(cases)) assert.equal(scrubUrl(url), scrubbed, url);
});

test("scrubUrl returns a URL without credentials unchanged", () => {
  for (const url of [
    "https://Example.COM/A%20b?q=a+b#top",
    "https://[broken",
    "https://example.com/p;lang=en",
  ]) {
    assert.equal(scrubUrl(url), url);
  }
});

test("detects credentials encoded several times and ignores prose with a percent sign", () => {
  assert.equal(containsCredentialUrlAssignment("a=1&next=x%2526token%253D1"), true);
  assert.equal(containsCredentialUrlAssignment("50% done, token spent"), false);
  assert.equal(redactSensitiveUrlPath("/a%253Btoken%253Dx/b"), "/[redacted-path]");
  assert.equal(redactSensitiveUrlPath("/100%/b"), "/100%/b");
});

test("detects user info only in the URL's authority", () => {
  assert.equal(containsUrlUserInfo("  //ann@example.com/ "), true);
  assert.equal(containsUrlUserInfo("https://example.com/@ann"), false);
});

test("treats an oversized value as sensitive if it may contain a URL", () => {
  assert.equal(hasSensitiveBearingNestedUrlValue(`${"a".repeat(9000)}HTTPS:`), true);
  assert.equal(hasSensitiveBearingNestedUrlValue("a".repeat(9000)), false);
});

test("stripCredentialUrlSearchParams removes credentials and keeps personal data", () => {
  const params = new URLSearchParams({
    code: "1",
    q: "2",
    email: "ann@example.com",
    next: "https%3A%2F%2Fb.example%2F%3Fstate%3D1",
  });
  assert.equal(stripCredentialUrlSearchParams(params), true);
  assert.equal(params.toString(), "q=2&email=ann%40example.com");
  assert.equal(stripCredentialUrlSearchParams(params), false);
});
