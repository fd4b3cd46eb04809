/*
 * Tests how launch arguments are filtered before they are saved for the next process. The first
 * test runs single candidates against an empty list and compares both the kept values and the flag
 * for a lost sign-in. The second fills one list over two calls to reach its limit.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { appendBoundedArguments } from "./launchArguments.ts";

const WEB = "https://larkspur.palvix.test/documents";
const STATE = "s".repeat(32);
const CALLBACK = `ai.palvix.desktop://auth-callback#error=access_denied&state=${STATE}`;
const BOOTSTRAP = "ai.palvix.desktop://integration-bootstrap#code=secret&handoff=secret";
/**
 * The encoding keeps a `#` or `&` of the inner link inside the query value, so a nested callback
 * arrives whole.
 */
const open = (link: string, key = "url") => `ai.palvix.desktop://open?${key}=${encodeURIComponent(link)}`;

test("normalises or drops each argument and reports interrupted sign-ins", () => {
  // `open(WEB)` unwraps to `WEB` at depth 1, but `open(open(WEB))` reaches depth 2 and counts as
  // interrupted without a look at the innermost link.
  const cases: [candidate: unknown, kept: string[], authenticationInterrupted: boolean][] = [
    [WEB, [WEB], false],
    [open(WEB), [WEB], false],
    [open(WEB, "href"), [WEB], false],
    [open(""), [open("")], false],
    [`ai.palvix.desktop://auth-callback/#state=${STATE}&error=access_denied`, [CALLBACK], false],
    ["l".repeat(8192), ["l".repeat(8192)], false],
    ["l".repeat(8193), [], false],
    ["--disable-gpu", [], false],
    ["", [], false],
    [7, [], false],
    [BOOTSTRAP, [], false],
    [open(BOOTSTRAP), [], false],
    ["ai.palvix.desktop://integration-complete#provider=github&status=success", [], false],
    [open(open(WEB)), [], true],
    [open(CALLBACK), [], true],
    [`${CALLBACK}&more`, [], true],
    [CALLBACK.replace("ai.palvix.desktop", "zorbel"), [], true],
    [CALLBACK.replace("auth-callback", "app-auth-callback"), [], true],
  ];
  for (const [candidate, kept, authenticationInterrupted] of cases) {
    const args: string[] = [];
    const outcome = { ...appendBoundedArguments(args, [candidate]), args };
    assert.deepEqual(outcome, { authenticationInterrupted, args: kept }, String(candidate));
  }
});

test("keeps at most 32 arguments and reports a sign-in callback that does not fit", () => {
  const links = Array.from({ length: 33 }, (_, number) => `${WEB}/${number}`);
  const args: string[] = [];
  // The repeated first link takes no second place, so links 0 to 31 fill the list. Link 32 is
  // dropped without a report, because it is no sign-in.
  assert.equal(appendBoundedArguments(args, [links[0], ...links]).authenticationInterrupted, false);
  assert.equal(appendBoundedArguments(args, [CALLBACK]).authenticationInterrupted, true);
  assert.deepEqual(args, links.slice(0, 32));
});
