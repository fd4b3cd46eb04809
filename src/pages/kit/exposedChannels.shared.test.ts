/*
 * Checks the two channel predicates against fixed lists of names, one accepted and one refused for
 * each page. The loops pass the channel name as the assertion message, so a failure names the
 * entry that broke.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { isExposedToOverlay, isExposedToRootWindow } from "./exposedChannels.shared.ts";

test("exposes only the root page's own channels and permitted atom channels to it", () => {
  const exposed = [
    "wcv/mount",
    "palvix/anything",
    "action-bus/action-forwarded",
    "root-window/renderer-ready",
    "atom-state/openDialog",
    "atom-state/openDialog/initial",
    "atom-state/currentView/initial",
    "atom-state/currentView/set",
    "atom-state/currentView/value",
  ];
  // Several entries are near misses: `palvix` lacks the slash of its prefix, `current-view` has a
  // hyphen that the atom pattern does not allow, and `/set/more` has a segment too many.
  // `constructor` guards against a key lookup that would find inherited object properties.
  const refused = [
    "palvix",
    "external-meeting/start",
    "notifications/create-direct",
    "atom-state/openDialog/set",
    "atom-state/openDialog/value",
    "atom-state/currentView",
    "atom-state/palvix/initial",
    "atom-state/servers/value",
    "atom-state/current-view/set",
    "atom-state/currentView/set/more",
    "atom-state/constructor/set",
  ];
  for (const channel of exposed) assert.ok(isExposedToRootWindow(channel), channel);
  for (const channel of refused) assert.ok(!isExposedToRootWindow(channel), channel);
});

test("lets the overlay read every synced atom but write only its dialogs' settings", () => {
  const exposed = [
    "action-bus/get-initial-state",
    "action-bus/action-forwarded",
    "screen-share/list-sources",
    "atom-state/openDialog",
    "atom-state/currentView/value",
    "atom-state/isCalendarReminderLinkOnly/set",
  ];
  // `isReportEnabled/set` is refused here although the atom may be known, because the overlay has
  // its own, narrower list of writable keys.
  const refused = [
    "action-bus/anything",
    "screen-share/set-preferred-source-kind",
    "overlay/ready",
    "wcv/mount",
    "atom-state/openDialog/set",
    "atom-state/currentView/set",
    "atom-state/isReportEnabled/set",
  ];
  for (const channel of exposed) assert.ok(isExposedToOverlay(channel), channel);
  for (const channel of refused) assert.ok(!isExposedToOverlay(channel), channel);
});
