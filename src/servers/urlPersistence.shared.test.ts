import assert from "node:assert/strict";
import { test } from "node:test";
import {
  resolveSanitizedHash,
  sanitizeWorkspaceMetadataForPersistence,
  sanitizeWorkspaceUrlForPersistence,
  toShareableWorkspaceUrl,
} from "./urlPersistence.shared.ts";

const origin = "https://acme.palvix.example";
const jwt = "eyJhbGciOi.eyJzdWIiOi.c2lnbmF0dXJl";

test("URLs are stored without credentials, or not at all", () => {
  const stored: [string, string][] = [
    [`${origin}/board/7?view=list#/task/3`, `${origin}/board/7?view=list#/task/3`],
    ["http://localhost:3000/a", "http://localhost:3000/a"],
    ["https://me:secret@acme.palvix.example/a", `${origin}/a`],
    [`${origin}/a?code=123&view=list`, `${origin}/a?view=list`],
    [`${origin}/a/${jwt}/b`, `${origin}/a/[redacted-jwt]/b`],
    [`${origin}/a#/route?token=abc`, `${origin}/a#/route`],
    [`${origin}/a#access_token=abc`, `${origin}/a`],
    [`${origin}/a#/route?tab=1&token=abc`, `${origin}/a#/route?tab=1`],
    [`${origin}/a%3Fpassword%3Dabc`, ""],
    [`${origin}/a#/${jwt}/&access_token=abc`, ""],
    ["/a?state=1#/route", "/a#/route"],
    ["//acme.palvix.example:8443/a?token=1", "//acme.palvix.example:8443/a"],
    ["/\\elsewhere.example/a", "/a"],
    ["http://acme.palvix.example/", ""],
    ["file:///etc/passwd", ""],
    ["acme", ""],
    ["", ""],
  ];
  for (const [raw, form] of stored) {
    assert.equal(sanitizeWorkspaceUrlForPersistence(raw), form, raw);
    assert.equal(sanitizeWorkspaceUrlForPersistence(form), form, `${form} again`);
  }
  assert.equal(sanitizeWorkspaceUrlForPersistence(42), "");
});

test("keeps a URL at the length limit, and drops one that exceeds it after escaping", () => {
  const longest = `${origin}/`.padEnd(8192, "a");
  assert.equal(sanitizeWorkspaceUrlForPersistence(longest), longest);
  assert.equal(sanitizeWorkspaceUrlForPersistence(`${longest}a`), "");
  assert.equal(sanitizeWorkspaceUrlForPersistence(`${origin}/`.padEnd(8192, "é")), "");
});

test("does not re-encode a fragment without credentials", () => {
  assert.equal(resolveSanitizedHash("/search?q=a%20b"), undefined);
  assert.equal(resolveSanitizedHash("/search?q=a%20b&token=c"), "/search?q=a+b");
  assert.equal(resolveSanitizedHash("token=c"), "");
});

test("removes userhash and the parameters that join a meeting from a shared link", () => {
  assert.equal(toShareableWorkspaceUrl(`${origin}/a?userhash=u&b=1&userhash=v`), `${origin}/a?b=1`);
  assert.equal(toShareableWorkspaceUrl(`${origin}/a?q=a%20b`), `${origin}/a?q=a%20b`);
  const live = `${origin}/meetings/7/live?call=video`;
  assert.equal(toShareableWorkspaceUrl(`${live}&autojoin=true&prejoin=skip`), live);
  assert.equal(toShareableWorkspaceUrl("javascript:alert(1)"), "");
});

test("keeps names and titles unless they contain a credential", () => {
  const stored = {
    "  Acme: sales & support ": "  Acme: sales & support ",
    "palvix:workspace-user:42:http@localhost:3000": "palvix:workspace-user:42:http@localhost:3000",
    "my password=hunter2": "",
    "//me:secret@acme.example": "//acme.example/",
    [` ${origin}?token=1 `]: `${origin}/`,
    "/a?token=1": "/a",
  };
  for (const [value, form] of Object.entries(stored)) {
    assert.equal(sanitizeWorkspaceMetadataForPersistence(value), form, value);
  }
});
