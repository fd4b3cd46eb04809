/*
 * Checks which links the desktop application understands and which it accepts as a launch
 * argument. The first test is pure parsing, from a link to its target. The second also depends on
 * the servers in the global store, which it replaces before checking the links.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { desktopStore, INITIAL_STATE, rootStateAtom } from "../../store/store.shared.ts";
import { isSupportedPendingLaunchArgument, parseDeepLink } from "./deepLinkForms.ts";

const WEB = "https://larkspur.palvix.test/documents";
/**
 * URLSearchParams encodes the values, so a whole link, even another "open" link, can be nested as
 * one parameter.
 */
const open = (query: Record<string, string>) => `ai.palvix.desktop://open?${new URLSearchParams(query)}`;

test("parseDeepLink resolves each link format to its target and rejects invalid links", () => {
  // Padded to exactly 8192 characters, the longest accepted length. The case with one more "x" has
  // 8193 and must be rejected.
  const longest = `${WEB}/`.padEnd(8192, "x");
  // A case without a target must be rejected. A web link is expected to give its resolved address,
  // and any other link its kind. When "href" and "url" are both present, "href" wins. In a
  // workspace's link host the "eu" part disappears, whereas "eu" on its own stays.
  const cases: [link: string, target?: string][] = [
    [WEB, WEB],
    [longest, longest],
    ["http://localhost.:3000/", "http://localhost.:3000/"],
    [open({ href: WEB }), WEB],
    [open({ href: `${WEB}/other`, url: WEB }), WEB],
    ["https://larkspur.palvix-links.example/a?b#c", "https://larkspur.palvix.example/a?b#c"],
    ["https://larkspur.eu.palvix-links.example./a", "https://larkspur.palvix.example/a"],
    ["https://palvix-links.example/pricing", "https://palvix.example/pricing"],
    ["https://eu.palvix-links.example/", "https://eu.palvix.example/"],
    [`ai.palvix.desktop://auth-callback#error=access_denied&state=${"s".repeat(32)}`, "auth-callback"],
    ["ai.palvix.desktop://integration-complete", "integration"],
    [""],
    [`${longest}x`],
    ["http://larkspur.palvix.test/"],
    ["https://mara@larkspur.palvix.test/"],
    ["https://larkspur.palvix-links.example:8443/"],
    ["https://api.palvix-links.example/"],
    ["ai.palvix.desktop://auth-callback#error=access_denied"],
    ["ai.palvix.desktop://settings"],
    [open({})],
    [open({ url: "file:///etc/passwd" })],
    [open({ url: open({ url: WEB }) })],
    [open({ url: "ai.palvix.desktop://integration-complete" })],
  ];
  for (const [link, target] of cases) {
    const parsed = parseDeepLink(link);
    // A rejected link has no kind, so undefined equals the missing target. The link is the
    // message, which shows the failing case.
    assert.equal(parsed?.kind === "web" ? parsed.url.href : parsed?.kind, target, link);
  }
});

test("accepts a non-service host only if it is a known workspace that is not bound to an account", () => {
  // The three servers cover an unbound host, a bound one, and a bound one on localhost, which is
  // still expected to be accepted.
  const servers = [
    { url: "https://own.example/", title: "" },
    { url: "https://bound.example/", title: "", workspaceUserId: 1 },
    { url: "http://localhost:3000/", title: "", workspaceUserId: 2 },
  ];
  // Starts from the initial state, so only these servers count as known workspaces.
  desktopStore.set(rootStateAtom, { ...INITIAL_STATE, servers });
  // Service hosts pass without being in the list. In "larkspur.palvix.test.elsewhere.example" the
  // service name is only the beginning of a foreign host, so it must fail, and an "open" link is
  // judged by the address inside it.
  for (const [link, isSupported] of [
    [WEB, true],
    ["https://own.example/a", true],
    ["http://localhost:3000/a", true],
    ["https://bound.example/a", false],
    ["https://help.palvix.example/", true],
    ["https://help.elsewhere.example/", false],
    ["https://larkspur.palvix.test.elsewhere.example/", false],
    [open({ url: "https://elsewhere.example/" }), false],
  ] as const) {
    assert.equal(isSupportedPendingLaunchArgument(link), isSupported, link);
  }
});
