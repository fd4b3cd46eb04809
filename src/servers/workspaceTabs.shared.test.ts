import assert from "node:assert/strict";
import { test } from "node:test";
import { HOME_TAB_ID, type ServerTab } from "./server.shared.ts";
import { canonicalizeWorkspaceTabs, toTabTitle } from "./workspaceTabs.shared.ts";

const canonical = "https://acme.palvix.example/";
const previous = "https://acme.eu.palvix.example/";

test("moves tabs from previous origins to the canonical one, and drops foreign tabs", () => {
  const tabs: ServerTab[] = [
    { id: HOME_TAB_ID, url: canonical, active: true },
    { id: "moved", url: `${previous}a?b=1#c`, originalUrl: `${previous}a`, currentUrl: "https://x.example/" },
    { id: "foreign", url: "https://x.example/" },
    { id: "first", url: `${canonical}1`, active: true, title: "One", loadInBackground: true },
    { id: "second", url: `${canonical}2`, active: true, loadInBackground: false },
  ];
  assert.deepEqual(canonicalizeWorkspaceTabs(tabs, canonical, [previous]), [
    { id: "moved", url: `${canonical}a?b=1#c`, active: false, originalUrl: `${canonical}a` },
    { id: "first", url: `${canonical}1`, active: true, title: "One", loadInBackground: true },
    { id: "second", url: `${canonical}2`, active: false },
  ]);
});

test("when the active tab is dropped, the last one becomes active", () => {
  const tabs: ServerTab[] = [
    { id: "one", url: `${canonical}1` },
    { id: "two", url: `${canonical}2` },
    { id: "foreign", url: "https://x.example/", active: true },
  ];
  const activeFlags = (list: readonly ServerTab[]) =>
    canonicalizeWorkspaceTabs(list, canonical, [])?.map((tab) => tab.active);
  assert.deepEqual(activeFlags(tabs), [false, true]);
  assert.deepEqual(activeFlags(tabs.slice(0, 2)), [false, false]);
  assert.equal(canonicalizeWorkspaceTabs(undefined, canonical, []), undefined);
  assert.deepEqual(canonicalizeWorkspaceTabs(tabs, "", []), []);
});

test("returns the same objects for tabs that are already canonical", () => {
  const once = canonicalizeWorkspaceTabs([{ id: "one", url: `${canonical}1` }], canonical, [])!;
  const again = canonicalizeWorkspaceTabs([...once, { id: "two", url: `${canonical}2` }], canonical, [])!;
  assert.equal(again[0], once[0]);
  assert.equal(canonicalizeWorkspaceTabs(once, previous, [canonical])![0]!.url, `${previous}1`);
});

test("strips the unread count from a tab title, and trims it after truncating", () => {
  assert.equal(toTabTitle("(12+)  Board "), "Board");
  assert.equal(toTabTitle("(2024) "), undefined);
  assert.equal(toTabTitle("Plan (3)"), "Plan (3)");
  const cut = toTabTitle(`${"a".repeat(199)} ${"b".repeat(50)}`)!;
  assert.equal(cut, "a".repeat(199));
});
