/*
 * Exercises both link parsers with accepted forms beside near misses. Each refused browser URL is
 * the valid one after a single edit, so a failing case points straight at the check that no longer
 * holds. The table-driven cases pass their input as the assertion message, which names the
 * offending link.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { parseDesktopIntegrationOAuthDeepLink, parseIntegrationBrowserUrl } from "./integrationLinks.ts";

const CODE = "c".repeat(48);

test("the browser may be sent only to the service's callback-binding page", () => {
  const url = `https://palvix.test/api/v1/oauth/callback-binding?app_auth=1&code=${CODE}`;
  // The capitals and the explicit port must not survive in `href`: URL parsing lowercases the host
  // and drops 443 as the default port of https.
  assert.deepEqual(parseIntegrationBrowserUrl(url.replace("palvix.test", "Palvix.TEST:443")), {
    href: url,
    code: CODE,
  });
  for (const refused of [
    url.replace("https", "http"),
    url.replace(".test", ".test:8443"),
    url.replace("//", "//larkspur."),
    url.replace("//", "//mara@"),
    url.replace("binding", "binding/"),
    url.replace("=1", "=0"),
    `${url}c`,
    `${url}#top`,
    `${url}&next=elsewhere`,
    `${url}&code=${CODE}`,
  ]) {
    assert.equal(parseIntegrationBrowserUrl(refused), undefined, refused);
  }
});

test("accepts only the two exact forms of link", () => {
  const handoff = `code=${CODE}&handoff=${CODE}`;
  // The trailing `c` makes the handoff 49 characters long, one too many. `pending` passes for
  // github but not for slack.
  for (const [link, isAccepted] of [
    [`integration-bootstrap/#${handoff}`, true],
    [`integration-bootstrap#${handoff}c`, false],
    [`integration-bootstrap?${handoff}`, false],
    [`integration-bootstrap?x#${handoff}`, false],
    [`integration-bootstrap/x#${handoff}`, false],
    [`integration-bootstrap:1#${handoff}`, false],
    [`mara@integration-bootstrap#${handoff}`, false],
    [`integration-complete#${handoff}`, false],
    ["integration-complete#status=cancelled&provider=outlook-calendar", true],
    ["integration-complete#provider=github&status=pending", true],
    ["integration-complete#provider=slack&status=pending", false],
    ["integration-complete#provider=unknown&status=success", false],
    ["integration-complete#provider=slack&status=success&token=1", false],
    ["open#provider=slack&status=success", false],
  ] as const) {
    assert.equal(
      Boolean(parseDesktopIntegrationOAuthDeepLink(`ai.palvix.desktop://${link}`)),
      isAccepted,
      link,
    );
  }
});
