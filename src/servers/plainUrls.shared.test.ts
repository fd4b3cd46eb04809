import assert from "node:assert/strict";
import { test } from "node:test";
import { getPlainUrlOrigin } from "./plainUrls.shared.ts";

const origin = "https://acme.palvix.example";

test("everyday addresses are told at a glance", () => {
  const addresses = [
    "/",
    "/board/7/a-b_c.d",
    "/board?view=list&sort=due&userhash=u",
    "/inbox#/task/3",
    "/?flag",
  ];
  for (const address of addresses) {
    assert.equal(getPlainUrlOrigin(origin + address), origin, address);
    assert.equal(new URL(origin + address).href, origin + address);
  }
});

test("whatever a parser would change, or may hold a credential, gets a closer look", () => {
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
