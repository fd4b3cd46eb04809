/*
 * Tests how refresh tokens are judged without a service: whether one is usable for an account,
 * whether one succeeds another in a rotation chain, and which key a whole chain shares. The
 * fixtures build tokens with a chosen number of rotations and with replaced claims, so a case can
 * differ from a valid token in a single respect.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { registerLoggerSink } from "../logging/logger.shared.ts";
import { createRefreshToken, createToken, ISSUED_AT } from "../testing/accounts/tokenFixtures.ts";
import {
  buildAccountRefreshLineageKey,
  compareWorkspaceRefreshTokenFreshness,
  decodeWorkspaceRefreshTokenMetadata,
  isWorkspaceBrowserRefreshTokenUsable,
  isWorkspaceNativeRefreshTokenStructurallyUsable,
  isWorkspaceNativeRefreshTokenUsable,
} from "./refreshTokens.shared.ts";

/**
 * The hashes mix cases and punctuation so that sort orders can disagree: by code units they run
 * Bob-1, _cleo, ada, which a locale-aware sort need not follow.
 */
const users = [
  { userId: 42, userHash: "ada" },
  { userId: 7, userHash: "Bob-1" },
  { userId: 8, userHash: "_cleo" },
];
const [ada] = users;
/**
 * Token claims count seconds, while the usability checks take milliseconds.
 */
const issuedAtMs = ISSUED_AT * 1000;

test("a refresh token is usable for its own accounts and delivery type until it expires", () => {
  const native = createRefreshToken(users);
  assert.ok(isWorkspaceNativeRefreshTokenStructurallyUsable(native, "Bob-1"));
  assert.ok(isWorkspaceNativeRefreshTokenUsable(native, "ada", issuedAtMs));
  assert.ok(!isWorkspaceNativeRefreshTokenUsable(native, "ada", issuedAtMs * 2));
  // Comparisons with NaN are false, so an unusable clock value must be refused and not slip past
  // the expiry test.
  assert.ok(!isWorkspaceNativeRefreshTokenUsable(native, "ada", Number.NaN));
  assert.ok(!isWorkspaceBrowserRefreshTokenUsable(native, "ada", issuedAtMs));
  const cookie = createRefreshToken(users, 0, { refresh_delivery: "browser_cookie" });
  assert.ok(isWorkspaceBrowserRefreshTokenUsable(cookie, "ada", issuedAtMs));
  assert.ok(!isWorkspaceNativeRefreshTokenStructurallyUsable(cookie, "ada"));
});

test("rejects malformed refresh tokens", () => {
  const identity = { user_id: 42, user_hash: "ada", lineage_root_jti: "r".repeat(31) };
  // Builds a map of distinct sessions with 31-character ids. The first belongs to ada, the account
  // that is asked about, so only the number of entries can decide between eight, which pass, and
  // nine, which do not.
  const jti = (count: number) =>
    Object.fromEntries(
      Array.from({ length: count }, (_, index) => [
        `${index}`.padEnd(31, "x"),
        { ...identity, user_id: index + 1, user_hash: index ? `u${index}` : "ada" },
      ]),
    );
  const isUsable = (claims: object, userHash = "ada") =>
    isWorkspaceNativeRefreshTokenStructurallyUsable(createRefreshToken([ada!], 0, claims), userHash);
  assert.ok(isUsable({ jti: jti(8) }));
  // The session map may also arrive as a JSON string inside the claim.
  assert.ok(isUsable({ jti: JSON.stringify(jti(8)) }));
  // This is the last expiry in whole seconds that stays a safe integer in milliseconds:
  // 9007199254740000 is below the limit of 9007199254740991, and one second more, as in the list
  // below, exceeds it.
  assert.ok(isUsable({ client_id: "another client", exp: 9007199254740 }));

  const malformed = [
    { jti: jti(9) },
    { jti: {} },
    { jti: "session" },
    { jti: [identity] },
    { jti: { short: identity } },
    { jti: { ["a".repeat(31)]: identity, ["b".repeat(31)]: identity } },
    { jti: { ["a".repeat(31)]: { ...identity, user_id: 0 } } },
    { client_id: "  " },
    { exp: ISSUED_AT },
    { exp: 9007199254741 },
    { iat: "1" },
    { refresh_delivery: undefined },
  ];
  for (const claims of malformed) assert.ok(!isUsable(claims), JSON.stringify(claims));
  assert.ok(!isUsable({}, ""));
  // The padding alone fills the 3500 characters that a refresh token may have, so the encoded
  // token is too long.
  assert.ok(!isUsable({ padding: "x".repeat(3500) }));
});

test("logs an undecodable JWT once, without its content", () => {
  const lines: unknown[][] = [];
  const unregister = registerLoggerSink({ onLog: (...line) => lines.push(line) });
  // The first payload has five characters, a length that base64 cannot have, so decoding throws.
  // The second decodes to an array, which is valid JSON but not a record of claims.
  for (const token of ["a.abcde.c", `a.${btoa("[1]").replaceAll("=", "")}.c`]) {
    assert.ok(!decodeWorkspaceRefreshTokenMetadata(token).structurallyValid);
    // Emptying the list here lets the next token be checked for exactly one line of its own.
    assert.deepEqual(lines.splice(0), [["warn", "palvix/jwt", ["Failed to decode JWT payload"]]]);
  }
  // Text that lacks the three-part shape is turned away before decoding, so nothing is logged.
  assert.ok(!decodeWorkspaceRefreshTokenMetadata("not a token").structurallyValid);
  assert.deepEqual(lines, []);
  unregister();
});

test("recognises a successor up to sixteen rotations later, in either sort order", () => {
  const codeUnits = (left: string, right: string) => (left < right ? -1 : 1);
  for (const order of [undefined, codeUnits]) {
    const rotated = (rotations: number) => createRefreshToken(users, rotations, {}, order);
    // A positive result means that the left token is newer. Rotation 18 is sixteen steps after 2
    // and is recognised, but 19 is seventeen steps after it and gives 0, the same answer as for
    // equal tokens.
    for (const [left, right, freshness] of [
      [1, 0, 1],
      [0, 3, -1],
      [18, 2, 1],
      [19, 2, 0],
      [5, 5, 0],
    ] as const) {
      const compared = compareWorkspaceRefreshTokenFreshness(rotated(left), rotated(right));
      assert.equal(compared, freshness, `${left} against ${right}`);
    }
  }
});

test("does not treat a token with a different lineage, user or client as a successor", () => {
  const source = createRefreshToken([ada!]);
  const successor = createRefreshToken([ada!], 1);
  const claims = JSON.parse(Buffer.from(successor.split(".")[1]!, "base64url").toString());
  const [sessionId, identity] = Object.entries<object>(claims.jti)[0]!;
  const altered = (change: object) =>
    createToken({ ...claims, jti: { [sessionId]: { ...identity, ...change } } });
  // Re-encoding the claims unchanged must still give a successor. Otherwise the impostors below
  // could fail because of the rebuilding and not because of their altered claims.
  assert.equal(compareWorkspaceRefreshTokenFreshness(altered({}), source), 1);
  const impostors = [
    altered({ lineage_root_jti: "x".repeat(31) }),
    altered({ user_id: 43 }),
    createToken({ ...claims, client_id: "another" }),
    createRefreshToken(users, 1),
    "",
  ];
  for (const token of impostors) assert.equal(compareWorkspaceRefreshTokenFreshness(token, source), 0);
});

test("all tokens in a rotation chain have the same lineage key", () => {
  const key = buildAccountRefreshLineageKey(createRefreshToken(users));
  assert.match(key, /^lineage:[\w-]{31},[\w-]{31},[\w-]{31}$/);
  // Neither the order of the accounts nor four rotations may change the key, since queued
  // sign-outs are matched by it.
  assert.equal(buildAccountRefreshLineageKey(createRefreshToken(users.toReversed(), 4)), key);
  // A token that cannot be decoded has no lineage, so its own text serves as the key.
  assert.equal(buildAccountRefreshLineageKey("opaque"), "token:opaque");
});
