/*
 * Pins down which URLs the fast check accepts without parsing. Accepted ones must yield their
 * origin and survive the real parser unchanged, because callers skip parsing for them; refusing a
 * harmless URL only costs time.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { getPlainUrlOrigin } from "./plainUrls.shared.ts";

const origin = "https://acme.palvix.example";

test("recognises ordinary URLs as plain", () => {
  const paths = ["/", "/board/7/a-b_c.d", "/board?view=list&sort=due&userhash=u", "/inbox#/task/3", "/?flag"];
  for (const path of paths) {
    assert.equal(getPlainUrlOrigin(origin + path), origin, path);
    assert.equal(new URL(origin + path).href, origin + path);
  }
});

test("rejects URLs that a parser would change or that may contain a credential", () => {
  // The bare origin is refused because the parser would add a slash, and port 443 because it would
  // remove it. The last URL is one character over the limit.
  const others = [
    `${origin}`,
    `${origin}/a/../b`,
    `${origin}/a/.`,
    `${origin}/a%20b`,
    `${origin}/a\\b`,
    `${origin}/a\n`,
    `${origin}:443/`,
    `${origin}./`,
    "https://Acme.palvix.example/",
    "https://me@acme.palvix.example/",
    "https://xn--a.example/",
    "https://127.0.0.1/",
    "http://acme.palvix.example/",
    `${origin}/?token=1`,
    `${origin}/?view=list&code`,
    `${origin}/?next=a=b`,
    `${origin}/#state=1`,
    `${origin}/a;jwt=1`,
    `${origin}/eyJhbGciOi.eyJzdWIiOi.c2lnbmF0dXJl`,
    `${origin}/`.padEnd(8193, "a"),
  ];
  for (const url of others) assert.equal(getPlainUrlOrigin(url), undefined, url.slice(0, 80));
});
