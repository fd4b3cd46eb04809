import assert from "node:assert/strict";
import { test } from "node:test";
import {
  sanitizeErrorForLog,
  sanitizeErrorReportEvent,
  sanitizeUrlForLog,
  sanitizeValueForConsole,
  sanitizeValueForLog,
} from "./scrubbing.shared.ts";

const JWT = "eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiIxIn0.c2lnbmF0dXJl";

function toBase64Url(text: string): string {
  return Buffer.from(text).toString("base64url");
}

test("redacts secrets and personal data from strings and keeps the rest readable", () => {
  const cases: Record<string, string> = {
    // Prose
    "Loaded 4 tabs, 50% done at 12:30": "Loaded 4 tabs, 50% done at 12:30",
    "token: expired.": "token: expired.",
    "state: 2": "state: 2",
    "token=expired": "token=[redacted]",
    "password: swordfish": "password: [redacted]",
    "userhash a1b2 signed in": "userhash [redacted] signed in",
    "write to ann.lee@example.com": "write to [redacted-email]",
    "x@b.com-y@c.org": "[redacted-email][redacted-email]",
    // Headers
    "Authorization: Bearer abc.def\nnext": "Authorization: [redacted]\nnext",
    "sent bearer abc== twice": "sent bearer [redacted] twice",
    "set-cookie=sid=1; path=/": "set-cookie: [redacted]",
    // Tokens
    [`got ${JWT}, fine`]: "got [redacted-jwt], fine",
    "/shared/k3y?x=1": "/shared/[redacted]?x=1",
    "%2Fshared%2Fk3y": "%2Fshared%2F[redacted]",
    "/%2573hared/k3y": "/%2573hared/[redacted]",
    "/finance/pay/k3y/done": "/finance/pay/[redacted]/done",
    // Files
    "see C:\\users\\Ann Lee\\notes.txt": "see C:\\Users\\[redacted]\\notes.txt",
    "\\\\nas\\Profiles$\\ann\\x": "\\\\nas\\Profiles$\\[redacted]\\x",
    "/Users/ann/x and /home/ann/x": "/Users/[redacted]/x and /home/[redacted]/x",
    "/users/ann": "/users/ann",
    // URLs
    "open https://example.com/?code=1&q=2 now": "open https://example.com/?code=%5Bredacted%5D&q=2 now",
    "(//ann:x@example.com/)": "([redacted-url]",
    // Fields
    'answer {"data":{"accessToken":"a\\"b,c","ok":1}}': 'answer {"data":{"accessToken":"[redacted]","ok":1}}',
    // If no rule can safely remove the secret, the whole string is redacted.
    "my password=abc": "[redacted]",
  };
  for (const [text, scrubbed] of Object.entries(cases)) assert.equal(sanitizeUrlForLog(text), scrubbed, text);
});

test("redacts a secret that follows a harmless key", () => {
  assert.equal(sanitizeValueForLog("attempt=2 failed: token=a1b2c3"), "attempt=2 failed: token=[redacted]");
  assert.equal(
    sanitizeValueForLog("Sign-in failed: password: hunter2"),
    "Sign-in failed: password: [redacted]",
  );
});

test("keeps an error code that follows a harmless key, but not a sign-in code", () => {
  for (const code of ["ECONNREFUSED", "net::ERR_NAME_NOT_RESOLVED", "-105", "1006", "0x80070005"]) {
    assert.equal(sanitizeValueForLog(`connect failed: code: ${code}`), `connect failed: code: ${code}`);
  }
  assert.equal(sanitizeValueForLog("exchange failed: code: Ek3_x9Qa"), "exchange failed: code: [redacted]");
});

test("redacts secrets in inspected objects, nested JSON and percent-encoded text", () => {
  const cases: Record<string, string> = {
    "{ code: 'ENOENT', password: 'my \\'word\\'', 'x-auth-token': `a` }":
      "{ code: 'ENOENT', password: \"[redacted]\", 'x-auth-token': \"[redacted]\" }",
    'body: "{\\"accessToken\\":\\"abc\\",\\"ok\\":1}"': 'body: "{\\"accessToken\\":"[redacted]",\\"ok\\":1}"',
    "open 'C:\\\\Users\\\\Ann\\\\notes.txt'": "open 'C:\\\\Users\\\\[redacted]\\\\notes.txt'",
    [`see https://example.com/?filter=%22${JWT}%22 now`]:
      "see https://example.com/?filter=%22[redacted-jwt]%22 now",
  };
  for (const [text, scrubbed] of Object.entries(cases)) assert.equal(sanitizeUrlForLog(text), scrubbed, text);
});

test("recognises a share grant by its fields and keeps other signed values", () => {
  const grant = {
    host: "h",
    user_hash: "u",
    client_id: "c",
    lineage: "l",
    generation: "g",
    epoch: "e",
    user_id: 1,
    workspace_id: 2,
    issued_at: 3,
    expires_at: 4,
  };
  const signature = "s".repeat(43);
  const head = toBase64Url(JSON.stringify(grant));
  assert.equal(sanitizeValueForLog(`grant ${head}.${signature} used`), "grant [redacted] used");
  const other = `other ${toBase64Url(JSON.stringify({ ...grant, epoch: 5 }))}.${signature} used`;
  assert.equal(sanitizeValueForLog(other), other);
});

test("truncates before scrubbing and redacts a secret split by the truncation", () => {
  const filling = "x ".repeat(4080);
  assert.equal(sanitizeValueForLog("a".repeat(9000)), "a".repeat(8192));
  assert.equal(sanitizeValueForLog(filling + JWT.repeat(2)), `${filling}[redacted-jwt]`);
  assert.equal(
    sanitizeValueForLog(`${filling}"accessToken":"a,b}${"c".repeat(99)}"`),
    `${filling}"accessToken":"[redacted]"`,
  );
  for (const half of [
    `https://ann:${"c".repeat(99)}@example.com`,
    `ann@${"c".repeat(99)}.example`,
    `ann.${"c".repeat(40)}@example.com`,
    `${"c".repeat(32)}@example.com`,
  ]) {
    assert.equal(sanitizeValueForLog(filling + half), `${filling}[redacted]`);
  }
});

test("redacts a whole string that outgrows the limit during scrubbing and may contain a URL", () => {
  assert.equal(sanitizeValueForLog(`//x ${"a@b.cc ".repeat(1100)}`), "[redacted]");
});

test("limits depth and array length and does not invoke getters", () => {
  const child = { id: 1 };
  const value = {
    deep: { b: { c: { d: { e: { f: 1 } } } } },
    child,
    again: child,
    list: new Array(250).fill(0),
    run: () => 1,
    get trap(): never {
      throw new Error("ran");
    },
    userId: 7,
    big: 1n,
  };
  const scrubbed = sanitizeValueForLog(value) as Record<string, unknown>;
  assert.deepEqual(scrubbed.deep, { b: { c: { d: { e: { f: "[truncated]" } } } } });
  assert.deepEqual([scrubbed.child, scrubbed.again], [{ id: 1 }, "[circular]"]);
  assert.equal((scrubbed.list as unknown[]).length, 100);
  assert.deepEqual(
    [scrubbed.run, scrubbed.trap, scrubbed.userId, scrubbed.big],
    ["[function]", "[accessor]", "[redacted]", 1n],
  );

  const revoked = Proxy.revocable({}, {});
  revoked.revoke();
  assert.deepEqual(sanitizeValueForLog([revoked.proxy, 2]), ["[uninspectable]", 2]);
  assert.deepEqual(Object.keys(sanitizeValueForLog(JSON.parse('{"__proto__":{"x":1}}')) as object), [
    "__proto__",
  ]);
  assert.equal(1 in (sanitizeValueForLog(new Array(3)) as unknown[]), false);
});

test("sanitizeValueForConsole keeps count and status fields and keeps JSON strings valid", () => {
  assert.deepEqual(sanitizeValueForConsole({ tokenCount: 3, sessionStatus: "open", sessionToken: "abc" }), {
    tokenCount: 3,
    sessionStatus: "open",
    sessionToken: "[redacted]",
  });
  assert.equal(
    sanitizeValueForConsole(' {"accessToken": "abc", "retryCount": 2}'),
    '{"accessToken":"[redacted]","retryCount":2}',
  );
  assert.equal(sanitizeValueForConsole("[view] gone"), "[view] gone");
  assert.deepEqual(sanitizeValueForLog({ tokenCount: 3 }), { tokenCount: "[redacted]" });
});

test("keeps an error's name, message, stack and codes, including for an AbortError", () => {
  const error = Object.assign(new TypeError("no ann@example.com"), { code: "E_X", cause: 1, extra: 2 });
  const scrubbed = sanitizeErrorForLog(error) as Record<string, unknown>;
  assert.deepEqual(Object.keys(scrubbed), ["name", "message", "stack", "code", "errno"]);
  assert.deepEqual(
    [scrubbed.name, scrubbed.message, scrubbed.code],
    ["TypeError", "no [redacted-email]", "E_X"],
  );
  assert.match(String(scrubbed.stack), /^TypeError: no \[redacted-email\]\n\s+at /);

  const aborted = sanitizeErrorForLog(AbortSignal.abort().reason) as Record<string, unknown>;
  assert.equal(aborted.name, "AbortError");
  assert.deepEqual(sanitizeErrorForLog({ code: 1 }), { code: 1 });
});

test("allows deeper nesting in an error report's stack frames", () => {
  const nest = (depth: number): unknown => (depth === 0 ? "end" : { in: nest(depth - 1) });
  const event = {
    exception: { values: [{ stacktrace: { frames: [{ vars: nest(3) }] } }] },
    extra: nest(7),
  };
  const scrubbed = sanitizeErrorReportEvent(event) as typeof event;
  assert.deepEqual(scrubbed.exception, event.exception);
  assert.match(JSON.stringify(scrubbed.extra), /\[truncated\]/);
  assert.deepEqual(sanitizeErrorReportEvent("text"), {});
});

test("scrubs hostile input in linear time", () => {
  const hostile = [
    ...["eyJ", "eyJ-", "eyJa.", "eyJa.eyJb.!", "@", "a.a@a.", "a.aaaa@aaa.aaaaa_", "//", "a://", "a."],
    ...['"', '"a":"', '"token":"\\', "%", "%25", "/%25", ";a=", ";token=", "?a=", "&atoken=x", "#", "["],
    ...["[redacted", "a=[redacted]", "a:", "token: a ", "authorization:\n", "\\\\a\\", "/shared%2", " ", "+"],
  ];
  const shortest = (text: string) =>
    Math.min(
      ...Array.from({ length: 12 }, () => {
        const start = performance.now();
        sanitizeValueForConsole(text);
        return performance.now() - start;
      }),
    );
  for (const seed of hostile) {
    const ofLength = (length: number) => `x${seed.repeat(length / seed.length)}!`;
    shortest(ofLength(8000));
    const ratio = shortest(ofLength(8000)) / shortest(ofLength(1000));
    assert.ok(ratio < 28, `${JSON.stringify(seed)} costs ${ratio.toFixed(1)} times as much`);
  }
});
