/*
 * Emits app events and checks what the capture module holds back and later hands over. The module
 * registers its listeners on import and keeps its buffers and its consumer for the life of the
 * process, so each test can go through the change from buffering to consumed only once.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { app } from "electron";
import { applicationControls as system } from "../../../runtime/shell/application/applicationControls.ts";
import { emitVetoable } from "../../../runtime/shell/shellEvents.ts";
import { consumeEarlyOpenUrls, takeEarlySecondInstanceArgv } from "./earlyLaunchCapture.ts";

const BROWSING = "NSUserActivityTypeBrowsingWeb";

test("buffers the latest 32 links until a consumer registers, then delivers links directly", () => {
  const links = Array.from({ length: 31 }, (_, number) => `link:${number}`);
  const longest = "l".repeat(8192);
  // The empty link and the one of 8193 characters are dropped, yet their events are still claimed.
  // With the web link below, 33 links are accepted, so `link:0` falls out of the 32 places.
  for (const link of [...links, "", `${longest}l`, longest]) assert.ok(emitVetoable(app, "open-url", link));
  assert.equal(system.continueActivity(BROWSING, {}, "https://palvix.test/"), true);
  assert.equal(system.continueActivity(BROWSING, {}), false);
  assert.equal(system.continueActivity("another.activity", {}, "https://palvix.test/other"), false);

  const received: unknown[] = [];
  consumeEarlyOpenUrls((...link) => received.push(link));
  assert.deepEqual(received.splice(0), [
    ...[...links.slice(1), longest].map((link) => [link, false]),
    ["https://palvix.test/", true],
  ]);
  emitVetoable(app, "open-url", "link:late");
  assert.deepEqual(received, [["link:late", false]]);
});

test("buffers the latest 8 second-instance launches and returns them once", () => {
  const launches = Array.from({ length: 9 }, (_, number) => ["zorbel", String(number)]);
  for (const argv of launches) assert.ok(emitVetoable(app, "second-instance", argv));
  assert.deepEqual(takeEarlySecondInstanceArgv(), launches.slice(1));
  // Once the launches are taken, the listener no longer claims the event, so nothing more is
  // buffered.
  assert.equal(emitVetoable(app, "second-instance", ["zorbel"]), false);
  assert.deepEqual(takeEarlySecondInstanceArgv(), []);
});
