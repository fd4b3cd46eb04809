/*
 * Checks which URLs `openExternal` refuses, and how protocol permissions are stored and which
 * approvals may be remembered.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { desktopStore } from "../../store/store.shared.ts";
import {
  canRememberExternalProtocolApproval,
  openExternal,
  setExternalProtocolPermission,
} from "./externalProtocols.ts";
import { externalProtocolsAtom } from "./workspaceSettings.shared.ts";

test("refuses a denied protocol regardless of case, and an invalid URL", async () => {
  // `URL` lower-cases the scheme, so the message names "file:" although the input is upper case.
  await assert.rejects(
    openExternal("FILE:///etc/passwd"),
    /^Error: Blocked unsafe external URL protocol: file:$/,
  );
  await assert.rejects(openExternal("no url"), /Invalid URL/);
});

test("stores permissions by scheme, and cannot remember approval of Windows or denied schemes", () => {
  setExternalProtocolPermission("zoommtg:", true);
  setExternalProtocolPermission("skype:", false);
  // Compares the whole record, so no other permission may be stored before this test.
  assert.deepEqual(desktopStore.get(externalProtocolsAtom), { "zoommtg:": true, "skype:": false });
  // "MS-settings:" also covers matching regardless of case.
  const mayRemember = ["zoommtg:", "MS-settings:", "microsoft-edge:", "file:"].map(
    canRememberExternalProtocolApproval,
  );
  assert.deepEqual(mayRemember, [true, false, false, false]);
});
