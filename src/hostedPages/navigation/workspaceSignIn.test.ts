/*
 * Builds sign-in addresses and checks which ones getWorkspaceLoginOAuthIntent accepts. readIntent
 * starts from a valid set of defaults, so a case names just the part that it changes. The first
 * test expects a provider and a guest flag; the second spoils one part at a time and expects
 * undefined.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { PRODUCTION_ROOT, REGIONAL_AUTHORITY } from "../../palvixProtocol/serviceHostNames.shared.ts";
import { getWorkspaceLoginOAuthIntent } from "./workspaceSignIn.ts";

const ORIGIN = `https://acme.${PRODUCTION_ROOT}`;
const QUERY = "app=true&app_handler=ai.palvix.desktop%3A%2F%2F&guest=false&redirectURL=%2Fapp-auth-callback";
const CALLBACK = `${ORIGIN}/app-auth-callback?${QUERY}`;

function readIntent({
  origin = ORIGIN,
  provider = "google",
  isGuest = "false",
  callback = CALLBACK,
  rest = "",
}) {
  // The callback has a query of its own, so it is encoded whole; otherwise its `&` signs would
  // split it into parameters of the outer address.
  const query = `isGuest=${isGuest}&redirect_url=${encodeURIComponent(callback)}${rest}`;
  return getWorkspaceLoginOAuthIntent(`${origin}/api/v1/oauth/${provider}?${query}`, `${ORIGIN}/`);
}

test("recognises a provider button of the opener's workspace, also on its regional host", () => {
  for (const request of [{}, { rest: "&subdomain=acme" }, { origin: `https://acme.${REGIONAL_AUTHORITY}` }]) {
    assert.deepEqual(readIntent(request), { provider: "google", isGuest: false });
  }
  // The guest flag stands in both the address and the callback. The two must agree, so both
  // change.
  const guest = {
    provider: "apple",
    isGuest: "true",
    callback: CALLBACK.replace("guest=false", "guest=true"),
  };
  assert.deepEqual(readIntent(guest), { provider: "apple", isGuest: true });
});

test("any other request is not a desktop sign-in", () => {
  // `/next` lands behind the query, so it changes the value of `redirectURL` and leaves the path
  // alone.
  const callbacks = [
    CALLBACK.replace("acme", "other"),
    CALLBACK.replace("callback?", "callback/?"),
    CALLBACK.replace("ai.palvix", "ai.other"),
    CALLBACK.replace("app=true", "app=1"),
    `${CALLBACK}/next`,
    `${CALLBACK}&app=true`,
    `${CALLBACK}#fragment`,
    `/app-auth-callback?${QUERY}`,
  ];
  // `isGuest` "true" is refused because the default callback still says guest=false.
  for (const request of [
    ...[
      `https://other.${PRODUCTION_ROOT}`,
      ORIGIN.replace("https", "http"),
      ORIGIN.replace("//", "//me@"),
    ].map((origin) => ({ origin })),
    ...["Google", "google/", "passkey"].map((provider) => ({ provider })),
    ...["true", "0"].map((isGuest) => ({ isGuest })),
    ...["&extra=1", "&isGuest=false", "&subdomain=other", "&subdomain=", "#fragment"].map((rest) => ({
      rest,
    })),
    ...callbacks.map((callback) => ({ callback })),
  ]) {
    assert.equal(readIntent(request), undefined, JSON.stringify(request));
  }
});
