/*
 * Checks the callback format from both sides. Accepted links are parsed, rebuilt in canonical form
 * and parsed again, while links that stray from the format must give null, and building from
 * invalid parameters must throw.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  buildCanonicalDesktopAppAuthCallback,
  parseCurrentDesktopAppAuthCallback,
} from "./appAuthCallback.shared.ts";

const BASE = "ai.palvix.desktop://auth-callback";
const STATE = "s".repeat(32);
/**
 * The defaults are the shortest code and state that pass, so asking for 31 characters gives a link
 * that is one too short.
 */
const withCode = (length = 32, state = STATE) =>
  `app_auth_code=${"c".repeat(length)}&app_pkce=1&state=${state}`;

test("accepts code and error callbacks and canonicalises them", () => {
  // The rows cover both length limits, reversed parameters, and a tilde, which a state may contain
  // but which is serialised as %7E.
  for (const [link, fragment] of [
    [`${BASE}#${withCode()}`, withCode()],
    [`${BASE}/#${withCode(128, "s".repeat(256))}`, withCode(128, "s".repeat(256))],
    [`${BASE}#${withCode().split("&").reverse().join("&")}`, withCode()],
    [`${BASE}#state=${STATE}~&error=access_denied`, `error=access_denied&state=${STATE}%7E`],
  ] as const) {
    const canonical = buildCanonicalDesktopAppAuthCallback(parseCurrentDesktopAppAuthCallback(link)!);
    assert.equal(canonical, `${BASE}#${fragment}`);
    // Parsing again proves that the escaped tilde is decoded before the state is matched.
    assert.ok(parseCurrentDesktopAppAuthCallback(canonical));
  }
});

test("rejects callbacks with missing, extra or malformed parts", () => {
  for (const link of [
    BASE,
    `${BASE}?${withCode()}`,
    `${BASE}?x#${withCode()}`,
    `${BASE}/x#${withCode()}`,
    `${BASE}:1#${withCode()}`,
    `ai.palvix.desktop://me@auth-callback#${withCode()}`,
    `zorbel://auth-callback#${withCode()}`,
    `${BASE}#${withCode(31)}`,
    `${BASE}#${withCode(129)}`,
    `${BASE}#${withCode(32, "s".repeat(31))}`,
    `${BASE}#${withCode().replace("pkce=1", "pkce=0")}`,
    `${BASE}#${withCode()}&state=${STATE}`,
    `${BASE}#${withCode()}&error=access_denied`,
    `${BASE}#error=other&state=${STATE}`,
  ]) {
    assert.equal(parseCurrentDesktopAppAuthCallback(link), null, link);
  }
  assert.throws(() => buildCanonicalDesktopAppAuthCallback(new URLSearchParams()), /invalid desktop auth/);
});
