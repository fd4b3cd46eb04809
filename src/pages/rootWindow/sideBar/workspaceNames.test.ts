/*
 * Checks the short texts derived for workspaces and tabs: initials, badges, tab names and shortcut
 * numbers. Most cases sit at the edges, where a title is empty, a count is zero or a fallback
 * takes over.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { getTabDisplayTitle, tabShortcutNumber } from "../tabBar/tabNames.ts";
import { computeServerInitials, formatServerBadge } from "./workspaceNames.ts";

test("computes a workspace's initials from its title or host name", () => {
  const url = "https://acme.palvix.example/";
  // An empty title, or one equal to the URL, falls back to the host, whose first two words give
  // AP. The dash holds no letter or digit, so the first character of the host is left: A.
  const cases: [title: string, initials: string][] = [
    ["Acme Research", "AR"],
    ["Acme (alice@palvix.example)", "A"],
    ["été à la mer", "ÉÀ"],
    ["", "AP"],
    [url, "AP"],
    ["—", "A"],
  ];
  for (const [title, initials] of cases) assert.equal(computeServerInitials(title, url), initials, title);
});

test("caps the badge at 99+ and shows ! for a signed-out workspace", () => {
  const url = "https://acme.palvix.example/";
  assert.equal(formatServerBadge({ url, badge: 150 }), "99+");
  assert.equal(formatServerBadge({ url, badge: "•" }), undefined);
  assert.equal(formatServerBadge({ url, badge: 0 }), undefined);
  assert.equal(formatServerBadge({ url, userLoggedIn: false }), "!");
  // Zero does not hide the signed-out mark, while the positive count in the next case does.
  assert.equal(formatServerBadge({ url, userLoggedIn: false, badge: 0 }), "!");
  assert.equal(formatServerBadge({ url, userLoggedIn: false, badge: 3 }), "3");
});

test("names a tab after its page title, falling back to its URL", () => {
  const url = "https://acme.palvix.example";
  const cases: [title: string | undefined, path: string, name: string][] = [
    ["(3) Inbox | Palvix", "/", "Inbox"],
    [" | Palvix", "/", "| Palvix"],
    [undefined, "/crm/contacts/9f2k3j4h5g6d7s8a", "Crm / Contacts"],
    ["", "/docs/my-file_name.pdf", "Docs / My File Name"],
    [undefined, "/", "acme.palvix.example"],
  ];
  for (const [title, path, name] of cases) {
    assert.equal(getTabDisplayTitle({ id: "1", title, url: url + path }, "Workspace tab"), name);
  }
});

test("assigns number shortcuts to the first seven tabs and the last one", () => {
  // Of twelve tabs, indexes 0 to 6 get 2 to 8, indexes 7 to 10 get nothing, and index 11 gets 9.
  const numbers = Array.from({ length: 12 }, (_, index) => tabShortcutNumber(index, 12));
  const none = undefined;
  assert.deepEqual(numbers, [2, 3, 4, 5, 6, 7, 8, none, none, none, none, 9]);
});
