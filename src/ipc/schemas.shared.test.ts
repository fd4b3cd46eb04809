import assert from "node:assert/strict";
import { test } from "node:test";
import * as z from "zod/mini";
import {
  externalUrl,
  HARD_DENIED_EXTERNAL_PROTOCOLS,
  httpUrl,
  id,
  isSingleRecipientEmail,
  pkceChallenge,
  workspacePartition,
} from "./schemas.shared.ts";

const text = (length: number) => "a".repeat(length);

const RULES = {
  id: { rule: id, accepts: [text(512), ` ${text(512)}\u2028`], refuses: ["", " \t\uFEFF", text(513), 1] },
  pkceChallenge: { rule: pkceChallenge, accepts: [text(43)], refuses: [text(42), text(44), `${text(42)}=`] },
  workspacePartition: {
    rule: workspacePartition,
    accepts: ["persist:a", `persist:${text(255)}`],
    refuses: ["persist:", "persist:-a", "persist:a/b", `persist:${text(256)}`, "persist:a\n"],
  },
  httpUrl: {
    rule: httpUrl,
    accepts: ["http://127.0.0.1:8080/", "HTTPS://palvix.example/@ana", `https://a.example/${text(8174)}`],
    refuses: [
      "ftp://palvix.example/",
      "https://ana@palvix.example/",
      "https://ana:word@palvix.example/",
      "/inbox",
      "https://",
      `https://a.example/${text(8175)}`,
    ],
  },
  externalUrl: {
    rule: externalUrl,
    accepts: ["mailto:ana@palvix.example", "zoommtg://join?id=1"],
    refuses: [
      "https://ana@palvix.example/",
      "inbox",
      ...HARD_DENIED_EXTERNAL_PROTOCOLS.map((protocol) => `${protocol.toUpperCase()}//x`),
    ],
  },
};

for (const [name, { rule, accepts, refuses }] of Object.entries(RULES)) {
  test(`${name} accepts valid values and rejects invalid ones`, () => {
    for (const value of accepts) assert.ok(z.safeParse(rule(), value).success, value.slice(0, 80));
    for (const value of refuses) assert.ok(!z.safeParse(rule(), value).success, String(value).slice(0, 80));
  });
}

test("id trims surrounding whitespace", () => {
  assert.equal(z.parse(id(), " tab\n"), "tab");
});

test("URL schemas use their own error message only for URLs that parse", () => {
  const messageOf = (rule: z.core.$ZodType, value: string) =>
    z.safeParse(rule, value).error?.issues[0]?.message;
  const httpRefusal = "Expected an HTTP(S) URL without embedded credentials.";
  const externalRefusal = "Expected a safe external URL without embedded credentials.";
  assert.equal(messageOf(httpUrl(), "ftp://palvix.example/"), httpRefusal);
  assert.equal(messageOf(httpUrl(), "https://ana@palvix.example/"), httpRefusal);
  assert.equal(messageOf(externalUrl(), "file:///etc/hosts"), externalRefusal);
  assert.notEqual(messageOf(httpUrl(), "inbox"), httpRefusal);
});

test("isSingleRecipientEmail accepts exactly one plain address", () => {
  const accepted = [
    "ana@palvix.example",
    "ana+news@mail.palvix.example",
    "ana@bücher.example",
    `${text(64)}@a.b`,
  ];
  const refused = [
    "ana",
    "@palvix.example",
    "ana@example",
    ".ana@palvix.example",
    "ana.@palvix.example",
    "a..na@palvix.example",
    "ana@palvix.example,ben@palvix.example",
    "ana@palvix.example;",
    "ana@ben@palvix.example",
    "ana @palvix.example",
    " ana@palvix.example",
    "ana\u200B@palvix.example",
    '"ana"@palvix.example',
    "ana@-palvix.example",
    "ana@palvix.example:25",
    `${text(65)}@palvix.example`,
    `${"ü".repeat(64)}@palvix.example`,
    `ana@${text(64)}.example`,
    `ana@${`${text(60)}.`.repeat(4)}example`,
  ];
  for (const address of accepted) assert.ok(isSingleRecipientEmail(address), address);
  for (const address of refused) assert.ok(!isSingleRecipientEmail(address), address);
});
