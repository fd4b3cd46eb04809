/*
 * Checks how service records become workspace entries, mostly through tables that pair a partial
 * workspace with the fields expected of it. The cases cover which hosts are accepted, which
 * records are refused outright, and which optional URLs are replaced or dropped. A last test
 * covers the filtering and ordering of a whole account list.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  DEVELOPMENT_ROOT,
  REGIONAL_AUTHORITY,
  PRODUCTION_ROOT as ROOT,
} from "../../../palvixProtocol/serviceHostNames.shared.ts";
import { createAccountList, createMembership } from "../../../testing/accounts/accountListFixtures.ts";
import { collectWorkspaceEntries, toWorkspaceEntry } from "./workspaceEntries.ts";

const toEntry = (workspace: object) => toWorkspaceEntry(createMembership(7, workspace), "", "mara");

test("derives a workspace's hosts from its label and a trusted server only", () => {
  const canonical = { chatUrl: `https://larkspur.${ROOT}/`, serverUrl: ROOT };
  // A server URL outside this environment, or one that carries another workspace's label on
  // localhost, falls back to the production root. A regional authority changes just `serverUrl`,
  // while the chat host stays the same.
  for (const [workspace, expected] of [
    [{ subdomain: " LarkSpur " }, { ...canonical, subdomain: "larkspur", domain: ROOT }],
    [{ server: { url: REGIONAL_AUTHORITY } }, { ...canonical, serverUrl: REGIONAL_AUTHORITY }],
    [{ server: { url: "https://elsewhere.example" } }, canonical],
    [{ server: { url: DEVELOPMENT_ROOT } }, canonical],
    [{ server: { url: "http://other.localhost:3000" } }, canonical],
    [
      { server: { url: "http://larkspur.localhost:3000" } },
      { chatUrl: "https://larkspur.localhost:3000/", serverUrl: "localhost:3000" },
    ],
    [{ subdomain: "team", server: { url: ROOT } }, { chatUrl: `https://team.${ROOT}/` }],
  ] as const) {
    assert.partialDeepStrictEqual(toEntry(workspace), expected);
  }
});

test("rejects a record that does not name a workspace host", () => {
  // The long label has 64 characters, one more than DNS allows. The label with "/#" would make its
  // own text the host and push the real root into the fragment. "team" is refused here with a
  // regional server, though it is accepted above with the production root.
  for (const workspace of [
    { subdomain: "api" },
    { subdomain: "-larkspur" },
    { subdomain: "a".repeat(64) },
    { subdomain: "elsewhere.example/#" },
    { subdomain: "team", server: { url: REGIONAL_AUTHORITY } },
    { server: { url: "http://127.0.0.1:3000" } },
    { server: { url: "http://[::1]:3000" } },
    { name: null },
  ]) {
    // A string as the second argument is the failure message, so it names the record that was
    // wrongly accepted and is not matched against the error.
    assert.throws(() => toEntry(workspace), JSON.stringify(workspace));
  }
});

test("takes a custom domain or a logo over https only, unless the workspace itself is local", () => {
  // With this server the workspace itself is on loopback, which is what permits plain http for its
  // custom domain and logo.
  const local = { server: { url: "http://localhost:3000" } };
  const logo = (path: string, isDefault = false) => ({
    logomark: { full_path: path, is_default: isDefault },
  });
  // An accepted custom domain is cut down to its origin, so "/home" disappears. A refused one
  // falls back to the label and root, while a refused logo becomes empty.
  for (const [workspace, expected] of [
    [{ domain: "brand.example" }, { displayUrl: "https://larkspur.brand.example" }],
    [{ custom_domain: "work.larkspur.example/home" }, { displayUrl: "https://work.larkspur.example" }],
    [{ custom_domain: "http://work.larkspur.example" }, { displayUrl: `https://larkspur.${ROOT}` }],
    [{ custom_domain: "http://localhost:4000" }, { displayUrl: `https://larkspur.${ROOT}` }],
    [{ custom_domain: "http://localhost:4000", ...local }, { displayUrl: "http://localhost:4000" }],
    [logo("/logos/7.png"), { logoUrl: `https://${ROOT}/logos/7.png` }],
    [logo("/logos/7.png", true), { logoUrl: "" }],
    [logo("file:///etc/hosts"), { logoUrl: "" }],
    [logo("http://localhost/7.png"), { logoUrl: "" }],
    [{ ...logo("http://localhost/7.png"), ...local }, { logoUrl: "http://localhost/7.png" }],
  ] as const) {
    assert.partialDeepStrictEqual(toEntry(workspace), expected);
  }
});

test("lists one account's workspaces in the user's order, and skips bad records", (t) => {
  t.mock.method(console, "warn", () => {});
  // Record 2 is dropped for its label, and Jonah's record belongs to another account. Orders 1, 2,
  // 2 and none give 6, 4, 5, 1, where the id settles the tie between 4 and 5. Unread counts are
  // added up, so 1 + 4 gives 5 and 3 + null gives 3.
  const response = createAccountList({
    mara: [
      createMembership(1, {}, { unread_notification_count: 3, unread_message_count: null }),
      createMembership(5, {}, { order: 2 }),
      createMembership(2, { subdomain: "www" }, { order: 0 }),
      createMembership(4, {}, { order: 2 }),
      createMembership(6, {}, { order: 1, unread_notification_count: 1, unread_message_count: 4 }),
    ],
    jonah: [createMembership(3, {})],
  });
  const entries = collectWorkspaceEntries(response, "", "mara");
  assert.deepEqual(
    entries.map((entry) => `${entry.workspaceUserId}: ${entry.unreadCount}`),
    ["6: 5", "4: 0", "5: 0", "1: 3"],
  );
});
