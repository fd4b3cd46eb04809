import assert from "node:assert/strict";
import { test } from "node:test";
import type { Session } from "electron";
import { hasNoOpenerFeature, parseWindowFeatureMap } from "../../serverView/routing/windowFeatures.ts";
import { isOAuthPopup } from "./oauthPopups.ts";
import { createIsolatedPopupWindowOptions } from "./popupPolicy.ts";

test("parses window features within their limits", () => {
  // The second row has 31 empty entries, so `left` is the 32nd and last one read, and `popup` is
  // dropped. Overlong names and values lose just their own entry, but a string of 2049 characters
  // yields nothing at all.
  for (const [features, expected] of [
    [" Width = 300 ,popup,top=,width=400,a=b=c,=1", { width: "400", popup: "yes", top: "yes", a: "b=c" }],
    [`${",".repeat(31)}left,popup`, { left: "yes" }],
    [`${"k".repeat(65)},long=${"v".repeat(129)},top`, { top: "yes" }],
    ["popup".padEnd(2048), { popup: "yes" }],
    ["popup".padEnd(2049), {}],
  ] as const) {
    assert.deepEqual(Object.fromEntries(parseWindowFeatureMap(features)), expected, features);
  }
  const severing = ["noopener", "width=1, NoReferrer =yes"];
  const others = ["xnoopener", "name=noopener", "noopener".padEnd(2049)];
  assert.deepEqual([...severing, ...others].filter(hasNoOpenerFeature), severing);
});

test("keeps a popup inside the work area, centred unless it asks for a position", () => {
  const wide = { x: 0, y: 20, width: 1441, height: 900 };
  // The first row leaves 1441 - 680 = 761 pixels of room, and half of that rounds to x = 381. In
  // the last row the area is narrower than the minimum of 320, so its own width of 300 wins.
  for (const [features, area, expected] of [
    ["", wide, [381, 90, 680, 760]],
    ["width=5000,height=100", wide, [0, 350, 1441, 240]],
    ["width=400px,height=tall,left=9999,top=-50", wide, [1041, 20, 400, 760]],
    ["width=100", { x: -300, y: 0, width: 300, height: 200 }, [-300, 0, 300, 200]],
  ] as const) {
    const options = createIsolatedPopupWindowOptions(parseWindowFeatureMap(features), {} as Session, area);
    assert.deepEqual([options.x, options.y, options.width, options.height], expected, features);
  }
});

test("recognises the sign-in popups of identity providers and of the workspace itself", () => {
  const own = "https://here.example/";
  // A frame name counts only on the workspace's own host and is case-sensitive, whereas paths are
  // compared in lower case.
  for (const [url, expected, frameName = ""] of [
    ["https://accounts.google.com/", true],
    ["https://acme.okta.com/app", true],
    ["https://github.com/Login/oauth", true],
    ["https://github.com/palvix", false, "OAuth"],
    ["https://notgithub.com/login", false],
    ["https://github.com.elsewhere.example/login", false],
    ["http://github.com/login", false],
    ["https://user@github.com/login", false],
    [`${own}integration-complete`, true],
    [`${own}connect`, true, "Login"],
    [`${own}connect`, false, "login"],
    [`blob:${own}oauth`, false],
  ] as const) {
    assert.equal(isOAuthPopup(frameName, url, own), expected, url);
  }
});
